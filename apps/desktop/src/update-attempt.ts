// From this file the next start learns whether the installer took over. The shell has ended by then and can't report it.
import { rm } from 'node:fs/promises';
import { errorCode } from '@corvask/base/error-code.ts';
import { InvalidFileError, readJson, writeJson } from '@corvask/base/json-file.ts';
import { movePath } from '@corvask/base/move-path.ts';
import * as z from 'zod';

/** In the application's own directory of this user. */
export const UPDATE_ATTEMPT_FILE = 'brivora-update-attempt.json';
export const UPDATE_ATTEMPT_SCHEMA_VERSION = 1;
export const UPDATE_ATTEMPT_FAILURE_AFTER_MS = 90_000;

const attemptSchema = z.object({
  schemaVersion: z.literal(UPDATE_ATTEMPT_SCHEMA_VERSION),
  fromVersion: z.string(),
  toVersion: z.string(),
  startedAt: z.string().refine((text) => !Number.isNaN(Date.parse(text)), 'not a time'),
});
export type UpdateAttempt = z.infer<typeof attemptSchema>;

export type UpdateAttemptInspection =
  | { kind: 'none' }
  | { kind: 'pending'; attempt: UpdateAttempt }
  | { kind: 'succeeded'; attempt: UpdateAttempt }
  | { kind: 'failed'; attempt: UpdateAttempt; archivedPath: string };

export async function recordUpdateAttempt(
  path: string,
  { fromVersion, toVersion, now = Date.now() }: { fromVersion: string; toVersion: string; now?: number },
): Promise<UpdateAttempt> {
  const startedAt = new Date(now).toISOString();
  const attempt: UpdateAttempt = { schemaVersion: UPDATE_ATTEMPT_SCHEMA_VERSION, fromVersion, toVersion, startedAt };
  try {
    await writeJson(path, attempt);
  } catch (error) {
    // Windows may refuse to put a file in the place of another one.
    if (!['EEXIST', 'EPERM'].includes(errorCode(error) ?? '')) throw error;
    await rm(path, { force: true });
    await writeJson(path, attempt);
  }
  return attempt;
}

/** Each outcome is returned once, except "pending": a start may come while the installer is still at work. */
export async function inspectPreviousUpdateAttempt(
  path: string,
  runningVersion: string,
  { now = Date.now(), failureAfterMs = UPDATE_ATTEMPT_FAILURE_AFTER_MS }: { now?: number; failureAfterMs?: number } = {},
): Promise<UpdateAttemptInspection> {
  let attempt: UpdateAttempt | undefined;
  try {
    attempt = await readJson(path, attemptSchema.optional(), undefined);
  } catch (error) {
    if (!(error instanceof InvalidFileError)) throw error;
    await movePath(path, `${path}.invalid`);
  }
  if (attempt === undefined) return { kind: 'none' };
  if (attempt.fromVersion !== runningVersion) {
    await rm(path, { force: true });
    return { kind: 'succeeded', attempt };
  }
  if (now - Date.parse(attempt.startedAt) < failureAfterMs) return { kind: 'pending', attempt };
  const archivedPath = `${path}.failed`;
  await movePath(path, archivedPath);
  return { kind: 'failed', attempt, archivedPath };
}
