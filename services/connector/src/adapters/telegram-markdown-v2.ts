// Markdown turned into the dialect that every Telegram reads: there each sign that could mean something needs a backslash unless it
// does.
import { withTablesAsCode } from './markdown-table.ts';
import { plainOf, readInline, type Inline } from './telegram-markdown.ts';

export const escapeTelegramMarkdownV2 = (text: string): string => text.replace(/[_*[\]()~>#+\-=|{}.!`\\]/g, '\\$&');
export const escapeTelegramMarkdownV2Code = (text: string): string => text.replace(/[`\\]/g, '\\$&');
export const escapeTelegramMarkdownV2Url = (url: string): string => url.replace(/[)\\]/g, '\\$&');

const fence = '```';

export function toTelegramMarkdownV2(text: string): string {
  const markdown = withTablesAsCode(text);
  let converted = '';
  let done = 0;
  for (;;) {
    const start = markdown.indexOf(fence, done);
    const end = start === -1 ? -1 : markdown.indexOf(fence, start + fence.length);
    const [first = '', ...lines] = markdown.slice(done, end === -1 ? undefined : start).split('\n');
    // What follows a block on its last line begins no line.
    converted += [done === 0 ? convertMarkdownLine(first) : convertInline(first), ...lines.map(convertMarkdownLine)].join('\n');
    if (end === -1) return converted;
    converted += convertBlock(markdown.slice(start + fence.length, end));
    done = end + fence.length;
  }
}

/** What stands on the first line names the language, unless it is all that there is. */
function convertBlock(content: string): string {
  const lineEnd = content.indexOf('\n');
  const language = content.slice(0, Math.max(0, lineEnd)).trim();
  const code = content.slice(lineEnd + 1).replace(/\n$/, '');
  return `${fence}${language}\n${escapeTelegramMarkdownV2Code(code)}\n${fence}`;
}

function convertMarkdownLine(line: string): string {
  const [, heading] = /^#{1,6}\s+(\S.*)$/s.exec(line) ?? [];
  if (heading !== undefined) return `*${write(readInline(heading.trim()), ['bold'])}*`;
  if (line.startsWith('>')) return `>${convertInline(line.slice(1).replace(/^\s/, ''))}`;
  const [, indent = '', mark = '', item = ''] = /^(\s*)([-*+]|\d+\.)\s+(.*)$/s.exec(line) ?? [];
  if (mark === '') return convertInline(line);
  return `${indent}${mark.endsWith('.') ? mark.replace('.', '\\.') : '•'} ${convertInline(item)}`;
}

const convertInline = (text: string): string => write(readInline(text));

const marks = { bold: '*', italic: '_', strikethrough: '~' } as const;

/** `within` are the styles around it: none can be in itself, nor code in any. */
function write(text: readonly Inline[], within: readonly string[] = []): string {
  let before: Inline = '';
  return text
    .map((piece) => {
      // Two marks for italics in a row would underline.
      const between = isItalic(piece) && isItalic(before) ? '**' : '';
      before = piece;
      if (typeof piece === 'string') return escapeTelegramMarkdownV2(piece);
      const plain = plainOf([piece]);
      if (within.includes(piece.type) || (piece.type === 'code' && within.length > 0)) return escapeTelegramMarkdownV2(plain);
      if (piece.type === 'code') return `\`${escapeTelegramMarkdownV2Code(piece.text)}\``;
      const content = write(piece.text, [...within, piece.type]);
      if (piece.type !== 'url') return `${between}${marks[piece.type]}${content}${marks[piece.type]}`;
      return plain === piece.url ? content : `[${content}](${escapeTelegramMarkdownV2Url(piece.url)})`;
    })
    .join('');
}

const isItalic = (piece: Inline): boolean => typeof piece !== 'string' && piece.type === 'italic';
