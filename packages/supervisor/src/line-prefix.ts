import type { Readable, Writable } from 'node:stream';
import { createInterface } from 'node:readline';

/** Passes a child's output on line by line, each headed by the child's name, and remembers the last ones. */
export function prefixLines(from: Readable, to: Writable, prefix: string, last: string[], keep = 8): void {
  createInterface({ input: from, crlfDelay: Number.POSITIVE_INFINITY }).on('line', (line) => {
    to.write(`${prefix}${line}\n`);
    if (line.trim() === '') return;
    last.push(line.trim());
    if (last.length > keep) last.shift();
  });
}
