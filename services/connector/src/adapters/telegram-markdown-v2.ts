// Markdown as agents write it, turned into the dialect that Telegram reads: there every sign that could mean something needs a
// backslash unless it does. Any agent can write a text that is made to be slow to read, so each is passed over once.
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import { layOutInboxNotification } from '../core/inbox-message.ts';

export const escapeTelegramMarkdownV2 = (text: string): string => text.replace(/[_*[\]()~>#+\-=|{}.!`\\]/g, '\\$&');
export const escapeTelegramMarkdownV2Code = (text: string): string => text.replace(/[`\\]/g, '\\$&');
export const escapeTelegramMarkdownV2Url = (url: string): string => url.replace(/[)\\]/g, '\\$&');

const fence = '```';

export function toTelegramMarkdownV2(markdown: string): string {
  let converted = '';
  let done = 0;
  for (;;) {
    const start = markdown.indexOf(fence, done);
    const end = start === -1 ? -1 : markdown.indexOf(fence, start + fence.length);
    const [first = '', ...lines] = markdown.slice(done, end === -1 ? undefined : start).split('\n');
    // What follows a block on its last line begins no line.
    converted += [done === 0 ? convertLine(first) : convertInline(first), ...lines.map(convertLine)].join('\n');
    if (end === -1) return converted;
    converted += convertBlock(markdown.slice(start + fence.length, end));
    done = end + fence.length;
  }
}

export const formatTelegramInboxMarkdownV2 = (notification: InboxNotification): string =>
  layOutInboxNotification(notification, {
    title: (text) => `*${escapeTelegramMarkdownV2(text)}*`,
    label: escapeTelegramMarkdownV2,
    body: toTelegramMarkdownV2,
    link: escapeTelegramMarkdownV2,
  });

/** What stands on the first line names the language, unless it is all that there is. */
function convertBlock(content: string): string {
  const lineEnd = content.indexOf('\n');
  const language = content.slice(0, Math.max(0, lineEnd)).trim();
  const code = content.slice(lineEnd + 1).replace(/\n$/, '');
  return `${fence}${language}\n${escapeTelegramMarkdownV2Code(code)}\n${fence}`;
}

function convertLine(line: string): string {
  const [, heading] = /^#{1,6}\s+(\S.*)$/s.exec(line) ?? [];
  if (heading !== undefined) return `*${escapeTelegramMarkdownV2(heading.trim())}*`;
  if (line.startsWith('>')) return `>${convertInline(line.slice(1).replace(/^\s/, ''))}`;
  const [, indent = '', mark = '', item = ''] = /^(\s*)([-*+]|\d+\.)\s+(.*)$/s.exec(line) ?? [];
  if (mark === '') return convertInline(line);
  return `${indent}${mark.endsWith('.') ? mark.replace('.', '\\.') : '•'} ${convertInline(item)}`;
}

/** Opening and closing mark, and what they become. */
const styles = [
  ['***', '*_', '_*'],
  ['**', '*', '*'],
  ['__', '*', '*'],
  ['~~', '~', '~'],
] as const;

function convertInline(text: string): string {
  const next = finder(text);
  const pieces: string[] = [];
  let at = 0;
  const take = (piece: string, end: number) => {
    // Two marks for italics in a row would underline.
    if (piece.startsWith('_') && /[^\\]_$/.test(pieces.at(-1) ?? '')) pieces.push('**');
    pieces.push(piece);
    at = end;
  };
  scan: while (at < text.length) {
    for (const [mark, opening, closing] of styles) {
      const start = at + mark.length;
      const end = text.startsWith(mark, at) ? next(mark, start) : -1;
      if (end === -1 || (end === start && mark === '***')) continue;
      take(opening + escapeTelegramMarkdownV2(text.slice(start, end)) + closing, end + mark.length);
      continue scan;
    }
    const sign = text[at] ?? '';
    if (sign === '`') {
      const end = next('`', at + 1);
      if (end !== -1) {
        take(`\`${escapeTelegramMarkdownV2Code(text.slice(at + 1, end))}\``, end + 1);
        continue;
      }
    } else if (sign === '[') {
      const labelEnd = next(']', at + 1);
      const end = labelEnd !== -1 && text[labelEnd + 1] === '(' ? next(')', labelEnd + 2) : -1;
      if (end !== -1) {
        const label = escapeTelegramMarkdownV2(text.slice(at + 1, labelEnd));
        take(`[${label}](${escapeTelegramMarkdownV2Url(text.slice(labelEnd + 2, end))})`, end + 1);
        continue;
      }
    } else if ((sign === '*' || sign === '_') && text[at + 1] !== sign) {
      const end = next(sign, at + 1);
      if (end !== -1) {
        take(`_${escapeTelegramMarkdownV2(text.slice(at + 1, end))}_`, end + 1);
        continue;
      }
    }
    take(escapeTelegramMarkdownV2(sign), at + 1);
  }
  return pieces.join('');
}

/**
 * Gives the way to find the next mark of a kind, -1 for none. It is to be asked from the front to the back, and looks at no
 * place twice. A single star or underscore is one without a partner beside it.
 */
function finder(text: string): (mark: string, from: number) => number {
  const found = new Map<string, number>();
  return (mark, from) => {
    const known = found.get(mark);
    if (known !== undefined && (known === -1 || known >= from)) return known;
    const place = mark === '*' || mark === '_' ? findSingleMarker(text, mark, from) : text.indexOf(mark, from);
    found.set(mark, place);
    return place;
  };
}

function findSingleMarker(text: string, mark: string, from: number): number {
  let at = text.indexOf(mark, from);
  while (at !== -1 && text[at + 1] === mark) at = text.indexOf(mark, at + 2);
  return at;
}
