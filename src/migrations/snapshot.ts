import { cpSync, existsSync, lstatSync, mkdirSync, readdirSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { isTemporaryName } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { InvalidFileError, loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import { sectionFiles } from '#src/core/config-sections.ts';
import { unsealFields, sealFields } from '#src/core/sealed-fields.ts';
import { isSealedEnvelope, seal, UnsealError } from '#src/core/sealing.ts';
import { secretSections } from '#src/core/section-file.ts';
import { backupDirectory } from './backup-directory.ts';

/**
 * Copies the configuration directory to a directory of its own under data/_backup; gives the path of the copy, or
 * undefined when there is nothing to copy. Keys that an older release left in the clear are sealed in the copy, and logins stay
 * out of it: in those of an older release, anyone who reads the copy would find valid logins.
 */
export async function snapshotConfig(home: string, label: string): Promise<string | undefined> {
  const source = resolve(home, 'data/config');
  if (!existsSync(source)) return undefined;
  const target = resolve(backupDirectory(home, label), 'config');
  mkdirSync(target, { recursive: true, mode: 0o700 });
  const sealers = new Map<string, (content: unknown) => Promise<unknown>>([
    ...['accounts.json', 'connectors.json'].map(
      (name) => [name, async (content: unknown) => (isSealedEnvelope(content) ? content : seal(content, home))] as const,
    ),
    ...[...secretSections].map((name) => [sectionFiles[name], (content: unknown) => resealFields(content, home)] as const),
  ]);
  for (const name of readdirSync(source)) {
    if (name === 'sessions.json' || !isKept(name)) continue;
    const sealed = sealers.get(name);
    try {
      if (sealed === undefined) {
        cpSync(join(source, name), join(target, name), { recursive: true, filter: canBeCopied });
        continue;
      }
      const content = await loadJsonFile(join(source, name));
      if (content !== undefined) await writeJson(join(target, name), await sealed(content), { mode: 0o600, sync: false });
    } catch (error) {
      // What is no JSON, or cannot be sealed for want of a sound machine key, might show keys: it stays in its own place only. So does
      // what this user may not read, or what lies on a bad block.
      const isUnreadable = ['EACCES', 'EPERM', 'EIO'].includes(errorCode(error) ?? '') && !existsSync(join(target, name));
      if (!(error instanceof InvalidFileError || error instanceof UnsealError || isUnreadable)) throw error;
    }
  }
  return target;
}

const isKept = (path: string): boolean => !isTemporaryName(basename(path));

/** A pipe, for one, can't be copied. */
const canBeCopied = (path: string): boolean => {
  const found = lstatSync(path);
  return isKept(path) && (found.isFile() || found.isDirectory() || found.isSymbolicLink());
};

const resealFields = async (content: unknown, home: string): Promise<unknown> =>
  sealFields(await unsealFields(content, home), content, home);
