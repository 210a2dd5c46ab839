import { isRecord } from '@corvask/base/is-record.ts';
import type { Row } from './provider.ts';

/** Our names for fields of an answer; `day` marks those that hold a moment in seconds. */
export type FieldNames = Readonly<Record<string, string | { day: string }>>;

/** A row of the named fields that the answer has. Members of further records count as its own. */
export function namedFields(names: FieldNames, ...answers: unknown[]): Row {
  const row: Row = {};
  for (const [ours, theirs] of Object.entries(names)) {
    const name = typeof theirs === 'string' ? theirs : theirs.day;
    const value = answers.map((answer) => (isRecord(answer) ? plainValue(answer[name]) : undefined)).find((found) => found !== undefined);
    if (value !== undefined) row[ours] = typeof theirs === 'string' ? value : dayOf(value);
  }
  return row;
}

/** A number may come with the text to show for it; nothing at all comes as null, an empty record or a mark. */
function plainValue(value: unknown): unknown {
  const inner = isRecord(value) ? value['raw'] : value;
  return inner === null || (typeof inner === 'string' && emptyMarks.has(inner.trim())) ? undefined : inner;
}
const emptyMarks = new Set(['', '.', '-', '--', 'N/A']);

const dayOf = (value: unknown): unknown =>
  typeof value === 'number' && Math.abs(value) < 1e11 ? new Date(value * 1000).toISOString().slice(0, 10) : value;
