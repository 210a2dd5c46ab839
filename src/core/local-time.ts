/** A moment as the owner's clock shows it, with its distance from UTC: `2026-04-30T14:00:00+02:00`. */
export function localTime(ms: number): string {
  const minutes = -new Date(ms).getTimezoneOffset();
  const distance = new Date(Math.abs(minutes) * 60_000).toISOString().slice(11, 16);
  return `${new Date(ms + minutes * 60_000).toISOString().slice(0, 19)}${minutes < 0 ? '-' : '+'}${distance}`;
}

/** The same in words for the owner: "30 April 2026 at 14:00". */
export const longTime = (ms: number): string => new Date(ms).toLocaleString('en-GB', { dateStyle: 'long', timeStyle: 'short' });
