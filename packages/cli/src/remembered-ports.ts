// The local port that a machine's system was last reached at: a bookmark goes on working.
import { hash } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import { isPort } from '@corvask/base/web-port.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';

const REMOTE_STATE_VERSION = 1 as const;
const MAX_REMEMBERED_TARGETS = 32;

interface RemoteTarget {
  destination: string;
  sshPort?: number | null;
  /** As it was written. */
  remoteHome?: string | null;
}

const entrySchema = z.looseObject({ localPort: z.unknown(), updatedAt: z.string().catch('') });
/** A damaged file, or one of another version, counts as empty. */
const fileSchema = z
  .object({ version: z.literal(REMOTE_STATE_VERSION), targets: z.record(z.string(), entrySchema) })
  .catch({ version: REMOTE_STATE_VERSION, targets: {} });

export const remotePortsFile = (env: Record<string, string | undefined>, homeDir: string): string =>
  env['BRIVORA_REMOTE_STATE_FILE'] || join(homeDir, '.brivora/state/remote-targets.json');

const remoteTargetKey = ({ destination, sshPort, remoteHome }: RemoteTarget): string =>
  hash('sha256', JSON.stringify([destination, sshPort ?? 22, remoteHome || '~/.brivora']));

/** Nothing in it is worth more than a bookmark, so a damaged file is replaced by the next change. */
const readTargets = async (file: string) => fileSchema.parse(await loadJsonFile(file).catch(() => undefined));

export async function readRememberedRemotePort(file: string, target: RemoteTarget): Promise<number | null> {
  const entry = (await readTargets(file)).targets[remoteTargetKey(target)];
  return isRecord(entry) && isPort(entry.localPort) ? entry.localPort : null;
}

export async function rememberRemotePort(file: string, target: RemoteTarget, localPort: number, now = new Date()): Promise<void> {
  if (!isPort(localPort)) return;
  await inFileQueue(file, async () => {
    const { targets } = await readTargets(file);
    const all = Object.entries({ ...targets, [remoteTargetKey(target)]: { localPort, updatedAt: now.toISOString() } });
    const newest = all.toSorted(([, a], [, b]) => Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt));
    await writeJson(
      file,
      { version: REMOTE_STATE_VERSION, targets: Object.fromEntries(newest.slice(0, MAX_REMEMBERED_TARGETS)) },
      { mode: 0o600 },
    );
  });
}
