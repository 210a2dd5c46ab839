// The admin token proves the owner to the web API. Only its salted hash is kept; the token itself is handed out once.
import { randomBytes, scrypt, timingSafeEqual, type ScryptOptions } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { setAside } from '@corvask/base/atomic-file.ts';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { ownerNoticeLog } from '#src/core/stored-file.ts';

const params = { N: 16_384, r: 8, p: 1, keyLen: 64 };

const authFileSchema = z.looseObject({
  version: z.literal(1),
  scheme: z.literal('scrypt'),
  createdAt: z.string().optional(),
  lastRotatedAt: z.string().optional(),
});
/** What a login needs of the file. A shorter hash would make guessing easy. */
const hashSchema = z.object({
  salt: z.base64().min(1),
  hash: z.base64().min(1),
  params: z.object({ N: z.int(), r: z.int(), p: z.int(), keyLen: z.int().min(32) }),
});

export type TokenInfo =
  | { exists: false; /** There is a file, which can't be used. */ isDamaged: boolean }
  | { exists: true; createdAt: string | undefined; lastRotatedAt: string | undefined };

const authPath = (home: string): string => resolve(home, 'data/config/auth.json');
const deriveKey = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);

/** The stored file; one that is missing, damaged or of another form counts as no token. */
async function readAuthFile(home: string) {
  const stored = await loadJsonFile(authPath(home)).catch(() => undefined);
  return authFileSchema.safeParse(stored).data;
}

/** Makes a new token in place of any old one. The logins made before it end with the next start. */
export async function generateToken(home: string): Promise<string> {
  const token = randomBytes(32).toString('base64url');
  const salt = randomBytes(16);
  const hash = await deriveKey(token, salt, params.keyLen, params);
  const now = new Date().toISOString();
  const file = {
    version: 1,
    scheme: 'scrypt',
    salt: salt.toString('base64'),
    hash: hash.toString('base64'),
    params,
    createdAt: now,
    lastRotatedAt: now,
  };
  await writeJson(authPath(home), file, { mode: 0o600 });
  return token;
}

/** Whether `candidate` is the admin token. Throws when the stored hash cannot be used. */
export async function verifyToken(candidate: string, home: string): Promise<boolean> {
  const file = await readAuthFile(home);
  if (file === undefined) return false;
  const { salt, hash, params: used } = hashSchema.parse(file);
  const expected = Buffer.from(hash, 'base64');
  const actual = await deriveKey(candidate, Buffer.from(salt, 'base64'), used.keyLen, used);
  return actual.length === expected.length && timingSafeEqual(actual, expected);
}

export async function getTokenInfo(home: string): Promise<TokenInfo> {
  const file = await readAuthFile(home);
  return file === undefined
    ? { exists: false, isDamaged: existsSync(authPath(home)) }
    : { exists: true, createdAt: file.createdAt, lastRotatedAt: file.lastRotatedAt };
}

export async function clearToken(home: string): Promise<void> {
  await rm(authPath(home), { force: true }).catch(() => undefined);
}

/**
 * Makes sure that there is a token. A file that can't be used is kept aside, so that it can be put back. `onFirstGeneration` gets a new
 * one in the clear; nothing can bring it back later.
 */
export async function bootstrapToken(
  { onFirstGeneration }: { onFirstGeneration?: (token: string) => Promise<void> | void } = {},
  home: string,
): Promise<TokenInfo> {
  const info = await getTokenInfo(home);
  if (info.exists) return info;
  if (info.isDamaged) {
    const kept = await setAside(authPath(home));
    const message = `${authPath(home)} could not be used, so the admin token has changed: Brivora's terminal or log shows the new one. The file was kept as ${kept}. Put it back, and the old token counts again.`;
    ownerNoticeLog(home).tellOwner('auth.token_replaced', message);
  }
  const token = await generateToken(home);
  try {
    await onFirstGeneration?.(token);
  } catch (error) {
    await clearToken(home); // it was never shown: the next start makes another
    throw error;
  }
  return getTokenInfo(home);
}
