/** A number of a query, without what follows its point; `fallback` for one that is missing or makes no sense. */
export function positiveInteger(value: string | undefined, fallback: number): number {
  const number = Number(value);
  return Number.isFinite(number) && number >= 1 ? Math.trunc(number) : fallback;
}
