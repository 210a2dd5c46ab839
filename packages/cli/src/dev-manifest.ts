// The newest development build of the launcher: which archive each machine gets, and who checks it.
import { membersOf } from '@corvask/base/is-record.ts';
import * as z from 'zod';
import { httpUrl } from './install-record.ts';
import { cliArchiveName, isCliTarget } from './release-targets.ts';

const digest = z.string().regex(/^[0-9a-f]{64}$/);
const installerSchema = z.object({ url: httpUrl, versionedUrl: httpUrl, sha256: digest });
const targetSchema = z
  .object({
    platform: z.string(),
    arch: z.string(),
    archive: z.string(),
    sha256: digest,
    contentIdentity: z.string().regex(/^[0-9a-f]{16}$/),
  })
  .refine(({ platform, arch, archive }) => isCliTarget(platform, arch) && archive === cliArchiveName('dev', platform, arch));
const headSchema = z.looseObject({
  schemaVersion: z.literal(1),
  channel: z.literal('dev'),
  repository: z.literal('Corvask/Brivora'),
  version: z.string().regex(/^v?\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/),
  commit: z.string().regex(/^[0-9a-f]{7,64}$/),
  targets: z.array(z.unknown()).length(4),
});

export type CliInstaller = z.output<typeof installerSchema>;
type DevTarget = z.output<typeof targetSchema>;
export interface DevManifest {
  version: string;
  commit: string;
  installer: CliInstaller;
  windowsInstaller?: CliInstaller;
  targets: DevTarget[];
}

export async function fetchDevManifestDocument(manifestUrl: string, timeoutMs: number): Promise<DevManifest> {
  const response = await fetch(manifestUrl, { headers: { accept: 'application/json' }, signal: AbortSignal.timeout(timeoutMs) });
  if (response.ok) return requireDevManifestDocument(await response.json());
  await response.body?.cancel();
  throw new Error(`dev manifest returned HTTP ${response.status}`);
}

export function requireDevManifestDocument(value: unknown): DevManifest {
  const head = headSchema.safeParse(value).data;
  if (head === undefined) throw new Error('dev manifest is invalid');
  const additional = head['additionalTargets'] ?? [];
  if (!Array.isArray(additional) || (additional.length !== 0 && additional.length !== 2)) {
    throw new Error('dev manifest has an incomplete additional target set');
  }
  const targets: DevTarget[] = [];
  for (const entry of [...head.targets, ...additional]) {
    const target = targetSchema.safeParse(entry).data;
    if (target === undefined || targets.some((other) => isFor(other, target))) {
      const { platform, arch } = membersOf(entry);
      throw new Error(`dev manifest contains an invalid ${String(platform)}-${String(arch)} target`);
    }
    targets.push(target);
  }
  if (targets.some(({ platform }, index) => (platform === 'win32') !== index >= head.targets.length)) {
    throw new Error('dev manifest target fields do not match their platform groups');
  }
  const { version, commit } = head;
  const windows = head['windowsInstaller'];
  return {
    version,
    commit,
    installer: requireInstaller(head['installer'], 'dev'),
    ...(windows !== undefined && { windowsInstaller: requireInstaller(windows, 'Windows dev') }),
    targets,
  };
}

export function requireInstaller(value: unknown, kind: 'dev' | 'Windows dev'): CliInstaller {
  const installer = installerSchema.safeParse(value).data;
  if (installer === undefined) throw new Error(`${kind} manifest does not contain a valid CLI installer`);
  return installer;
}

type Machine = Pick<DevTarget, 'platform' | 'arch'>;
const isFor = (target: Machine, { platform, arch }: Machine): boolean => target.platform === platform && target.arch === arch;

export function selectDevManifestTarget({ targets }: DevManifest, machine: Machine): DevTarget {
  const target = targets.find((candidate) => isFor(candidate, machine));
  if (target === undefined) throw new Error(`dev manifest does not contain exactly one ${machine.platform}-${machine.arch} target`);
  return target;
}
