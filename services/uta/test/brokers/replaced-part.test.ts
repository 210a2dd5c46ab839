// A bid fills a part in the moment in which its price is changed, where a new order takes its place.
import { pause, type Clock } from '@corvask/base/clock.ts';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { openExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { ExchangeBook } from '@corvask/uta-broker-ccxt/stand-ins/exchange-book-fixture.ts';
import { hyperliquidAnswers } from '@corvask/uta-broker-ccxt/stand-ins/hyperliquid-fixture.ts';
import { expect, test } from 'vitest';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { openAtAlpaca } from './alpaca/alpaca-account-fixture.ts';

const bid = { action: 'BUY', orderType: 'LMT', totalQuantity: '10', lmtPrice: '90', tif: 'GTC' } as const;

/** Places a bid and changes its price. */
async function changePrice(account: UnifiedTradingAccount, clock: Clock, terms: { nerithId: string }) {
  await account.reader.getPositions();
  account.stagePlaceOrder({ ...bid, ...terms });
  const [placed] = (await account.push(account.commit('In').hash)).submitted;
  await pause(10_000, clock);
  return account.changeAtOnce({ orderId: placed!.orderId!, lmtPrice: '92' }, 'Closer', Infinity);
}

test('at Alpaca, the owner is told at once where the new order has traded before it could be made smaller', async () => {
  await using opened = await openAtAlpaca({ cash: '100000' });
  const { alpaca, account, clock, requests } = opened;
  const push = requests.push.bind(requests);
  requests.push = (...asked) => {
    if (asked[0]?.method === 'PATCH') {
      alpaca.fill(alpaca.orders[0]!.id, 4);
      alpaca.setPrice('AAPL', 91);
    }
    return push(...asked);
  };
  const { submitted } = await changePrice(account, clock, { nerithId: 'alpaca|AAPL' });
  expect(submitted[0]?.orderState?.warningText).toBe('4 had filled just before the change, and the changed order is for 10 more');
});

test.for([
  ['is for the rest', {}, 10, undefined],
  ['is cancelled where it can’t be', { takeProfit: { price: 110 }, stopLoss: { price: 80 } }, 4, /^4 had filled just before the change/],
] as const)('at Alpaca, the new order %s', async ([, exits, bought, refusal]) => {
  await using opened = await openAtAlpaca({ cash: '100000' });
  const { alpaca, account, clock, requests } = opened;
  const push = requests.push.bind(requests);
  requests.push = (...asked) => {
    if (asked[0]?.method === 'PATCH' && !alpaca.orders.some(({ filled }) => filled.gt(0))) alpaca.fill(alpaca.orders[0]!.id, 4);
    return push(...asked);
  };
  const { rejected } = await changePrice(account, clock, { nerithId: 'alpaca|AAPL', ...exits });
  expect(rejected).toEqual(refusal ? [expect.objectContaining({ error: expect.stringMatching(refusal) })] : []);
  alpaca.setPrice('AAPL', 91);
  expect(alpaca.positions.get('AAPL')?.qty.toFixed()).toBe(String(bought));
});

test('at an exchange, the new order is for the rest', async () => {
  const book = new ExchangeBook();
  const answers = hyperliquidAnswers(book);
  const answer = (request: PeerRequest): unknown => {
    const { action } = JSON.parse(request.body) as {
      action?: { type: string; modifies: { oid: number; order: Record<'p' | 's' | 'c', string> }[] };
    };
    const [change] = action?.type === 'batchModify' ? action.modifies : [];
    if (change === undefined) return answers(request);
    const { p: price, s: quantity, c: clientId } = change.order;
    Object.assign(book.find(String(change.oid))!, { status: 'cancelled', ...(book.orders.length === 1 && { filled: '4' }) });
    const { id } = book.place({ side: 'buy', price, quantity, clientId });
    return { status: 'ok', response: { type: 'order', data: { statuses: [{ resting: { oid: Number(id) } }] } } };
  };
  const keys = { walletAddress: `0x${'1'.repeat(40)}`, privateKey: `0x${'2'.repeat(64)}` };
  const { broker, clock } = await openExchange({ exchange: 'hyperliquid', keys, answer });
  const account = new UnifiedTradingAccount(broker, { clock, log: { info: () => {}, warn: () => {} } });
  await account.connection.connect();
  const sol = { nerithId: 'x|SOL/USDC:USDC', subAccountId: 'derivatives' };
  expect(await changePrice(account, clock, sol)).toMatchObject({ rejected: [] });
  expect(book.orders.at(-1)).toMatchObject({ quantity: '6', status: 'open' });
  await account.close();
});
