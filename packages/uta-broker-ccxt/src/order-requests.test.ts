import { copyOrder } from '@corvask/ibkr/order.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { abilityProblem } from '@corvask/uta-protocol/order-abilities.ts';
import { OrderRefused } from '@corvask/uta-protocol/order-sending.ts';
import { Decimal } from 'decimal.js';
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
const sale = (orderType: string) => ({
  contract: { secType: 'CRYPTO' },
  order: copyOrder({ action: 'SELL', orderType, tif: 'GTC', totalQuantity: new Decimal(1) }),
});

test.for([
  ['bitso', ['LMT', 'MKT'], true],
  ['bitbank', ['LMT', 'MKT'], true],
  ['whitebit', ['LMT', 'MKT'], false],
  ['zebpay', ['LMT'], true], // a sale at the market wants to know how much money it brings
  ['cex', []], // an order wants the number of an account
  ['coinone', []], // cancelling wants a price that this engine can't give
  ['btcturk', []], // no order can be read
  ['cryptomus', []], // the same, although the library promises it
  ['kraken', ['LMT', 'MKT'], false],
  ['btcturk', [], undefined, 'in a maintenance'],
] as const)('%s takes %j', async ([exchange, orderTypes, listsByMarket, maintenance]) => {
  const { fetch, requests } = peerFetch(() => ({}));
  const client = new ExchangeClient(configSchema.parse({ exchange, apiKey: 'an-api-key', secret: 'YS1zZWNyZXQ=' }), {
    fetch,
    clock: eagerClock(),
  });
  client.exchange.has['fetchTime'] = false;
  client.exchange.setMarkets([{ ...market, active: maintenance === undefined }]);
  await client.connect();
  expect(['LMT', 'MKT'].filter((type) => abilityProblem(client.abilities, sale(type)) === undefined)).toEqual(orderTypes);
  if (listsByMarket !== undefined) expect(client.family.listsByMarket ?? false).toBe(listsByMarket);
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

function formRequest(): never {
  throw new TypeError(`Cannot read "limits" of an-api-key`);
}

test('a failure inside the library tells where it was, and no key', async () => {
  const settings = configSchema.parse({ exchange: 'kraken', apiKey: 'an-api-key', secret: 'YS1zZWNyZXQ=' });
  const client = new ExchangeClient(settings, { fetch: peerFetch(() => ({})).fetch, clock: eagerClock() });
  const asked = client.read('limits', async () => formRequest());
  const { cause } = (await asked.catch((error: unknown) => error)) as { cause: Error };
  expect(cause.stack).toMatch(/TypeError: Cannot read "limits" of \[REDACTED\]\n +at formRequest/);
});
