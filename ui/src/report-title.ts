import { truncate } from '@corvask/base/truncate.ts';

const MAX_TITLE = 400;

/** The first line of a report stands for it in lists, without the signs of Markdown and the files that follow its last sentence. */
export function titleOf(body: string): string {
  const line = truncate(body.trim().split('\n', 1)[0] ?? '', MAX_TITLE);
  return plainExcerpt(line.replace(/(?<=[.!?])(\s+\[\[[^\]]*\]\])+$/, '')).replace(/^[#>*+-]+\s+/, '') || 'Report';
}

export const reportHref = (id: string): string => `/inbox?entry=${encodeURIComponent(id)}`;

/** What an agent wrote in Markdown, without its signs and cut to what a single line may show. */
export const plainExcerpt = (text: string): string =>
  truncate(text, MAX_TITLE)
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(/\[\[|\]\]|\*\*|__|`/g, '');
