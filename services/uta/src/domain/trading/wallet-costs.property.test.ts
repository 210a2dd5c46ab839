// Random days of one coin, beside a bookkeeper who sees each trade and each transfer as it happens.
import type { Contract } from '@corvask/ibkr/contract.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OpenOrder, Position } from '@corvask/uta-protocol/broker.ts';
import type { GitExportState } from '@corvask/uta-protocol/ledger.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import type { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { MockBroker } from './brokers/mock/mock-broker.ts';
import { throughJson } from './git/commit-record.ts';
import { UnifiedTradingAccount } from './unified-trading-account.ts';

const days = Number(process.env['COIN_DAYS'] ?? 1000);
const nerithId = 'acct|SOL';
/** What a coin from elsewhere is worth. */
const worth = 100;

/** What is held, and what has been paid for it. */
class Bookkeeper {
  coins = 0;
  #paid = 0;

  get average(): number {
    return this.#paid / this.coins;
  }

  add(coins: number, cost: number): void {
    this.coins += coins;
    this.#paid += coins * cost;
  }

  remove(coins: number): void {
    this.#paid -= coins * this.average;
    this.coins -= coins;
    if (this.coins < 1e-9) this.coins = this.#paid = 0;
  }
}

/** An exchange that knows balances only, at times tells the price of a fill late, and may keep a part of what is bought. */
class Exchange extends MockBroker {
  readonly bookkeeper = new Bookkeeper();
  tellsPrices = true;
  feeRate = 0;

  protected override applyTrade(contract: Contract, side: string, quantity: Decimal, price: Decimal): void {
    const arrived = side === 'BUY' ? quantity.mul(1 - this.feeRate) : quantity;
    super.applyTrade(contract, side, arrived, price);
    if (side === 'BUY') this.bookkeeper.add(arrived.toNumber(), price.mul(quantity).div(arrived).toNumber());
    else this.bookkeeper.remove(quantity.toNumber());
  }

  #withFee(open: OpenOrder): OpenOrder {
    const { action, filledQuantity } = open.order;
    const takesFee = this.feeRate > 0 && action === 'BUY' && isSetDecimal(filledQuantity);
    return takesFee ? { ...open, coinFee: filledQuantity.mul(this.feeRate).toFixed() } : open;
  }

  override async getOpenOrders(): Promise<OpenOrder[]> {
    return (await super.getOpenOrders()).map((open) => this.#withFee(open));
  }

  override async getPositions(): Promise<Position[]> {
    const price = String(worth);
    return (await super.getPositions()).map((held) => ({ ...held, avgCost: price, marketPrice: price, avgCostSource: 'wallet' }));
  }

  override async getOrder(orderId: string): Promise<OpenOrder | undefined> {
    const known = await super.getOrder(orderId);
    const order = known && this.#withFee(known);
    if (this.tellsPrices || order?.orderState.status !== 'Filled') return order;
    const { avgFillPrice: _, ...unpriced } = order;
    return unpriced;
  }
}

const orders = {
  buy: { action: 'BUY', orderType: 'MKT' },
  sell: { action: 'SELL', orderType: 'MKT' },
  'limit buy': { action: 'BUY', orderType: 'LMT', lmtPrice: 1 },
  'take profit': { action: 'SELL', orderType: 'LMT', lmtPrice: 1000 },
  stop: { action: 'SELL', orderType: 'STP', auxPrice: 1 },
} as const;

const event = fc.record({
  /** Orders are looked up every ten seconds, what is held every quarter of an hour. */
  after: fc.constantFrom('a moment', 'ten seconds', 'an hour'),
  what: fc.oneof(
    { weight: 3, arbitrary: fc.constantFrom('buy', 'sell', 'limit buy', 'limit buy', 'take profit', 'stop') },
    { weight: 3, arbitrary: fc.constantFrom('fill', 'fill', 'fill in part', 'cancel') },
    { weight: 2, arbitrary: fc.constantFrom('deposit', 'withdraw', 'return', 'restart', 'late prices') },
    { weight: 1, arbitrary: fc.constantFrom('sell there', 'buy back there', 'sell overnight') },
  ),
  quantity: fc.integer({ min: 1, max: 9 }),
  price: fc.integer({ min: 50, max: 150 }),
  /** Which of the orders that wait. */
  which: fc.nat({ max: 5 }),
});
type DayEvent = typeof event extends fc.Arbitrary<infer One> ? One : never;

