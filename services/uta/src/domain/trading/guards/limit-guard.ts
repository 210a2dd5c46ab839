import type { Clock } from '@corvask/base/clock.ts';
import type { AccountReadings, TradeBack } from '@corvask/uta-protocol/account-readings.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { getOperationSymbol, type Operation } from '@corvask/uta-protocol/ledger.ts';
import { isCounterpart } from '@corvask/uta-protocol/limit-answer.ts';
import { numberLimit, type LimitSetting } from '@corvask/uta-protocol/limits.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import { jsonFormOf, projectOperation } from '../git/commit-record.ts';
import type { OperationReader } from '../operation-reader.ts';

export interface GuardContext {
  operation: Operation;
  /** Gives what a limit may need to know of the account, part by part: each question may hold up or stop the way out of a position. */
  readAnew: OperationReader['readAnew'];
  /** Others may have been allowed since such an order counts as filled. The cancellation of any other one passes all limits. */
  mayBuyCover: (orderId: string) => boolean;
  /** A paper account, which keeps no exits. */
  isPaper: boolean;
  /** An agent sends it without asking the owner. */
  unasked?: boolean | undefined;
  /** The others of its commit. */
  otherOperations?: readonly Operation[] | undefined;
  tradesBack?: readonly TradeBack[];
}

export interface TradingGuardOptions {
  clock: Pick<Clock, 'now' | 'elapsed'>;
  /** How long ago the ledger has an order for a symbol, if that was within so many milliseconds. */
  msSinceOrder: (symbol: string, withinMs: number) => number | undefined;
}

/** Carries out the account's limits as the owner reads them beside his orders. It sees every operation of a push before the broker does. */
export class TradingGuard {
  readonly #limits: readonly LimitSetting[];
  readonly #options: TradingGuardOptions;
  /**
   * For each symbol, which order the pause last let pass and when, whatever became of it. The ledger knows of those from before its time. None belongs to
   * it that only ended something, while the pause after another one went on, nor once a position was closed since.
   */
  readonly #lastAllowed = new Map<string, { operation: Operation; at: number; mayHaveCounterparts: boolean }>();

  constructor(limits: readonly LimitSetting[], options: TradingGuardOptions) {
    this.#limits = limits;
    this.#options = options;
  }

  /**
   * Sends an operation, unless one of the limits objects: then the answer says why. Reads of the account only what the limits still need. What
   * can't be read by then doesn't count as allowed.
   */
  async send(context: GuardContext, dispatch: () => Promise<unknown>): Promise<unknown> {
    const operation = jsonFormOf(projectOperation(context.operation)) as JsonForm<Operation>;
    const refusal = await this.#refusalOf(context, operation);
    return refusal === undefined ? dispatch() : { success: false, error: refusal };
  }

  async #refusalOf(context: GuardContext, operation: JsonForm<Operation>): Promise<string | undefined> {
    const { clock } = this.#options;
    const symbol = getOperationSymbol(operation);
    const last = this.#lastAllowed.get(symbol);
    const isPartOfLast =
      last?.mayHaveCounterparts === true &&
      context.otherOperations?.includes(last.operation) === true &&
      isCounterpart(operation, last.operation);
    const pauses = isPartOfLast ? [] : this.cooldownSecondsBySymbol([symbol]);
    let readings: AccountReadings = {
      positions: { state: 'coming' },
      openOrders: { state: 'coming' },
      namedOrders: { state: 'coming' },
      accountInfo: { state: 'coming' },
      rates: { state: 'coming' },
      quotes: [],
      quantitySteps: [],
      limits: [],
      cooldownSecondsBySymbol: pauses,
      unasked: context.unasked ?? false,
      tradesBack: context.tradesBack ?? [],
      isPaper: context.isPaper,
      now: clock.now(),
    };
    if (operation.action === 'cancelOrder' && !context.mayBuyCover(operation.orderId)) return undefined;
    const parts = context.readAnew(operation);
    for (const limit of this.#limits) {
      for (;;) {
        const { verdict } = weigh([operation], { ...readings, limits: [limit] }).operations[0]!;
        if (verdict.says === 'yes') break;
        const { value: part } = verdict.says === 'unknown' ? await parts.next() : {};
        if (part === undefined && verdict.says === 'unknown' && verdict.isWayOut) break;
        if (part === undefined) return `[guard:${limit.type}] ${verdict.reason}`;
        readings = { ...readings, ...part };
      }
      if (limit.type !== 'cooldown') continue;
      if (last && operation.action === 'closePosition') last.mayHaveCounterparts = false;
      if (operation.action === 'placeOrder' && !isPartOfLast)
        this.#lastAllowed.set(symbol, { operation: context.operation, at: clock.elapsed(), mayHaveCounterparts: pauses.length === 0 });
    }
    return undefined;
  }

  /** Which of these symbols rest after an order, and how many seconds more. */
  cooldownSecondsBySymbol(symbols: readonly string[]): [symbol: string, seconds: number][] {
    const { clock, msSinceOrder } = this.#options;
    const pause = Math.max(
      0,
      ...this.#limits.map(({ type, options }) => (type === 'cooldown' ? numberLimit(type, options).toNumber() : 0)),
    );
    return symbols.flatMap((symbol) => {
      const last = this.#lastAllowed.get(symbol);
      const since = last ? clock.elapsed() - last.at : msSinceOrder(symbol, pause);
      const seconds = since === undefined ? 0 : Math.ceil((pause - since) / 1000);
      return seconds > 0 ? [[symbol, seconds] as [string, number]] : [];
    });
  }
}
