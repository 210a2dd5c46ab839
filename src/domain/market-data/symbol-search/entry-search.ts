import { TooCostlyError } from '#src/core/foreign-work.ts';
import { searchTexts } from '#src/core/text-search.ts';

/** The owner types the pattern and waits for the entries. */
const LIMIT_MS = 1000;

/**
 * The first entries with a text that matches a pattern, whatever the case. What is no pattern, or one that would take too
 * long, is looked for as a plain text.
 */
export async function searchEntries<T>(
  entries: readonly T[],
  textsOf: (entry: T) => readonly string[],
  pattern: string,
  limit = 20,
): Promise<T[]> {
  const texts = entries.map((entry) => textsOf(entry).join('\n'));
  try {
    const found = await searchTexts({ pattern, byLine: true, texts, limit }, LIMIT_MS);
    return found.flatMap(({ place }) => entries[place] ?? []);
  } catch (error) {
    if (!(error instanceof SyntaxError || error instanceof TooCostlyError)) throw error;
    const plain = pattern.toLowerCase();
    return entries.filter((_, place) => texts[place]?.toLowerCase().includes(plain)).slice(0, limit);
  }
}
