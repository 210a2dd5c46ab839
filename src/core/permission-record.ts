// What the owner has last allowed, kept beside the settings that say so: whatever a backup, an editor or an agent's program writes there must not
// allow again what he has forbidden since.
import { resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { diskReserve } from '@corvask/base/disk-reserve.ts';
import { exclusively, readJson, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';

/** By what they are about, such as an account: an empty list where he has allowed nothing. */
export type Permissions = Record<string, string[]>;

const recordSchema = z.object({ revision: z.int(), allowed: z.record(z.string(), z.array(z.string())) });
const noRecord: z.infer<typeof recordSchema> = { revision: 0, allowed: {} };

/** Two copies: a backup may replace the directory in which both the settings and one of them are, or one may be damaged. */
const pathsIn = (home: string) => ['data/state', 'state'].map((place) => resolve(home, place, 'permissions.json'));

const readCopies = (home: string) => Promise.all(pathsIn(home).map((path) => readJson(path, recordSchema, noRecord).catch(() => noRecord)));

const newestOf = (copies: Awaited<ReturnType<typeof readCopies>>) =>
  copies.reduce((newest, copy) => (copy.revision > newest.revision ? copy : newest));

/** What was last allowed. About what is missing there, the settings count as they are. */
export const lastAllowed = async (home: string): Promise<Permissions> => newestOf(await readCopies(home)).allowed;

/**
 * To be called before the settings are written: then no crash allows what they forbid. What `permissions` lacks stays as noted. The owner can
 * decide while the disk is full: this never fails, and makes room for the settings, too.
 */
export async function noteAllowed(permissions: Permissions, home: string): Promise<void> {
  await diskReserve(home).use(() => updateRecord(home, (noted) => ({ ...noted, ...permissions })));
}

/**
 * Takes in what the settings allow about anything of which there is no note yet: an earlier release has written them. Gives what was last allowed.
 */
export async function noteFirstAllowed(permissions: Permissions, home: string): Promise<Permissions> {
  const noted = await lastAllowed(home);
  const isComplete = Object.keys(permissions).every((subject) => noted[subject] !== undefined);
  return isComplete ? noted : updateRecord(home, (newest) => ({ ...permissions, ...newest }));
}

async function updateRecord(home: string, change: (noted: Permissions) => Permissions): Promise<Permissions> {
  const paths = pathsIn(home);
  const write = async () => {
    const copies = await readCopies(home);
    const newest = newestOf(copies);
    const allowed = change(newest.allowed);
    const record = isDeepStrictEqual(allowed, newest.allowed) ? newest : { revision: newest.revision + 1, allowed };
    const stale = paths.filter((_, index) => copies[index]!.revision < record.revision);
    await Promise.allSettled(stale.map((path) => writeJson(path, record, { mode: 0o600 })));
    return allowed;
  };
  return exclusively(paths[0]!, `${paths[0]}.lock`, write).catch(write); // better without the lock than not at all
}
