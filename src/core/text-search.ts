// Searches by patterns that agents and pages send. Some of them would take years on a few letters.
import { turn } from '@corvask/base/turns.ts';
import { foreignWork, TooCostlyError } from './foreign-work.ts';
import { findMatches, type TextMatch, type TextSearch } from './text-matches.ts';

/** So many characters are searched, or sent to a thread, at a time. */
const PORTION_CHARS = 1 << 18;
const LIMIT_MS = 3000;
/** A few words, or a choice of them, cost hardly more than reading the text. */
const cheapPattern = /^[\p{L}\p{N} _,;:'"&%@/|-]{0,40}$/u;

/** The first match in each text, up to `limit` of them. Throws a `SyntaxError` for what is no pattern, and a `TooCostlyError`. */
export async function searchTexts({ texts, limit, ...how }: TextSearch, limitMs = LIMIT_MS): Promise<TextMatch[]> {
  const allMatches: TextMatch[] = [];
  const deadline = performance.now() + limitMs;
  for (let begin = 0, end = 0; begin < texts.length && allMatches.length < limit; begin = end) {
    for (let chars = 0; end < texts.length && chars < PORTION_CHARS; end += 1) chars += texts[end]?.length ?? 0;
    const portion = { ...how, texts: texts.slice(begin, end), limit: limit - allMatches.length };
    await turn();
    const matches = cheapPattern.test(how.pattern) ? findMatches(portion) : await searchInWorker(portion, deadline - performance.now());
    for (const match of matches) allMatches.push({ place: match.place + begin, start: match.start, end: match.end });
  }
  return allMatches;
}

async function searchInWorker(search: TextSearch, limitMs: number): Promise<TextMatch[]> {
  try {
    return await foreignWork('findMatches', search, { limitMs: Math.max(limitMs, 1) });
  } catch (cause) {
    // Nested repeats can be too much for the stack as well.
    if (!(cause instanceof TooCostlyError || cause instanceof RangeError)) throw cause;
    throw new TooCostlyError('The pattern takes too long to search for. Use a simpler one, without repeats inside repeats.', { cause });
  }
}
