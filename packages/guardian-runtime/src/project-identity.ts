// A project is one complete data home. Several processes name it each for themselves, so the rules here must give all of them the same.
import { hash } from 'node:crypto';
import { join, resolve } from 'node:path';
import { membersOf } from '@corvask/base/is-record.ts';
import { InvalidFileError, loadJsonFile } from '@corvask/base/json-file.ts';

export interface NerithProjectIdentity {
  readonly id: string;
  readonly key: string;
  readonly displayName: string;
  readonly home: string;
  readonly appRoot: string | null;
}

export interface ProjectIdentityOptions {
  home: string;
  appRoot?: string | null;
  key?: string;
  displayName?: string;
  env: Record<string, string | undefined>;
}

const idPrefix = 'nerith-project-';
/** Computers are named by the same rule. */
export const PROJECT_KEY = /^[a-z][a-z0-9_-]{0,31}$/;

/** The id that follows from the path alone. Symbolic links are not resolved: another spelling is another project. */
export function deriveNerithProjectId(home: string): string {
  return idPrefix + hash('sha256', `brivora/nerith-project/v1\0${resolve(home)}`).slice(0, 24);
}

export const defaultDisplayName = (key: string): string => (key === 'default' ? 'Default NerithProject' : titleOfKey(key));

/** "Build Box 2" for "build-box_2". */
export function titleOfKey(key: string): string {
  const words = key.split(/[-_]+/).filter((word) => word !== '');
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ');
}

export function resolveNerithProjectIdentity(options: ProjectIdentityOptions): NerithProjectIdentity {
  const { env } = options;
  const home = resolve(options.home);
  const appRoot = env['BRIVORA_PROJECT_APP_ROOT'] ?? options.appRoot ?? '';
  const key = (env['BRIVORA_PROJECT_KEY'] ?? options.key ?? 'default').trim();
  if (!PROJECT_KEY.test(key)) {
    throw new Error('NerithProject key must begin with a lowercase letter and use only letters, numbers, "_", or "-".');
  }
  const explicitId = env['BRIVORA_PROJECT_ID']?.trim() ?? '';
  if (explicitId !== '' && !/^nerith-project-[a-z0-9][a-z0-9_-]{7,95}$/.test(explicitId)) {
    throw new Error('BRIVORA_PROJECT_ID is not a valid NerithProject id.');
  }
  const displayName = (env['BRIVORA_PROJECT_NAME'] ?? options.displayName ?? defaultDisplayName(key)).trim();
  if (displayName.length < 1 || displayName.length > 80) {
    throw new Error('NerithProject display name must contain 1-80 characters.');
  }
  return Object.freeze({
    id: explicitId === '' ? deriveNerithProjectId(home) : explicitId,
    key,
    displayName,
    home,
    appRoot: appRoot.trim() === '' ? null : resolve(appRoot),
  });
}

/** The product that a home was set up for. Its stamp says so; one without a stamp is a trader's. */
export async function readNerithProjectProduct(home: string): Promise<'trader' | 'nano'> {
  const path = join(resolve(home), 'data/config/nerith-project.json');
  let stamp: unknown;
  try {
    stamp = await loadJsonFile(path);
  } catch (cause) {
    throw new Error(`${cause instanceof InvalidFileError ? 'Invalid' : 'Could not read'} NerithProject product stamp at ${path}`, {
      cause,
    });
  }
  if (stamp === undefined) return 'trader';
  const { version, product } = membersOf(stamp);
  if (version === 1 && (product === 'trader' || product === 'nano')) return product;
  throw new Error(`Invalid NerithProject product stamp at ${path}`);
}
