import type { Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { IBroker, OpenOrder, Position } from '@corvask/uta-protocol/broker.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { getOperationSymbol, type Operation } from '@corvask/uta-protocol/ledger.ts';
import { numberLimit, type LimitSetting } from '@corvask/uta-protocol/limits.ts';
import { readingOf, readingWith, valueOf, type Reading } from '@corvask/uta-protocol/reading.ts';
import {
  contractOf,
  currenciesIn,
  instrumentsToPrice,
  type AccountReadings,
  type BrokerOrder,
} from '@corvask/uta-protocol/account-readings.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import { wireOrderOf } from '@corvask/uta-protocol/wire-order.ts';
import { relevanceTo } from '@corvask/uta-protocol/worst-course.ts';
import { readDollarRates, type RateSource } from '../currency-worth.ts';
import { jsonFormOf, projectOperation } from '../git/commit-record.ts';
import { FreshOrders } from './fresh-orders.ts';

export interface GuardContext {
  operation: Operation;
  /** Asked only for what a rule needs: each question may hold up or stop the way out of a position. */
  broker: Pick<IBroker, 'getPositions' | 'getAccount' | 'getOrder' | 'getQuote' | 'getOpenOrders'> & Partial<Pick<IBroker, 'brokerEngine'>>;
  /** For what is traded in another currency than the account's. Without it, all count alike. */
  fx?: RateSource | undefined;
  /** The order that has to fill before this one does anything: the ledger knows it where the broker doesn't tell. */
  pendingEntryOrderId?: ((orderId: string) => string | undefined) | undefined;
  /** An agent sends it without asking the owner. */
  unasked?: boolean | undefined;
}

export interface LimitGuardOptions {
  clock: Pick<Clock, 'now' | 'elapsed'>;
  /** How long ago the ledger has an order for a symbol, if that was within so many milliseconds. */
  msSinceOrder: (symbol: string, withinMs: number) => number | undefined;
}

/** Carries out the account's limits as the owner reads them beside his orders. It sees every operation of a push before the broker does. */
export class LimitGuard {
  readonly #limits: readonly LimitSetting[];
  readonly #options: LimitGuardOptions;
  /** For each symbol, when the pause after an order last let one pass, whatever became of it. The ledger knows of those from before its time. */
  readonly #lastAllowedAt = new Map<string, number>();
  readonly #freshOrders: FreshOrders;

  constructor(limits: readonly LimitSetting[], options: LimitGuardOptions) {
    this.#limits = limits;
    this.#options = options;
    this.#freshOrders = new FreshOrders(options.clock);
  }

  /**
   * Sends an operation, unless one of the limits objects: then the answer says why. Reads of the account only what the limits still need. What
   * can't be read by then doesn't count as allowed.
   */
  async send(context: GuardContext, dispatch: () => Promise<unknown>): Promise<unknown> {
    const operation = jsonFormOf(projectOperation(context.operation)) as JsonForm<Operation>;
    const { refusal, readings } = await this.#check(context, operation);
    if (refusal !== undefined) return { success: false, error: refusal };
    const answer = await dispatch();
    if (isRecord(answer)) this.#freshOrders.note(operation, answer, readings);
    return answer;
  }

  async #check(context: GuardContext, operation: JsonForm<Operation>): Promise<{ refusal?: string; readings: AccountReadings }> {
    const { clock } = this.#options;
    const symbol = getOperationSymbol(operation);
    let readings: AccountReadings = {
      positions: { state: 'coming' },
      openOrders: { state: 'coming' },
      namedOrders: { state: 'coming' },
      accountInfo: { state: 'coming' },
      rates: { state: 'coming' },
      quotes: [],
      quantitySteps: [],
      limits: [],
      cooldownSecondsBySymbol: this.cooldownSecondsBySymbol([symbol]),
      unasked: context.unasked ?? false,
      isPaper: context.broker.brokerEngine === 'mock',
      now: clock.now(),
    };
    let counted = readings;
    const steps = [readPositionsAndOrders, readAccountInfo, readQuotes];
    for (const limit of this.#limits) {
      for (;;) {
        const { verdict } = weigh([operation], { ...counted, limits: [limit] }).operations[0]!;
        if (verdict.says === 'yes') break;
        const read = verdict.says === 'unknown' ? steps.shift() : undefined;
        if (read === undefined && verdict.says === 'unknown' && verdict.isWayOut) break;
        if (read === undefined) return { refusal: `[guard:${limit.type}] ${verdict.reason}`, readings: counted };
        readings = { ...readings, ...(await read(context, operation, readings)) };
        counted = this.#freshOrders.countedIn(readings, contractOf(operation, readings)?.symbol);
      }
      if (limit.type === 'cooldown' && operation.action === 'placeOrder') this.#lastAllowedAt.set(symbol, clock.elapsed());
    }
    return { readings: counted };
  }

  /** Which of these symbols rest after an order, and how many seconds more. */
  cooldownSecondsBySymbol(symbols: readonly string[]): [symbol: string, seconds: number][] {
    const { clock, msSinceOrder } = this.#options;
    const pause = Math.max(
      0,
      ...this.#limits.map(({ type, options }) => (type === 'cooldown' ? numberLimit(type, options).toNumber() : 0)),
    );
    return symbols.flatMap((symbol) => {
      const lastAllowedAt = this.#lastAllowedAt.get(symbol);
      const since = lastAllowedAt === undefined ? msSinceOrder(symbol, pause) : clock.elapsed() - lastAllowedAt;
      const seconds = since === undefined ? 0 : Math.ceil((pause - since) / 1000);
      return seconds > 0 ? [[symbol, seconds] as [string, number]] : [];
    });
  }
}

