/**
 * In one line, without what would make a reader see another order of characters, lines that are none, or accents that are piled up over
 * the lines beside it.
 */
export const inOneLine = (text: string): string =>
  text
    .replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{DI}\s\u2800]+/gu, ' ')
    .replace(/(\p{M}{3})\p{M}+/gu, '$1')
    .trim();

/** Names in quotes stay as they are. */
export const capitalize = (text: string): string => text.replace(/^\p{Ll}/u, (first) => first.toUpperCase());

/** Some texts of brokers and of ours end with one already, in whatever language. */
export const withFullStop = (text: string): string => (/[\p{STerm}\u2026]$/u.test(text) ? text : `${text}.`);

/** What became of several orders, with one full stop at the end: some of these texts have their own. */
export const inOneSentence = (texts: readonly (string | undefined)[]): string =>
  withFullStop(texts.map((text = '') => text.replace(/(?<!\.)\.$/, '')).join('; '));

/** All that looks like a quotation mark in two strokes. */
const doubleQuotes = /["\u02ba\u02dd\u02ee\u02f6\u05f4\u201c-\u201f\u2033\u2036\u275d\u275e\u3003\u301d-\u301f\uff02]/g;
/** Marks of one stroke side by side look like one of two. */
const pairedStrokes = /['`\u00b4\u02b9\u02bb-\u02bd\u02ca\u02cb\u2018-\u201b\u2032\u2035\u275b\u275c\uff07]{2,}/g;

/** Text of an agent or a broker, which cannot end its own quotation. Whatever isn't the owner's own word is quoted by this. */
export const quoted = (text: string): string => `“${inOneLine(text).replace(doubleQuotes, "''").replace(pairedStrokes, "'")}”`;
