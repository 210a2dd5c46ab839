import { copyOrder } from '@corvask/ibkr/order.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { abilityProblem } from '@corvask/uta-protocol/order-abilities.ts';
import { OrderRefused } from '@corvask/uta-protocol/order-sending.ts';
import { expect, test } from 'vitest';
import { ExchangeClient } from './exchange-client.ts';
import { configSchema } from './exchange-settings.ts';

const market = {
  id: 'COIN-USDT',
  symbol: 'COIN/USDT',
  base: 'COIN',
  quote: 'USDT',
  baseId: 'COIN',
  quoteId: 'USDT',
  type: 'spot',
  spot: true,
  active: true,
};
const order = { contract: { secType: 'CRYPTO' }, order: copyOrder({ action: 'SELL', orderType: 'LMT', tif: 'GTC' }) };

test.for([
  ['bitstamp', { trades: true, listsByMarket: false }],
  ['bitbank', { trades: true, listsByMarket: true }],
  ['bitvavo', { trades: false }], // cancelling wants a field that this engine can't give
  ['btcturk', { trades: false }], // no order can be read
  ['cryptomus', { trades: false }], // the same, although the library promises it
  ['kraken', { trades: true, listsByMarket: false }],
  ['btcturk', { trades: false }, 'in a maintenance'],
] as const)('%s: %o %s', async ([exchange, { trades, ...expected }, maintenance]) => {
  const { fetch, requests } = peerFetch(() => ({ time: 1_893_456_000_000, error: [], result: { unixtime: 1_893_456_000 } }));
  const client = new ExchangeClient(configSchema.parse({ exchange, apiKey: 'an-api-key', secret: 'YS1zZWNyZXQ=' }), {
    fetch,
    clock: eagerClock(),
  });
  client.exchange.setMarkets([{ ...market, active: maintenance === undefined }]);
  await client.connect();
  const problem = abilityProblem(client.abilities, order);
  expect(problem).toEqual(trades ? undefined : "Its prices and worth can be read; orders aren't offered there yet.");
  expect(client).toMatchObject(expected);
  expect(requests.filter(({ url }) => /order/i.test(url.pathname))).toEqual([]);
});

test('a change that the library cannot form is refused, and one whose answer is missing is not', async () => {
  const { fetch } = peerFetch(() => new Response('', { status: 502 }));
  const client = new ExchangeClient(configSchema.parse({ exchange: 'kraken', apiKey: 'a-key', secret: 'YS1zZWNyZXQ=' }), {
    fetch,
    clock: eagerClock(),
  });
  client.exchange.setMarkets([market]);
  await expect(client.sendChange((library) => library.cancelOrder('1', 'COIN/USDT'))).rejects.not.toBeInstanceOf(OrderRefused);
  await expect(client.sendChange((library) => library.createOrder('NONE/USDT', 'limit', 'buy', 1, 1))).rejects.toBeInstanceOf(OrderRefused);
});
