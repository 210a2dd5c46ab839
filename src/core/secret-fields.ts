// Which members of a record are secrets, and how answers show them.
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '@corvask/base/is-record.ts';
import { ZodRealError } from 'zod';

const SENSITIVE = /key|secret|password|token/i;
/** Members that hold nothing but keys, each under its provider's name. */
const keyRings = new Set(['apiKeys', 'providerKeys']);

/** Members that say where the key beside them goes. */
const addressNames = ['baseUrl', 'wires', 'wireShape'];

/** A copy in which `change` was applied to every secret text; what it gives no text for is left out. Lists stay as they are. */
export function mapSecrets(record: Record<string, unknown>, change: (text: string) => string | undefined, allSecret = false) {
  const copy = Object.entries(record).flatMap(([name, value]): [string, unknown][] => {
    if (isRecord(value)) return [[name, mapSecrets(value, change, keyRings.has(name))]];
    if (typeof value !== 'string' || value === '' || !(allSecret || SENSITIVE.test(name))) return [[name, value]];
    const changed = change(value);
    return changed === undefined ? [] : [[name, changed]];
  });
  return Object.fromEntries(copy);
}

/** What answers carry in place of a stored key: the owner can tell keys apart by their last letters, but they can't be used. */
export const maskSecret = (text: string): string => `****${text.length > 4 ? text.slice(-4) : ''}`;

export const isMasked = (value: unknown): value is `****${string}` => typeof value === 'string' && value.startsWith('****');

export const maskSecrets = <T extends object>(record: T): T => mapSecrets(record as Record<string, unknown>, maskSecret) as T;

/**
 * A copy of an edited record in which every masked secret that came back is the stored one again. One that stands where it was
 * not handed out throws a `ZodError`: the secret behind it would be lost, or go where it does not belong.
 */
export function unmaskSecrets(edited: unknown, stored: unknown, path: readonly string[] = []): unknown {
  if (!isRecord(edited)) return edited;
  const allSecret = keyRings.has(path.at(-1) ?? '');
  const isMoved = isRecord(stored) && addressNames.some((name) => !isDeepStrictEqual(edited[name], stored[name]));
  const copy = Object.entries(edited).map(([name, value]) => {
    const storedValue = isRecord(stored) && Object.hasOwn(stored, name) ? stored[name] : undefined;
    const at = [...path, name];
    if (!isMasked(value) || !(allSecret || SENSITIVE.test(name))) return [name, unmaskSecrets(value, storedValue, at)];
    if (typeof storedValue === 'string' && maskSecret(storedValue) === value && !isMoved) return [name, storedValue];
    throw new ZodRealError([{ code: 'custom', path: at, input: value, message: 'No stored key has this place. Enter the key again' }]);
  });
  return Object.fromEntries(copy);
}
