// How much agents and pages may send, checked before anything else is done with it. No honest use comes near. What is checked
// where it is read, because it is about one kind of thing only, has its size here too.
import { isRecord } from '@corvask/base/is-record.ts';

/** No page or program of ours sends more in one request, except files, which have routes of their own. */
export const MAX_BODY_BYTES = 4 << 20;
/** Far more than any record has. Deeper values could be stored, but reading them would overflow the stack. */
const MAX_DEPTH = 100;
/** The longest text that a tool takes is a report. */
const MAX_TOOL_TEXT = 250_000;
const MAX_TOOL_LIST = 1000;

/** In characters. The owner's page shows a hundred reports at once. */
export const MAX_REPORT = 200_000;
export const MAX_REPORT_REFERENCES = 300;
/** The longest name of a Session, an Issue or a model in a tool's arguments. It is stored with all that comes of the call. */
export const MAX_NAME = 500;
/** Every note is searched for all entities, and one page lists them all. */
export const MAX_ENTITIES = 2000;
export const MAX_ENTITY_NAME = 200;
export const MAX_ENTITY_DESCRIPTION = 2000;
export const MAX_SCRIPT = 100_000;

export const isNestedTooDeeply = (body: unknown): boolean => excessOf(body, { text: Infinity, list: Infinity }) !== undefined;

/** What is too much in the arguments of a tool, as its caller reads it. */
export const argumentSizeProblem = (args: unknown): string | undefined => excessOf(args, { text: MAX_TOOL_TEXT, list: MAX_TOOL_LIST });

function excessOf(value: unknown, limits: { text: number; list: number }): string | undefined {
  let level = [value];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_DEPTH) return 'is nested too deeply';
    const next: unknown[] = [];
    for (const item of level) {
      if (typeof item === 'string' && item.length > limits.text) return `holds a text of more than ${limits.text} characters`;
      const items = Array.isArray(item) ? (item as unknown[]) : isRecord(item) ? Object.values(item) : [];
      if (items.length > limits.list) return `holds a list of more than ${limits.list} entries`;
      for (const inner of items) next.push(inner);
    }
    level = next;
  }
  return undefined;
}
