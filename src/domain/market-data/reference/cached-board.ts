import type { Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { ReferenceBoard } from './reference-board.ts';

/** What was missing for a moment must not be missing for hours. Much more often, some providers would refuse. */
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
  let kept: { board: ReferenceBoard; storedAt: number } | undefined;
  let running: Promise<ReferenceBoard> | undefined;

  const copy = ({ board, storedAt }: NonNullable<typeof kept>, more: { stale?: true } = {}): ReferenceBoard => ({
    ...board,
    meta: { ...board.meta, cachedAt: new Date(storedAt).toISOString(), ...more },
  });

  async function refresh(): Promise<ReferenceBoard> {
    try {
      const board = await fetchBoard();
      kept = { board, storedAt: clock.now() };
      return board;
    } catch (error) {
      if (kept === undefined) throw error;
      return copy(kept, { stale: true });
    } finally {
      running = undefined;
    }
  }

  return async () => {
    const age = kept === undefined ? Infinity : clock.now() - kept.storedAt;
    if (kept !== undefined && age >= 0 && age < (isPartial(kept.board) ? Math.min(ttlMs, partialTtlMs) : ttlMs)) return copy(kept);
    running ??= refresh();
    return running;
  };
}
