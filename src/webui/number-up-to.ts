/** A whole number from a request, from 1 up to `max`; `missing` for anything else. */
export function numberUpTo(max: number, value: string | undefined, missing: number): number {
  const number = Math.trunc(Number(value));
  return number > 0 ? Math.min(number, max) : missing;
}
