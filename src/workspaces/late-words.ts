/** What waits for so long may be out of date when it is read, such as an order to buy now. */
const LATE_MS = 10 * 60_000;

/** Somebody's words as an agent gets them: they say so when they were written a while before it reads them. */
export function datedWords(words: string, writtenAt: number, readAt: number): string {
  if (!(readAt - writtenAt > LATE_MS)) return words;
  const time = new Date(writtenAt).toLocaleString('en-GB', { dateStyle: 'full', timeStyle: 'short' });
  return `What you are told here was written on ${time}, and reaches you only now.\n\n${words}`;
}
