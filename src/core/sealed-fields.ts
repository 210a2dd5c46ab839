// Keys inside an otherwise readable file: each secret text is sealed on its own, so the file keeps its shape.
import { isRecord, ownValue } from '@corvask/base/is-record.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import { loadOrCreateKey, readKey, sealWith, UnsealError, unsealWith } from './sealing.ts';
import { mapSecrets } from './secret-fields.ts';

const prefix = '$sealed:';

/** A file's content with its keys in the clear. Keys that do not open here are left out; plain ones are taken as they are. */
export async function unsealFields(content: unknown, home: string): Promise<unknown> {
  if (!isRecord(content) || !hasSealedKeys(content)) return content;
  const key = await readKey(home).catch((error: unknown) => {
    if (error instanceof UnsealError) return undefined;
    throw error;
  });
  return mapSecrets(content, (text) => unsealText(key, text));
}

/** The file's form of `content`. Keys of `stored`, the file's content until now, that do not open here stay in it. */
export async function sealFields(content: unknown, stored: unknown, home: string): Promise<unknown> {
  if (!isRecord(content)) return content;
  const key = await loadOrCreateKey(home);
  return keepUnopened(
    key,
    mapSecrets(content, (text) => sealText(key, text)),
    stored,
  );
}

/** Whether a file's content has keys that do not open here. */
export async function hasUnopenedKeys(content: unknown, home: string): Promise<boolean> {
  if (!isRecord(content)) return false;
  const key = await readKey(home).catch(() => undefined);
  let isUnopened = false;
  mapSecrets(content, (text) => {
    isUnopened ||= unsealText(key, text) === undefined;
    return text;
  });
  return isUnopened;
}

/** Most files hold nothing sealed, and need no key. */
const hasSealedKeys = (value: unknown): boolean =>
  typeof value === 'string' ? value.startsWith(prefix) : isRecord(value) && Object.values(value).some(hasSealedKeys);

function sealText(key: Buffer, text: string): string {
  const { iv, tag, data } = sealWith(key, text);
  return `${prefix}${iv}:${tag}:${data}`;
}

function unsealText(key: Buffer | undefined, text: string): string | undefined {
  if (!text.startsWith(prefix)) return text;
  const [iv = '', tag = '', data = ''] = text.slice(prefix.length).split(':');
  return ifPossible(() => key && String(unsealWith(key, { iv, tag, data })));
}

function keepUnopened(key: Buffer, content: unknown, stored: unknown): unknown {
  if (!isRecord(content) || !isRecord(stored)) return content;
  const copy: Record<string, unknown> = Object.fromEntries(
    Object.entries(content).map(([name, value]) => [name, keepUnopened(key, value, ownValue(stored, name))]),
  );
  for (const [name, value] of Object.entries(stored)) {
    if (copy[name] === undefined && typeof value === 'string' && unsealText(key, value) === undefined) copy[name] = value;
  }
  return copy;
}
