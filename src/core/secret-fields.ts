// Which members of a record are secrets, and how answers show them.
import { isRecord } from '@corvask/base/is-record.ts';

const secretName = /key|secret|password|token/i;
/** Members that hold nothing but keys, each under its provider's name. */
const keyRings = new Set(['apiKeys', 'providerKeys']);

/** A copy in which `change` was applied to every secret text; what it gives no text for is left out. Lists stay as they are. */
export function mapSecrets(record: Record<string, unknown>, change: (text: string) => string | undefined, allSecret = false) {
  const copy = Object.entries(record).flatMap(([name, value]): [string, unknown][] => {
    if (isRecord(value)) return [[name, mapSecrets(value, change, keyRings.has(name))]];
    if (typeof value !== 'string' || value === '' || !(allSecret || secretName.test(name))) return [[name, value]];
    const changed = change(value);
    return changed === undefined ? [] : [[name, changed]];
  });
  return Object.fromEntries(copy);
}

/** What answers carry in place of a stored key: the owner can tell keys apart, and nobody can use them. */
export const maskSecret = (text: string): string => `****${text.length > 4 ? text.slice(-4) : ''}`;

export const isMasked = (value: unknown): value is string => typeof value === 'string' && value.startsWith('****');

export const maskSecrets = <T extends object>(record: T): T => mapSecrets(record as Record<string, unknown>, maskSecret) as T;

/** A copy of an edited record in which every masked text that came back is the stored one again. */
export function unmaskSecrets(edited: unknown, stored: unknown): unknown {
  if (!isRecord(edited) || !isRecord(stored)) return edited;
  const copy = Object.entries(edited).map(([name, value]) => {
    const kept = Object.hasOwn(stored, name) ? stored[name] : undefined;
    return [name, isMasked(value) && typeof kept === 'string' ? kept : unmaskSecrets(value, kept)];
  });
  return Object.fromEntries(copy);
}
