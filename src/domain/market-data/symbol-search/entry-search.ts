import { PatternTooSlowError, withPatternLimit } from '@corvask/base/pattern-limit.ts';

/**
 * The first entries with a text that matches a pattern, whatever the case. What is no pattern, or one that would take too
 * long, is looked for as a plain text.
 */
export function searchEntries<T>(entries: Iterable<T>, textsOf: (entry: T) => readonly string[], pattern: string, limit = 20): T[] {
  const find = (matches: (text: string) => boolean) => {
    const found: T[] = [];
    for (const entry of entries) {
      if (found.length >= limit) break;
      if (textsOf(entry).some(matches)) found.push(entry);
    }
    return found;
  };
  try {
    const expression = new RegExp(pattern, 'i');
    return withPatternLimit(() => find((text) => expression.test(text)));
  } catch (error) {
    if (!(error instanceof SyntaxError || error instanceof PatternTooSlowError)) throw error;
    const plain = pattern.toLowerCase();
    return find((text) => text.toLowerCase().includes(plain));
  }
}