/** Gives some of what the limits need to know of the account. `readings` are those from before. */
type ReadAccountPart = (
  context: GuardContext,
  operation: JsonForm<Operation>,
  readings: AccountReadings,
) => Promise<Partial<AccountReadings>>;

/** Only those in what the operation trades, and in the coin that pays for it. */
const readPositionsAndOrders: ReadAccountPart = async ({ broker, operation, pendingEntryOrderId }) => {
  const named: Reading<OpenOrder[]> =
    'orderId' in operation ? await readingOf(broker.getOrder(operation.orderId).then((order) => (order ? [order] : []))) : readingWith([]);
  const contract = 'contract' in operation ? operation.contract : valueOf(named)?.[0]?.contract;
  const isRelevant = relevanceTo(contract ? [contract] : []);
  /** Also other coins, which may be sold for this one. */
  const mayMatter = (one: Position) => isRelevant(one) || (contract?.secType === 'CRYPTO' && one.contract.secType === 'CRYPTO');
  /** A coin may also wait in its perpetual, or to be paid for another one. Who lists no more than one market tells at least of that. */
  const readOpenOrders = async () => (await broker.getOpenOrders?.()) ?? (await broker.getOpenOrders?.(contract)) ?? [];
  const [positions, open] = await Promise.all([
    readingOf(broker.getPositions().then((held) => held.filter(mayMatter).map((one) => jsonFormOf(one)))),
    readingOf(readOpenOrders()),
  ]);
  const openIds = valueOf(open) && new Set(valueOf(open)?.map(({ orderId }) => orderId));
  /** An order as the limits read it, with the entry that it waits for. The ledger may not have heard yet that this one has ended. */
  const toBrokerOrder = (order: OpenOrder): BrokerOrder => {
    const entryId = pendingEntryOrderId?.(order.orderId);
    const isAttached = entryId !== undefined && openIds?.has(entryId) !== false;
    return jsonFormOf({ ...order, order: wireOrderOf(order.order), ...(isAttached && { attachedTo: entryId }) }) as BrokerOrder;
  };
  const brokerOrdersIn = (reading: Reading<OpenOrder[]>): Reading<BrokerOrder[]> =>
    reading.state === 'there' ? readingWith(reading.value.map(toBrokerOrder)) : reading;
  const relevant = open.state === 'there' ? readingWith(open.value.filter(isRelevant)) : open;
  return { namedOrders: brokerOrdersIn(named), positions, openOrders: brokerOrdersIn(relevant) };
};

const readAccountInfo: ReadAccountPart = async ({ broker, fx }, operation, readings) => {
  const accountInfo = await readingOf(broker.getAccount());
  const currencies = currenciesIn([operation], { ...readings, accountInfo });
  return { accountInfo, rates: await readingOf(readDollarRates(currencies, fx)) };
};

const readQuotes: ReadAccountPart = async (context, operation, readings) => {
  const { broker } = context;
  const quotes = instrumentsToPrice([operation], readings).map(async (contract) => {
    const quote = await readingOf(broker.getQuote(contract).then((answer) => jsonFormOf(answer)));
    return [contract.nerithId ?? '', quote] as [string, typeof quote];
  });
  return { quotes: await Promise.all(quotes) };
};