/** Gives whether the day ends with an estimate. */
async function liveThrough(day: DayEvent[], feeRate: number): Promise<boolean> {
  const clock = manualClock();
  const exchange = Object.assign(new Exchange({ id: 'acct', cash: 1e9 }), { feeRate });
  const { bookkeeper } = exchange;
  const open = async (savedState?: GitExportState) => {
    const opened = new UnifiedTradingAccount(exchange, {
      clock,
      log: { info: () => {}, warn: () => {} },
      ...(savedState && { ledger: { savedState } }),
    });
    await opened.connection.connect();
    return opened;
  };
  let account = await open();
  let isEstimate = false;
  const look = async () => {
    await account.orderSync.sync();
    const [position] = await account.reader.getPositions(undefined, { isFresh: true });
    isEstimate = position?.avgCostStatus === 'estimate';
    if (position && !isEstimate) expect(Number(position.avgCost) / bookkeeper.average).toBeCloseTo(1, 3);
  };
  const passHour = async () => {
    exchange.tellsPrices = true;
    for (let quarter = 0; quarter < 4; quarter += 1) {
      await clock.advance(15 * 60_000);
      await look();
    }
  };
  /** The owner reads what he has before he decides, and the account is looked at after each push. */
  const push = async () => {
    await look();
    const sending = { isOver: false };
    const pushed = account.push(account.commit('x').hash).finally(() => (sending.isOver = true));
    while (!sending.isOver) await clock.advance(300); // coins that came beside a sale look like a list that is late, which is waited for
    await pushed;
    await look();
  };

  /** At which price each waiting order fills. */
  const limits = new Map<string, number>();
  /** Coins that went to another wallet, and what each had cost. */
  let moved = { coins: 0, cost: 0 };
  /** What was sold at the exchange's own page last. */
  let soldThere = 0;
  const partlyFilled = new Set<string>();
  /** Two transfers between two looks at the account look like one, and one beside a fill without a price looks like a part of that. */
  let mayTransfer = true;
  for (const { after, what, quantity, price, which } of day) {
    await clock.advance(after === 'ten seconds' ? 10_000 : 1000);
    if (after === 'ten seconds') await account.orderSync.sync();
    if (after === 'an hour') await passHour();
    mayTransfer ||= after === 'an hour';
    const waiting = exchange.getSimulatorState().pendingOrders;
    const order = waiting[which % waiting.length];
    switch (what) {
      case 'fill':
      case 'fill in part': {
        const rest = Number(order?.totalQuantity);
        const qty = what === 'fill' ? rest : Math.min(quantity, rest);
        if (qty < rest) partlyFilled.add(order!.orderId);
        if (order && (order.action === 'BUY' || qty <= bookkeeper.coins))
          exchange.fillOrder(order.orderId, { qty, price: limits.get(order.orderId)! });
        break;
      }
      case 'cancel':
        if (!order) break;
        account.stageCancelOrder({ orderId: order.orderId });
        await push();
        break;
      case 'deposit':
      case 'return': {
        const { coins, cost } = what === 'return' ? moved : { coins: quantity + 0.95, cost: worth };
        if (!mayTransfer || !exchange.tellsPrices || coins === 0) break;
        exchange.externalDeposit({ nativeKey: 'SOL', quantity: coins });
        bookkeeper.add(coins, cost);
        mayTransfer = false;
        if (what === 'return') moved = { coins: 0, cost: 0 };
        break;
      }
      case 'withdraw': {
        const coins = quantity + 0.3;
        if (!mayTransfer || !exchange.tellsPrices || coins > bookkeeper.coins) break;
        moved = { coins, cost: bookkeeper.average };
        exchange.externalWithdraw('SOL', coins);
        bookkeeper.remove(coins);
        mayTransfer = false;
        break;
      }
      case 'sell there':
      case 'sell overnight': {
        const [held] = exchange.getSimulatorState().positions;
        const coins = which === 0 ? Number(held?.quantity ?? 0) : quantity + 0.6;
        if (!mayTransfer || !exchange.tellsPrices || coins === 0 || coins > bookkeeper.coins) break;
        await look(); // not within seconds after they were bought
        // A ledger that was put away knows of no coin that no commit has told of.
        if (what === 'sell overnight' && waiting.some(({ orderId }) => partlyFilled.has(orderId))) break;
        const stored = throughJson(account.git.exportState());
        if (what === 'sell overnight') await account.close();
        exchange.externalWithdraw('SOL', coins);
        bookkeeper.remove(coins);
        soldThere = coins;
        mayTransfer = false;
        if (what === 'sell there') break;
        await clock.advance(8 * 60 * 60_000);
        account = await open(stored);
        break;
      }
      case 'buy back there': {
        if (!mayTransfer || !exchange.tellsPrices || soldThere === 0) break;
        const coins = soldThere * (which % 2 === 0 ? 1 : 0.999); // the fee is taken from them
        exchange.externalDeposit({ nativeKey: 'SOL', quantity: coins });
        bookkeeper.add(coins, worth);
        soldThere = 0;
        mayTransfer = false;
        break;
      }
      case 'restart': {
        const stored = throughJson(account.git.exportState());
        await account.close();
        account = await open(stored);
        break;
      }
      case 'late prices':
        if (mayTransfer) exchange.tellsPrices = false;
        break;
      default:
        if (what === 'sell' && quantity > bookkeeper.coins) break;
        exchange.setMarkPrice('SOL', price);
        account.stagePlaceOrder({ nerithId, totalQuantity: quantity, ...orders[what] });
        await push();
        for (const { orderId } of exchange.getSimulatorState().pendingOrders) if (!limits.has(orderId)) limits.set(orderId, price);
    }
  }
  await passHour();
  const { commitCount } = account.git;
  await passHour();
  expect(account.git.commitCount).toBe(commitCount); // nothing is booked again and again
  expect(account.git.tradeHistory().filter(({ isFee }) => isFee)).toEqual([]); // it belongs to its purchase
  return isEstimate;
}

test('no average cost is wrong unless it is told as an estimate', async () => {
  let estimates = 0;
  const property = fc.asyncProperty(fc.array(event, { minLength: 5, maxLength: 20 }), fc.constantFrom(0, 0.002), async (day, feeRate) => {
    if (await liveThrough(day, feeRate)) estimates += 1;
  });
  await fc.assert(property, { numRuns: days });
  expect(estimates / days).toBeLessThan(0.1); // nobody can know what came first between two looks
});
