// Markdown as the blocks of a rich message. Telegram reads no marks in them, so that a text is shown as it was written.
import type { Api } from 'grammy';
import { cellsOf, isTable } from './markdown-table.ts';
import { readInline } from './telegram-markdown.ts';

/** One without files of its own, which a draft may be too. */
type RichMessage = Parameters<Api['sendRichMessageDraft']>[2];
type Block = NonNullable<RichMessage['blocks']>[number];
type Table = Extract<Block, { type: 'table' }>;

/** Lists and quotations in one another. Telegram takes 16 levels, with items and styles. */
const maxDepth = 4;
const maxColumns = 20;

/** Telegram is not to look for commands, telephone numbers and the like: order numbers look like some. */
export const toRichMessage = (markdown: string): RichMessage => ({
  blocks: readBlocks(markdown.split(/\r?\n/)),
  skip_entity_detection: true,
});

const fence = /^\s*(`{3,}|~{3,})([^`]*)$/;
const heading = /^(#{1,6})\s+(\S.*)$/;
const divider = /^ {0,3}([-*_])(\s*\1){2,}\s*$/;
const listItem = /^(\s*)(?:[-*+]|(\d{1,9})[.)])\s+(\S.*)$/;
const task = /^\[([ xX])\]\s+(?=\S)/;
const quotationLine = /^\s*>\s?/;

function readBlocks(lines: readonly string[], depth = 0): Block[] {
  const blocks: Block[] = [];
  let at = 0;
  const takeWhile = (belongs: (line: string) => boolean): string[] => {
    const first = at;
    while (at < lines.length && belongs(lines[at] ?? '')) at += 1;
    return lines.slice(first, at);
  };
  /** What is within another block, which may not be empty. */
  const innerBlocks = (content: readonly string[], written: string): Block[] => {
    const inner = readBlocks(content, depth + 1);
    return inner.length > 0 ? inner : [{ type: 'paragraph', text: written.trim() }];
  };
  const isNested = (line: string): boolean => depth < maxDepth && (quotationLine.test(line) || listItem.test(line));
  const isText = (line: string): boolean =>
    line.trim() !== '' && ![fence, heading, divider].some((form) => form.test(line)) && !isNested(line) && !isTable(line, lines[at + 1]);

  while (at < lines.length) {
    const line = lines[at] ?? '';
    const [, mark, info = ''] = fence.exec(line) ?? [];
    const [, level, title = ''] = heading.exec(line) ?? [];
    if (line.trim() === '') at += 1;
    else if (mark !== undefined) {
      at += 1;
      const code = takeWhile((next) => !next.trimStart().startsWith(mark)).join('\n');
      at += 1;
      // Behind the mark stands the language, unless it is all that there is, or no name.
      const language = code !== '' && /^[\w+#.-]+$/.test(info.trim()) ? info.trim() : '';
      const text = language === '' ? `${info}\n${code}`.replace(/^\s*\n/, '') : code;
      if (text.trim() !== '') blocks.push({ type: 'pre', text, ...(language && { language }) });
    } else if (level !== undefined) {
      at += 1;
      blocks.push({ type: 'heading', size: level.length as 1, text: readInline(title.trim()) });
    } else if (divider.test(line)) {
      at += 1;
      blocks.push({ type: 'divider' });
    } else if (isTable(line, lines[at + 1])) blocks.push(readTable(takeWhile((row) => row.includes('|'))));
    else if (isNested(line) && quotationLine.test(line)) {
      const content = takeWhile((next) => quotationLine.test(next)).map((next) => next.replace(quotationLine, ''));
      blocks.push({ type: 'blockquote', blocks: innerBlocks(content, line) });
    } else if (isNested(line)) {
      const items = [];
      for (let item = listItem.exec(line); item !== null; item = listItem.exec(lines[at] ?? '')) {
        const [, indent = '', number, text = ''] = item;
        const [box = '', state] = task.exec(text) ?? [];
        at += 1;
        const more = takeWhile((next) => next.trim() !== '' && indentOf(next) > indent.length);
        const content = more.map((next) => next.slice(Math.min(indentOf(next), indent.length + 2)));
        items.push({
          blocks: innerBlocks([text.slice(box.length), ...content], text),
          ...(number !== undefined && { value: Number(number), type: '1' as const }),
          ...(state !== undefined && { has_checkbox: true as const }),
          ...(state !== undefined && state !== ' ' && { is_checked: true as const }),
        });
      }
      blocks.push({ type: 'list', items });
    } else {
      at += 1;
      blocks.push({ type: 'paragraph', text: readInline([line, ...takeWhile(isText)].map((words) => words.trim()).join('\n')) });
    }
  }
  return blocks;
}

const indentOf = (line: string): number => line.length - line.trimStart().length;

/** One that is too wide for Telegram is shown as it was written. */
function readTable(rows: string[]): Block {
  const [header = [], rule = [], ...body] = rows.map(cellsOf);
  if (header.length > maxColumns) return { type: 'pre', text: rows.join('\n') };
  const cell = (text: string, column: number): Table['cells'][number][number] => ({
    ...(text !== '' && { text: readInline(text) }),
    align: !rule[column]?.endsWith(':') ? 'left' : rule[column].startsWith(':') ? 'center' : 'right',
    valign: 'top',
  });
  return {
    type: 'table',
    is_bordered: true,
    cells: [
      header.map((text, column) => ({ ...cell(text, column), is_header: true as const })),
      ...body.map((row) => header.map((_, column) => cell(row[column] ?? '', column))),
    ],
  };
}
