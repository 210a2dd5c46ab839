// Markdown as agents write it, read the same way for every form in which Telegram takes it. Only the marks below mean something:
// whatever else Telegram would obey, such as HTML, formulas and hidden text, stays words. Any agent can write a text that is made to
// be slow to read, so each is passed over a few times at most.

/** A piece of a line, in the shape in which Telegram takes rich text. */
export type Inline =
  | string
  | { type: 'bold' | 'italic' | 'strikethrough'; text: Inline[] }
  | { type: 'code'; text: string }
  | { type: 'url'; text: Inline[]; url: string };

export const plainOf = (text: readonly Inline[]): string =>
  text.map((piece) => (typeof piece === 'string' ? piece : typeof piece.text === 'string' ? piece.text : plainOf(piece.text))).join('');

const styles = [
  ['***', (text: Inline[]): Inline => ({ type: 'bold', text: [{ type: 'italic', text }] })],
  ['**', (text: Inline[]): Inline => ({ type: 'bold', text })],
  ['__', (text: Inline[]): Inline => ({ type: 'bold', text })],
  ['~~', (text: Inline[]): Inline => ({ type: 'strikethrough', text })],
  ['*', (text: Inline[]): Inline => ({ type: 'italic', text })],
  ['_', (text: Inline[]): Inline => ({ type: 'italic', text })],
] as const;

const codeMarks = ['```', '``', '`'];

const maxDepth = 3;
/** Telegram refuses a text with a link to nowhere. */
const webAddress = /^(https?:\/\/|mailto:)[^\s<>]+$/i;
const bareAddress = /https?:\/\/[^\s<>()[\]*`]*[^\s<>()[\]*`.,;:!?'"]/y;
const bracketedAddress = /<((?:https?:\/\/|mailto:)[^\s<>]+)>/y;
const escaped = /\\([!-/:-@[-`{-~])/y;

export function readInline(text: string, depth = 0): Inline[] {
  if (depth === maxDepth) return [text];
  const next = closingMarkFinder(text);
  const pieces: Inline[] = [];
  let words = '';
  let at = 0;
  const addPiece = (piece: Inline, end: number) => {
    if (words !== '') pieces.push(words);
    words = '';
    pieces.push(piece);
    at = end;
  };
  const matched = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at;
    return pattern.exec(text);
  };
  scan: while (at < text.length) {
    for (const [mark, styled] of styles) {
      const start = at + mark.length;
      if (!text.startsWith(mark, at) || !canOpen(text, at, start) || (mark.length === 1 && text[start] === mark)) continue;
      const end = next(mark, start);
      if (end <= start) continue;
      addPiece(styled(readInline(text.slice(start, end), depth + 1)), end + mark.length);
      continue scan;
    }
    const sign = text[at] ?? '';
    const ticks = codeMarks.find((mark) => text.startsWith(mark, at));
    const codeEnd = ticks === undefined ? -1 : next(ticks, at + ticks.length);
    const code = ticks === undefined || codeEnd === -1 ? '' : text.slice(at + ticks.length, codeEnd).trim();
    if (ticks !== undefined && code !== '') {
      addPiece({ type: 'code', text: code }, codeEnd + ticks.length);
      continue;
    }
    const label = text.startsWith('![', at) ? at + 2 : at + 1; // a picture is a link too: strangers' servers must not decide what arrives
    const labelEnd = text[label - 1] === '[' ? next(']', label) : -1;
    const end = labelEnd !== -1 && text[labelEnd + 1] === '(' ? next(')', labelEnd + 2) : -1;
    if (end !== -1) {
      const [url = ''] = text.slice(labelEnd + 2, end).split(' ', 1); // a title may follow
      const shown = readInline(text.slice(label, labelEnd).trim() || url, depth + 1);
      if (webAddress.test(url)) addPiece({ type: 'url', text: shown, url }, end + 1);
      else {
        words += `${plainOf(shown)} (${url})`;
        at = end + 1;
      }
      continue;
    }
    const [address] = (sign === 'h' && !isWord(text[at - 1]) && matched(bareAddress)) || [];
    if (address !== undefined) {
      addPiece({ type: 'url', text: [address], url: address }, at + address.length);
      continue;
    }
    const [bracketed, inner] = (sign === '<' && matched(bracketedAddress)) || [];
    if (bracketed !== undefined && inner !== undefined) {
      addPiece({ type: 'url', text: [inner], url: inner }, at + bracketed.length);
      continue;
    }
    const [taken, meant] = (sign === '\\' && matched(escaped)) || [sign, sign];
    words += meant;
    at += taken.length;
  }
  return words === '' ? pieces : [...pieces, words];
}

const isWord = (sign = ''): boolean => /\w/.test(sign) && sign !== '_';
const isBlank = (sign = ' '): boolean => /\s/.test(sign);

/** A mark within a word or before a blank is a sign like any other: "snake_case", "5 * 3", "2*3*4". */
const canOpen = (text: string, at: number, end: number): boolean => !isWord(text[at - 1]) && !isBlank(text[end]);

/**
 * Gives the way to find the next mark of a kind that can close, -1 for none. It is to be asked from the front to the back, and
 * looks at no place twice. A single star or underscore is one without a partner beside it.
 */
function closingMarkFinder(text: string): (mark: string, from: number) => number {
  const positions = new Map<string, number>();
  return (mark, from) => {
    const known = positions.get(mark);
    if (known !== undefined && (known === -1 || known >= from)) return known;
    let place = text.indexOf(mark, from);
    while (place !== -1 && /[*_~]/.test(mark)) {
      const isSingle = mark.length === 1;
      const [before, after] = [text[place - 1], text[place + mark.length]];
      if (isSingle && after === mark) place += 1;
      else if (!isBlank(before) && before !== '\\' && !(isSingle && isWord(after))) break;
      place = text.indexOf(mark, place + 1);
    }
    positions.set(mark, place);
    return place;
  };
}
