import type { Readable, Writable } from 'node:stream';
import { createInterface } from 'node:readline';

const maxLastLines = 8;

/** Where an error happened is for the log: these lines would push out the one that says what happened. */
const stackFrame = /^\s+at /;

/** All but the tab: what a child prints may come from anywhere, and must not steer the owner's terminal. */
// oxlint-disable-next-line no-control-regex
const controlCharacters = /[\u0000-\u0008\u000a-\u001f\u007f-\u009f]/g;

/** Passes a child's output on line by line, each headed by the child's name, and puts the last ones into `last`. */
export function prefixLines(
  from: Readable,
  to: Pick<Writable, 'write'>,
  prefix: string,
  { last = [], onLine }: { last?: string[]; onLine?: (line: string) => void } = {},
): void {
  createInterface({ input: from, crlfDelay: Number.POSITIVE_INFINITY }).on('line', (raw) => {
    const line = raw.replace(controlCharacters, '');
    to.write(`${prefix}${line}\n`);
    if (line.trim() === '') return;
    if (!stackFrame.test(line)) last.push(line.trim());
    if (last.length > maxLastLines) last.shift();
    onLine?.(line);
  });
}
