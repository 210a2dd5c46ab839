import type { Readable, Writable } from 'node:stream';
import { createInterface } from 'node:readline';

const remembered = 8;

/** Passes a child's output on line by line, each headed by the child's name, and puts the last ones into `last`. */
export function prefixLines(from: Readable, to: Writable, prefix: string, last: string[] = []): void {
  createInterface({ input: from, crlfDelay: Number.POSITIVE_INFINITY }).on('line', (line) => {
    to.write(`${prefix}${line}\n`);
    if (line.trim() === '') return;
    last.push(line.trim());
    if (last.length > remembered) last.shift();
  });
}
