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

/** Text of an agent or a broker, which cannot end its own quotation. */
export const quoted = (text: string): string => `“${inOneLine(text).replace(/["\u201c-\u201f]/g, "'")}”`;
