import { isRecord } from '@corvask/base/is-record.ts';
import type { Tool } from '../core/tool-center.ts';
import type { McpContentBlock } from '../core/tool-execution.ts';

/** An agent reads all that it is given, and pays for it. */
const MOST_CHARACTERS = 8000;
/** Whoever gives one of these has said how much he wants. */
const bounds = ['limit', 'count', 'start', 'start_date', 'from', 'lookback', 'asOf'];

export interface ShortAnswer {
  content: McpContentBlock[];
  /** For the agent, beside the answer. */
  warnings?: string[];
}

/** Leaves out the oldest or last rows of a long answer to a caller who could have said how many he wants, and did not. */
export function shortAnswer({ inputSchema }: Tool, args: unknown, content: McpContentBlock[]): ShortAnswer {
  const [block] = content;
  const flag = ['limit', 'count'].find((name) => Object.hasOwn(inputSchema.shape, name));
  const isBounded = isRecord(args) && bounds.some((name) => args[name] !== undefined);
  if (block?.type !== 'text' || block.text.length <= MOST_CHARACTERS || flag === undefined || isBounded) return { content };

  const answer: unknown = JSON.parse(block.text);
  const lists = (isRecord(answer) ? Object.values(answer) : [answer]).filter((value) => Array.isArray(value));
  const sized = lists.map((rows) => ({ rows, sizes: rows.map((row) => JSON.stringify(row).length + 1) }));
  const [longest] = sized.toSorted((a, b) => sum(b.sizes) - sum(a.sizes));
  if (longest === undefined) return { content };

  const { rows, sizes } = longest;
  const total = rows.length;
  const isOldestFirst = timeOf(rows[0]) < timeOf(rows.at(-1));
  let length = block.text.length;
  while (length > MOST_CHARACTERS && rows.length > 1) {
    length -= (isOldestFirst ? sizes.shift() : sizes.pop()) ?? 0;
    if (isOldestFirst) rows.shift();
    else rows.pop();
  }
  if (rows.length === total) return { content };
  const warning = `Cut: the ${isOldestFirst ? 'newest' : 'first'} ${rows.length} of ${total} rows. --${flag} ${total} gives all.`;
  return { content: [{ type: 'text', text: JSON.stringify(answer) }], warnings: [warning] };
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, one) => total + one, 0);

/** NaN for what has no time, which is neither before nor after anything. */
function timeOf(row: unknown): number {
  const { date, time, timestamp } = isRecord(row) ? row : {};
  return Date.parse(String(date ?? time ?? timestamp));
}
