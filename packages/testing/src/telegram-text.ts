// What a reader sees of a message's text, after the document of Telegram's Bot API. What is only remembered, or known from public
// reports, says so.
import type { InputRichMessage, RichText } from 'grammy/types';

/** A text as it is shown, or the reason for which Telegram refuses it. */
export type ShownText = { text: string; buttons?: string[] } | { fault: string };

type Rich = InputRichMessage;
type Block = NonNullable<Rich['blocks']>[number];

const maxCharacters = 32_768;
const maxBlocks = 500;
const maxNested = 16;
const maxColumns = 20;

/** It has no way out to the internet, so no media can be fetched; the names of the refusals are from public reports. */
const noMedia = 'RICH_MESSAGE_PHOTO_NO_MEDIA_FOUND';
const empty = 'RICH_MESSAGE_BLOCKS_EMPTY';

export function readRichMessage({ blocks, markdown = '', html }: Rich): ShownText {
  if (html !== undefined) return { fault: 'the stand-in reads no HTML' };
  const shown = blocks === undefined ? readRichMarkdown(markdown) : readBlocks(blocks);
  if ('fault' in shown) return shown;
  if (shown.text.trim() === '') return { fault: empty };
  return shown.text.length > maxCharacters ? { fault: 'MESSAGE_TOO_LONG' } : shown;
}

/** One pass over what has a meaning of its own; the marks of bold and the like stay in the text. */
function readRichMarkdown(markdown: string): ShownText {
  const buttons: string[] = [];
  let fault: string | undefined;
  const marks =
    /(?<code>```[^]*?```|`[^`\n]+`)|\\(?<sign>[!-/:-@[-`{-~])|<tg-button\b(?<of>[^>]*)>(?<label>[^]*?)<\/tg-button>|<\/?[a-z][^>]*>|\$(?<formula>[^$\n]+)\$|\|\|(?<hidden>[^|\n]+)\|\||==(?<marked>[^=\n]+)==|(?<media>!\[[^\]]*\]\([^)]*\))|(?<=\S)\n(?=[^\s\-*+>#|\d])/gi;
  const text = markdown.replace(marks, (found: string, ...more) => {
    const { code, sign, of, label, formula, hidden, marked, media } = more.at(-1) as Record<string, string | undefined>;
    if (media !== undefined) fault = noMedia;
    if (of !== undefined) buttons.push(/data="([^"]*)"/.exec(of)?.[1] ?? '');
    if (found === '\n') return ' ';
    return code ?? sign ?? label ?? formula?.replace(/\s/g, '') ?? (hidden && '▒'.repeat(hidden.length)) ?? marked ?? '';
  });
  return fault === undefined ? { text, buttons } : { fault };
}

/**
 * Blocks hold texts as they are: no sign in one has a meaning. A line break is one, since quotations of several lines have a single
 * text. That nothing may be empty is a guess.
 */
function readBlocks(blocks: readonly Block[]): ShownText {
  const buttons: string[] = [];
  let count = 0;
  let fault: string | undefined;

  const inline = (text: RichText, depth: number): string => {
    if (depth > maxNested) fault = 'RICH_MESSAGE_TOO_DEEP';
    if (text === '' || (Array.isArray(text) && text.length === 0)) fault = empty;
    if (typeof text === 'string') return text;
    if (Array.isArray(text)) return text.map((piece) => inline(piece, depth)).join('');
    if (text.type === 'button' && 'callback_data' in text.button) buttons.push(text.button.callback_data);
    if (text.type === 'url' && !/^(https?|tg|mailto|tel):\S+$/.test(text.url)) fault = 'URL_INVALID'; // remembered
    return 'text' in text ? inline(text.text, depth + 1) : '';
  };
  const lines = (of: readonly Block[], depth: number): string[] => {
    if (of.length === 0) fault = empty;
    return of.flatMap((block): string[] => {
      count += 1;
      switch (block.type) {
        case 'paragraph':
        case 'heading':
        case 'pre':
          return inline(block.text, depth).split('\n');
        case 'divider':
          return ['———'];
        case 'blockquote':
          return lines(block.blocks, depth + 1).map((line) => `▎${line}`);
        case 'list':
          return block.items.flatMap(({ blocks: content, value, has_checkbox: box, is_checked: done }) => {
            count += 1;
            const label = box ? (done ? '☑' : '☐') : value === undefined ? '•' : `${value}.`;
            return lines(content, depth + 1).map((line, index) => (index === 0 ? `${label} ${line}` : `  ${line}`));
          });
        case 'table':
          count += block.cells.length;
          if (block.cells.some((row) => row.length > maxColumns)) fault = 'RICH_MESSAGE_TABLE_TOO_WIDE';
          return block.cells.map((row) => row.map(({ text }) => (text === undefined ? '' : inline(text, depth))).join(' │ '));
        case 'photo':
          fault = noMedia;
          return [];
        default:
          throw new Error(`the stand-in knows no block ${block.type}`);
      }
    });
  };

  const text = lines(blocks, 1).join('\n');
  if (count > maxBlocks) fault = 'RICH_MESSAGE_TOO_MANY_BLOCKS';
  return fault === undefined ? { text, buttons } : { fault };
}

const refused = (reason: string) => ({ fault: `can't parse entities: ${reason}` });

/** Refuses a mark that has no end, and a sign that needs a backslash and has none. */
export function readMarkdownV2(markdown: string): ShownText {
  const tokens = /\\[\s\S]|```(?:\\[\s\S]|[^\\])*?```|`(?:\\[\s\S]|[^`\\])*`|\]\((?:\\.|[^)\\])*\)|\|\||__|[\s\S]/g;
  const open: string[] = [];
  let text = '';
  for (const { 0: token, index } of markdown.matchAll(tokens)) {
    if (['*', '_', '__', '~', '||', '['].includes(token)) {
      if (open.at(-1) === token && token !== '[') open.pop();
      else if (open.includes(token)) return refused(`Can't find end of the entity that begins with "${open.at(-1)}"`);
      else open.push(token);
    } else if (token.startsWith('](') && open.at(-1) === '[') open.pop();
    else if (token === '>' && (index === 0 || markdown[index - 1] === '\n')) text += '▎';
    else if (/^`[^]*`$/.test(token)) {
      if (open.length > 0) return refused('code can be no part of another entity');
      text += token.replace(/^```\w*\n?|\n?```$|^`|`$/g, '').replace(/\\([^])/g, '$1');
    } else if (/^[\]()~`>#+\-=|{}.!]/.test(token)) {
      return refused(`Character '${token[0]}' is reserved and must be escaped with the preceding '\\'`);
    } else text += token.length === 2 ? token.slice(1) : token;
  }
  if (open.length > 0) return refused(`Can't find end of the entity that begins with "${open.at(-1)}"`);
  return readPlain(text);
}

export const readPlain = (text: string): ShownText =>
  text.trim() === '' ? { fault: 'message text is empty' } : text.length > 4096 ? { fault: 'message is too long' } : { text };
