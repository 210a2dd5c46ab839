// The owner or his agent trades beside a stop, which may sell just then, and the broker lists what is held 2 s late. One call to the broker fails,
// or its answer is lost or late. Nobody sells more than he has or wants to, and what is left without its stop is told. `EVERY_MISHAP=1` strikes each
// call in each way, in place of a few.
import { pause, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { closeAtOnce } from '../../src/domain/trading/one-shot-order.ts';
import type { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { assertEndsAsCommitted } from '../../src/http/route-context.ts';
import { openAtAlpaca } from './alpaca/alpaca-account-fixture.ts';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

interface Venue extends AsyncDisposable {
  account: UnifiedTradingAccount;
  clock: Clock;
  nerithId: string;
  held: Map<unknown, object>;
  size: () => number;
  setPrice: (price: number) => void;
}

const venues: Record<string, () => Promise<Venue>> = {
  async Alpaca() {
    const opened = await openAtAlpaca({ cash: '1000000' });
    const { positions: held, setPrice } = opened.alpaca;
    const size = () => Number(held.get('AAPL')?.qty ?? 0);
    return { ...opened, nerithId: 'alpaca|AAPL', held, size, setPrice: (price) => setPrice('AAPL', price) };
  },
  async 'Interactive Brokers'() {
    const opened = await openAtGateway({ cash: '1000000' });
    const { positions, setPrice } = opened.gateway.book;
    const size = () => Number(positions.get(265598)?.size ?? 0);
    return {
      ...opened,
      nerithId: 'ibkr|265598',
      held: positions,
      size,
      setPrice: (price) => setPrice(265598, price),
    };
  },
};

const stop = { action: 'SELL', orderType: 'STP', totalQuantity: '10', auxPrice: '80', tif: 'GTC' };

/** Closes a position, or a part of it, without its stop. An agent sends that by itself. */
async function closeAsAgent({ account, nerithId }: Venue, orderId: string, qty?: string) {
  account.draft(() => account.stageCancelOrder({ orderId }), { by: '@agent' });
  account.draft(() => account.stageClosePosition({ nerithId, ...(qty && { qty }) }), { by: '@agent' });
  if (qty) account.draft(() => account.stagePlaceOrder({ ...stop, nerithId, totalQuantity: `${10 - Number(qty)}` }), { by: '@agent' });
  const { hash } = account.commit('Agent', '@agent');
  await assertEndsAsCommitted(account);
  return account.push(hash, '@agent');
}

/** What is done beside the stop of ten shares, and how many are to be left. */
type Trade = [left: number, act: (venue: Venue, orderId: string) => Promise<unknown>];
const trades: Record<string, Trade> = {
  'The owner sells all': [0, ({ account, nerithId }, id) => closeAtOnce(account, 'Out', { nerithId, cancelFirst: [id] }, Infinity)],
  'The owner sells a part': [
    6,
    ({ account, nerithId }, orderId) =>
      closeAtOnce(account, 'Part', { nerithId, qty: '4', cancelFirst: [], reduceFirst: [{ orderId, totalQuantity: '6' }] }, Infinity),
  ],
  'The owner sells a part, and the stop comes back,': [
    6,
    ({ account, nerithId }, id) => closeAtOnce(account, 'Part', { nerithId, qty: '4', cancelFirst: [id] }, Infinity),
  ],
  'The owner buys more, and the stop makes way,': [
    10,
    async ({ account, nerithId }, orderId) => {
      account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '5' });
      const { hash } = account.commit('More');
      return account.push(hash, undefined, await account.ordersMakingWay([orderId]));
    },
  ],
  'The owner moves the stop': [10, ({ account }, orderId) => account.changeAtOnce({ orderId, auxPrice: '85' }, 'Closer', Infinity)],
  'An agent closes it': [0, closeAsAgent],
  'An agent sells a part, and places a stop for the rest,': [6, (venue, orderId) => closeAsAgent(venue, orderId, '4')],
};

const callNames = [
  'placeOrder',
  'modifyOrder',
  'cancelOrder',
  'closePosition',
  'getOrder',
  'getOrders',
  'getOpenOrders',
  'getPositions',
] as const;
const mishaps = ['fails', 'is lost', 1500, 6000] as const;
interface Strike {
  at: number;
  /** A number is how late the answer comes, in milliseconds. */
  mishap: (typeof mishaps)[number];
}

/** Has the stop sell as the first order goes out, if it `fires`, and one call go wrong. Gives how many there have been. */
function strikeCalls({ account, clock, setPrice }: Venue, fires: boolean, strike?: Strike): () => number {
  const broker = account.broker as Record<(typeof callNames)[number], (...args: never[]) => Promise<unknown>>;
  let count = 0;
  for (const name of callNames) {
    const call = broker[name].bind(broker);
    broker[name] = async (...args) => {
      if (fires && !name.startsWith('get')) setPrice(79);
      const mishap = count++ === strike?.at ? strike.mishap : undefined;
      const answer = mishap === 'fails' ? undefined : await call(...args);
      if (typeof mishap === 'string') throw new Error('socket hang up');
      if (mishap) await pause(mishap, clock);
      return answer;
    };
  }
  return () => count;
}

async function trade(open: () => Promise<Venue>, [left, act]: Trade, fires: boolean, strike?: Strike): Promise<number> {
  await using venue = await open();
  const { account, clock, held, nerithId, size, setPrice } = venue;
  await account.reader.getPositions(); // from then on the ledger accounts for them
  account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '10' });
  account.stagePlaceOrder({ ...stop, nerithId });
  const { submitted } = await account.push(account.commit('In').hash);
  await pause(10_000, clock);
  const entries = held.entries.bind(held);
  const [before, beganAt] = [new Map(entries()), clock.elapsed()];
  held[Symbol.iterator] = () => (clock.elapsed() < beganAt + 2000 ? before.entries() : entries());
  const countCalls = strikeCalls(venue, fires, strike);
  const answer = await act(venue, submitted[1]!.orderId!).catch(errorMessage);
  const callCount = countCalls();
  await pause(30_000, clock);
  await account.orderSync.syncWithUnanswered();
  const told = JSON.stringify([answer, account.git.status().refused]);
  const isTold = typeof answer === 'string' || /"rejected":\[\{|"ok":false|"stop/.test(told);
  const isTooMuch = size() < (fires ? 0 : left);
  setPrice(50);
  expect({ isTooMuch, isShort: size() < 0, isLeftUntold: size() > 0 && !isTold }, `${JSON.stringify(strike)}: ${told}`).toEqual({
    isTooMuch: false,
    isShort: false,
    isLeftUntold: false,
  });
  return callCount;
}

const cases = Object.keys(venues).flatMap((venue) =>
  Object.keys(trades).flatMap((who) => [false, true].map((fires) => ({ venue, who, fires }))),
);

test.for(cases)('$who at $venue, and one call goes wrong; the stop sells just then: $fires', async ({ venue, who, fires }) => {
  const run = (strike?: Strike) => trade(venues[venue]!, trades[who]!, fires, strike);
  const count = await run();
  const strikes = Array.from({ length: count }, (_, at) => mishaps.map((mishap) => ({ at, mishap }))).flat();
  const few = await fc.sample(fc.constantFrom(...strikes), { numRuns: 2 });
  for (const strike of process.env['EVERY_MISHAP'] ? strikes : few) await run(strike);
});
