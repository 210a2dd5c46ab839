/** Such as a name or a number. What is longer, as in languages without blanks, is cut somewhere. */
const longestWord = 30;

/**
 * Cuts a text to at most `max` UTF-16 units, the last of them "…", and between words: half of a price reads like another one. Never leaves half a
 * character.
 */
export function truncate(text: string, max: number): string {
  if (text.length <= max) return text;
  const end = Math.max(0, max - 1);
  const begun = /\S/.test(text.charAt(end)) ? /(?:\s\S*|[\d.,]+)$/.exec(text.slice(Math.max(0, end - longestWord), end))?.[0] : '';
  return `${text.slice(0, end - (begun?.length ?? 0)).replace(/[\uD800-\uDBFF]$/, '')}…`;
}
