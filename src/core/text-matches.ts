export interface TextSearch {
  /** A regular expression; the case of letters does not matter. */
  pattern: string;
  /** Whether it may begin and end at each line, as if the lines were texts of their own. */
  byLine?: boolean;
  texts: readonly string[];
  /** After so many texts with a match it stops. */
  limit: number;
}

export interface TextMatch {
  /** Which of the texts. */
  place: number;
  start: number;
  end: number;
}

/** The first match in each of the texts. Throws a `SyntaxError` for what is no pattern. */
export function findMatches({ pattern, byLine = false, texts, limit }: TextSearch): TextMatch[] {
  const expression = new RegExp(pattern, byLine ? 'im' : 'i');
  const found: TextMatch[] = [];
  for (const [place, text] of texts.entries()) {
    if (found.length >= limit) break;
    const match = expression.exec(text);
    if (match !== null) found.push({ place, start: match.index, end: match.index + match[0].length });
  }
  return found;
}
