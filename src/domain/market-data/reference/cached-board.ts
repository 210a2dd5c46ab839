import type { Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { ReferenceBoard } from './reference-board.ts';

/** A board with gaps is kept for a shorter time, so that they don't last for hours. With more requests, some providers would refuse. */
const partialTtlMs = 30 * 60_000;

const isPartial = ({ errors, rows }: ReferenceBoard): boolean =>
  errors !== undefined ||
  (Array.isArray(rows) && rows.some((row) => isRecord(row) && Object.values(row).some((cell) => isRecord(cell) && 'error' in cell)));

/**
 * Keeps a board for a while. Callers that come while it is fetched share that fetch; when it fails, they get the last
 * good board as a stale one, and the next caller tries again.
 */
export function cachedBoard(
  ttlMs: number,
  fetchBoard: () => Promise<ReferenceBoard>,
  clock: Pick<Clock, 'now'>,
): () => Promise<ReferenceBoard> {
  let cached: { board: ReferenceBoard; storedAt: number } | undefined;
  let running: Promise<ReferenceBoard> | undefined;

  const withCacheTime = ({ board, storedAt }: NonNullable<typeof cached>, more: { stale?: true } = {}): ReferenceBoard => ({
    ...board,
    meta: { ...board.meta, cachedAt: new Date(storedAt).toISOString(), ...more },
  });

  async function refresh(): Promise<ReferenceBoard> {
    try {
      const board = await fetchBoard();
      cached = { board, storedAt: clock.now() };
      return board;
    } catch (error) {
      if (cached === undefined) throw error;
      return withCacheTime(cached, { stale: true });
    } finally {
      running = undefined;
    }
  }

  return async () => {
    const age = cached === undefined ? Infinity : clock.now() - cached.storedAt;
    if (cached !== undefined && age >= 0 && age < (isPartial(cached.board) ? Math.min(ttlMs, partialTtlMs) : ttlMs))
      return withCacheTime(cached);
    running ??= refresh();
    return running;
  };
}
