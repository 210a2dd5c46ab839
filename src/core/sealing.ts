// Secrets at rest open only with this machine's key, which lies beside `data`: a copy of `data` taken elsewhere stays shut.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { resolve } from 'node:path';
import { setAside, writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { readText, UnfitFileError } from '@corvask/base/read-text.ts';

const algorithm = 'aes-256-gcm';
const keyLength = 32;

export interface SealedEnvelope {
  $sealed: 1;
  alg: string;
  iv: string;
  tag: string;
  data: string;
}

/** In the names of files that were set aside since they didn't open with the key of their time. They wait for it. */
export const SEALED_UNREADABLE = 'sealed-unreadable';

export class UnsealError extends Error {
  override name = 'UnsealError';
}

export const sealingKeyPath = (home: string): string => resolve(home, 'sealing.key');

export const isSealedEnvelope = (value: unknown): value is SealedEnvelope =>
  isRecord(value) && value['$sealed'] === 1 && ['iv', 'tag', 'data'].every((name) => typeof value[name] === 'string');

/** The machine key, undefined when there is none yet. */
export async function readKey(home: string): Promise<Buffer | undefined> {
  const path = sealingKeyPath(home);
  const text = await readText(path).catch((cause: unknown) => {
    throw cause instanceof UnfitFileError ? new UnsealError(cause.message, { cause }) : cause;
  });
  if (text === undefined) return undefined;
  const key = Buffer.from(text.trim(), 'base64');
  if (key.length !== keyLength) {
    throw new UnsealError(`sealing key at ${path} is malformed (${key.length} bytes after base64-decode, expected ${keyLength})`);
  }
  return key;
}

/** A damaged key opens nothing. It is kept aside, so that new secrets can be stored. */
export async function loadOrCreateKey(home: string): Promise<Buffer> {
  const existing = await readKey(home).catch(async (error: unknown) => {
    if (!(error instanceof UnsealError)) throw error;
    await setAside(sealingKeyPath(home));
  });
  if (existing !== undefined) return existing;
  const key = randomBytes(keyLength);
  const path = sealingKeyPath(home);
  if (!(await writeFileAtomic(path, `${key.toString('base64')}\n`, { mode: 0o600, onlyIfFree: true }))) {
    return loadOrCreateKey(home); // another process was first
  }
  return key;
}

export async function seal(value: unknown, home: string): Promise<SealedEnvelope> {
  return sealWith(await loadOrCreateKey(home), value);
}

/** Opens an envelope. Throws `UnsealError` when it cannot be opened here, and passes on a key file that cannot be read. */
export async function unseal(envelope: SealedEnvelope, home: string): Promise<unknown> {
  if (envelope.alg !== algorithm) {
    throw new UnsealError(`unsupported sealing algorithm "${envelope.alg}" — this build only knows ${algorithm}`);
  }
  const path = sealingKeyPath(home);
  const key = await readKey(home);
  if (key === undefined) {
    throw new UnsealError(
      `sealed file requires the machine key at ${path}, which does not exist — if this data/ was copied from another machine, re-enter the credentials there`,
    );
  }
  try {
    return unsealWith(key, envelope);
  } catch (cause) {
    throw new UnsealError(`failed to unseal: ciphertext does not authenticate against ${path} (key replaced, or file corrupted)`, {
      cause,
    });
  }
}

export function sealWith(key: Buffer, value: unknown): SealedEnvelope {
  const iv = randomBytes(12);
  const cipher = createCipheriv(algorithm, key, iv);
  const data = Buffer.concat([cipher.update(JSON.stringify(value), 'utf8'), cipher.final()]);
  return {
    $sealed: 1,
    alg: algorithm,
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    data: data.toString('base64'),
  };
}

/** Throws whatever goes wrong, a wrong key included. */
export function unsealWith(key: Buffer, { iv, tag, data }: Pick<SealedEnvelope, 'iv' | 'tag' | 'data'>): unknown {
  const decipher = createDecipheriv(algorithm, key, Buffer.from(iv, 'base64'), { authTagLength: 16 });
  decipher.setAuthTag(Buffer.from(tag, 'base64'));
  return JSON.parse(Buffer.concat([decipher.update(Buffer.from(data, 'base64')), decipher.final()]).toString('utf8'));
}
