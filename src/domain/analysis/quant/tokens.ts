import { CalcError, type Position } from './calc-error.ts';

export type Punctuation = '+' | '-' | '*' | '/' | '=' | '(' | ')' | '[' | ']' | '{' | '}' | ',' | '.' | ':';
export type TokenType = 'num' | 'str' | 'name' | 'newline' | 'eof' | Punctuation;

export interface Token {
  type: TokenType;
  /** Of a string, what stands between its quotes. */
  value: string;
  pos: Position;
}

const piece =
  /(?<newline>\n)|(?<skipped>[ \t\r]+|#[^\n]*)|"(?<double>[^"\n]*)"|'(?<single>[^'\n]*)'|(?<num>\d[\d.]*|\.\d[\d.]*)|(?<name>[A-Za-z_]\w*)|[-+*/=()[\]{},.:]/y;

/** The words of a script. Blank lines and comments leave none; the last is always "eof". */
export function tokenize(source: string): Token[] {
  const tokens: Token[] = [];
  let line = 1;
  let lineStart = 0;
  let at = 0;
  while (at < source.length) {
    const pos = { line, col: at - lineStart + 1 };
    piece.lastIndex = at;
    const match = piece.exec(source);
    if (match === null) throw unreadable(source.slice(at, at + 2), pos);
    at = piece.lastIndex;
    const { newline, skipped, double, single, num, name } = match.groups ?? {};
    if (newline !== undefined) {
      if (tokens.length > 0 && tokens.at(-1)?.type !== 'newline') tokens.push({ type: 'newline', value: newline, pos });
      line += 1;
      lineStart = at;
    } else if (num !== undefined) {
      if (num.split('.').length > 2) throw new CalcError('syntax', `Invalid number "${num}"`, pos);
      tokens.push({ type: 'num', value: num, pos });
    } else if (name !== undefined) {
      tokens.push({ type: 'name', value: name, pos });
    } else if ((double ?? single) !== undefined) {
      tokens.push({ type: 'str', value: double ?? single ?? '', pos });
    } else if (skipped === undefined) {
      tokens.push({ type: match[0] as Punctuation, value: match[0], pos });
    }
  }
  if (tokens.at(-1)?.type === 'newline') tokens.pop();
  return [...tokens, { type: 'eof', value: '', pos: { line, col: at - lineStart + 1 } }];
}

function unreadable(text: string, pos: Position): CalcError {
  if (/^["']/.test(text)) return new CalcError('syntax', 'Unterminated string', pos);
  return new CalcError('syntax', `Unexpected character "${String.fromCodePoint(text.codePointAt(0) ?? 0)}"`, pos);
}

/** A token as messages name it. Without a value, its kind. */
export function describeToken(type: TokenType, value?: string): string {
  if (type === 'eof') return 'end of input';
  if (type === 'newline') return 'a new line';
  if (type === 'name') return value ? `"${value}"` : 'a name';
  if (type === 'num' || type === 'str') return value === undefined ? type : `"${value}"`;
  return `"${type}"`;
}
