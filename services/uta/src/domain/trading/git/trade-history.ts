import type { TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import { holdingKey } from '@corvask/uta-protocol/holding.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import { FillReader, type Fill } from './fills.ts';
import { insertByTime, newestFirst, toHistoryContract } from './history-rows.ts';
import { multiplierToDecimal } from '../position.ts';

/** What an account holds from the beginning is booked with its first reading, coin by coin. */
const firstReadingMs = 60_000;

/** Every fill that the commits tell of, once an order. Commits go in one after another, oldest first. */
export class TradeHistory {
  readonly #reader = new FillReader();
  readonly #rows: TradeHistoryEntry[] = [];
  /** The rows of differences between what the broker holds and what the ledger tells, by their place in the ledger. */
  readonly #differences = new Map<number, { row: TradeHistoryEntry; fill: Fill }>();
  #since: number | undefined;

  /** Newest first. `unpriced` are trades whose price no commit tells. */
  rows(limit?: number, before?: string, unpriced: readonly TradeHistoryEntry[] = []): TradeHistoryEntry[] {
    const rows = unpriced.length === 0 ? this.#rows : withoutTrades(this.#rows, unpriced);
    for (const trade of unpriced) insertByTime(rows, trade);
    return newestFirst(rows, limit, before);
  }

  /** How many were made after that time. */
  countSince(time: string): number {
    return this.#rows.filter(({ timestamp, isFirstReading }) => timestamp > time && isFirstReading !== true).length;
  }

  addCommit(commit: GitCommit<WireOrder>): void {
    const time = Date.parse(commit.timestamp);
    this.#since ??= time;
    const isFirst = time - this.#since < firstReadingMs;
    for (const fill of this.#reader.read(commit)) {
      const { bookedBefore = [], source, fillSequence } = fill;
      for (const difference of bookedBefore) this.#explainDifference(difference);
      const row = {
        ...tradeRow({ ...fill, quantity: Decimal.sum(fill.quantity, ...bookedBefore.map(({ quantity }) => quantity)) }),
        ...(isFirst && source === 'reconcile' && { isFirstReading: true as const }),
      };
      insertByTime(this.#rows, row);
      if (source === 'reconcile') this.#differences.set(fillSequence, { row, fill });
    }
  }

  /** An order has turned out to be the cause of a difference, or of a part of it. */
  #explainDifference({ fillSequence, quantity }: Pick<Fill, 'fillSequence' | 'quantity'>): void {
    const difference = this.#differences.get(fillSequence);
    if (difference === undefined) return;
    const { row, fill } = difference;
    const rest = { ...fill, quantity: fill.quantity.sub(quantity) };
    const restRow = { ...row, ...tradeRow(rest) };
    this.#rows.splice(this.#rows.lastIndexOf(row), 1, ...(rest.quantity.gt(0) ? [restRow] : []));
    this.#differences.set(fillSequence, { row: restRow, fill: rest });
  }
}

const holdingAndSide = ({ contract, side }: TradeHistoryEntry): string => `${side} ${holdingKey(contract)}`;

/** Coins of a trade without a price are booked as a difference after a while: the next one of their holding is told without them. */
function withoutTrades(rows: readonly TradeHistoryEntry[], trades: readonly TradeHistoryEntry[]): TradeHistoryEntry[] {
  const tradesByHolding = Map.groupBy(trades, holdingAndSide);
  return rows.flatMap((row) => {
    const key = row.source === 'reconcile' ? holdingAndSide(row) : '';
    const { booked = [], later = [] } = Object.groupBy(tradesByHolding.get(key) ?? [], (trade) =>
      trade.timestamp < row.timestamp ? 'booked' : 'later',
    );
    if (booked.length === 0) return [row];
    tradesByHolding.set(key, later);
    const rest = new Decimal(row.quantity ?? 0).sub(Decimal.sum(...booked.map(({ quantity = 0 }) => quantity)));
    return rest.gt(0) ? [{ ...row, quantity: rest.toFixed(), value: rest.times(row.price ?? 0).toFixed() }] : [];
  });
}

function tradeRow({ commit, orderId, contract, nerithId, side, quantity, price, result, source }: Fill): TradeHistoryEntry {
  return {
    timestamp: commit.timestamp,
    ...(orderId !== undefined && { orderId }),
    contract: toHistoryContract(contract ?? { ...(nerithId && { nerithId }) }),
    side,
    quantity: quantity.toFixed(),
    price: result.filledPrice ?? price.toFixed(),
    value: quantity.times(price).times(multiplierToDecimal(contract?.multiplier)).toFixed(),
    source,
    commitHash: commit.hash,
  };
}
