/** A whole number from a request, from 1 up to `max`; `missing` for anything else. */
export function wholeNumber(value: string | undefined, missing: number, max = Number.MAX_SAFE_INTEGER): number {
  const number = Math.trunc(Number(value));
  return number > 0 ? Math.min(number, max) : missing;
}
