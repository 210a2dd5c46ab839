import { truncate } from '@corvask/base/truncate.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';

/** How many characters of an answer are kept in the record of its run. */
export const PREVIEW_CHARS = 1000;
const MAX_FINDING_CHARS = 300;
let sentences: Intl.Segmenter | undefined; // making one takes milliseconds, which every start would wait for

/** What a run found out, in one sentence: agents end with it. Of an answer that was kept in part, it is how the answer begins. */
export function runFinding({ output }: Pick<HeadlessTaskRecord, 'output'>): string | undefined {
  const text = output?.assistantPreview;
  if (text === undefined) return undefined;
  const lines = text.split('\n').filter((line) => /\p{L}/u.test(line) && !/^\s*(#|\||```)/.test(line));
  const isWhole = text.length < PREVIEW_CHARS;
  const line = lines
    .at(isWhole ? -1 : 0)
    ?.replace(/\*\*|__|`/g, '')
    .replace(/^[\s>*+-]+/, '');
  if (line === undefined) return undefined;
  sentences ??= new Intl.Segmenter(undefined, { granularity: 'sentence' });
  const found = [...sentences.segment(line)].map(({ segment }) => segment.trim()).filter((segment) => /\p{L}/u.test(segment));
  return truncate(found.at(isWhole ? -1 : 0) ?? line, MAX_FINDING_CHARS);
}
