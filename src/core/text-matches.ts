export interface TextSearch {
  /** A regular expression; the case of letters does not matter. */
  pattern: string;
  /** Whether it may begin and end at each line, as if the lines were texts of their own. */
  byLine?: boolean;
  texts: readonly string[];
  /** The search stops after so many texts with a match. */
  limit: number;
}

export interface TextMatch {
  /** The index of the text in `texts`. */
  place: number;
  start: number;
  end: number;
}

/** The first match in each of the texts. Throws a `SyntaxError` for what is no pattern. */
export function findMatches({ pattern, byLine = false, texts, limit }: TextSearch): TextMatch[] {
  const expression = new RegExp(pattern, byLine ? 'im' : 'i');
  const matches: TextMatch[] = [];
  for (const [place, text] of texts.entries()) {
    if (matches.length >= limit) break;
    const match = expression.exec(text);
    if (match !== null) matches.push({ place, start: match.index, end: match.index + match[0].length });
  }
  return matches;
}
