import { isRecord } from '@corvask/base/is-record.ts';
import { dayOf } from './periods.ts';
import type { Row } from './provider.ts';

/** Our names for fields of an answer, each with what makes our form of their value where the two differ. */
export type FieldNames = Readonly<Record<string, string | readonly [name: string, convert: (value: unknown) => unknown]>>;

/** A row of the named fields that the answer has. Members of further records count as its own. */
export function namedFields(names: FieldNames, ...answers: unknown[]): Row {
  const row: Row = {};
  for (const [ours, theirs] of Object.entries(names)) {
    const [name, convert = (value: unknown) => value] = typeof theirs === 'string' ? [theirs] : theirs;
    const found = answers.map((answer) => (isRecord(answer) ? plainValue(answer[name]) : undefined)).find((value) => value !== undefined);
    const value = convert(found);
    if (value !== undefined) row[ours] = value;
  }
  return row;
}

/** A number may come with the text to show for it; nothing at all comes as null, an empty record or a mark. */
function plainValue(value: unknown): unknown {
  const inner = isRecord(value) ? value['raw'] : value;
  return inner === null || (typeof inner === 'string' && emptyMarks.has(inner.trim())) ? undefined : inner;
}
const emptyMarks = new Set(['', '.', '-', '--', 'N/A']);

/** The day of a moment that is told in seconds. */
export const dayOfSeconds = (value: unknown): unknown =>
  typeof value === 'number' && Math.abs(value) < 1e11 ? dayOf(value * 1000) : value;
