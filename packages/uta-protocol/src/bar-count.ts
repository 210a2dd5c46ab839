import type { HistoricalBar } from './broker.ts';

/** How many bars a request is for: without a start and a limit a hundred. */
export const barCountOf = ({ start, limit }: { start: Date | undefined; limit: number | undefined }): number =>
  limit ?? (start === undefined ? 100 : Infinity);

/** So many of the newest, by their time. */
export const newestBars = (bars: Iterable<HistoricalBar>, count: number): HistoricalBar[] =>
  [...bars].toSorted((a, b) => a.timestamp.getTime() - b.timestamp.getTime()).slice(-count);
