import { readFileSync, writeFileSync } from 'node:fs';

/** Fills a part of a file with zeros, as a power cut does; a negative start counts from the end. */
export function fillWithZeros(path: string, start = 0, length?: number): void {
  const bytes = readFileSync(path);
  bytes.subarray(start, length && start + length).fill(0);
  writeFileSync(path, bytes);
}
