// Every order that an exchange with a table carries out, as its requests read by the exchange's own documents.
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { describeAbilities, type ArrivedOrder } from '@corvask/testing/order-abilities-suite.ts';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import type { Tpsl } from '@corvask/uta-protocol/broker.ts';
import { abilityProblem } from '@corvask/uta-protocol/order-abilities.ts';
import { Decimal } from 'decimal.js';
import { exchanges } from 'ccxt';
import { expect, test } from 'vitest';
import { abilitiesOf } from './exchange-abilities.ts';
import { bitgetAnswer, bybitAnswer, hyperliquidAnswer } from './exchange-answers-fixture.ts';
import { familyOf } from './exchange-families.ts';
import { openExchange } from './opened-exchange-fixture.ts';
import { openOkx } from './opened-okx-fixture.ts';

type Sent = Record<string, string | undefined>;
type RequestReader = (sent: Sent, path: string) => ArrivedOrder;

/** Nothing that the exchange was sent may be left unread. */
function readAll(rest: object, order: Record<string, unknown>, tpsl: Tpsl = {}): ArrivedOrder {
  expect(rest).toEqual({});
  const told = Object.entries({ ...order, ...(Object.keys(tpsl).length > 0 && { tpsl }) });
  return Object.fromEntries(told.filter(([, value]) => value !== undefined));
}
const exitAt = (price: string | undefined, limitPrice?: string) => price && { price, ...(limitPrice && { limitPrice }) };
const tpslOf = (takeProfit: ReturnType<typeof exitAt>, stopLoss: ReturnType<typeof exitAt>): Tpsl => ({
  ...(takeProfit && { takeProfit }),
  ...(stopLoss && { stopLoss }),
});
const coinsIn = (sz = '', instId = '') => new Decimal(sz).mul(instId.endsWith('SWAP') ? 0.5 : 1).toFixed();
const priceIfSet = (price = '-1') => (price === '-1' ? undefined : price);

const okx: RequestReader = ({ instId, side = '', sz, ordType = '', px, tgtCcy, tdMode, ...more }) => {
  const isCoin = instId === 'SOL-USDT';
  expect([tdMode, isCoin ? ['base_ccy', 'quote_ccy'].includes(tgtCcy ?? '') : tgtCcy]).toEqual(
    isCoin ? ['cash', true] : ['cross', undefined],
  );
  const { clOrdId, algoClOrdId, attachAlgoOrds, triggerPx, orderPx, callbackRatio, callbackSpread, ...rest } = more;
  expect(clOrdId).toMatch(/^[\da-f]{32}$/);
  expect([clOrdId, undefined]).toContain(algoClOrdId);
  const [attached = {}] = (attachAlgoOrds ?? []) as Sent[];
  const { attachAlgoClOrdId: _id, tpTriggerPx, tpOrdPx, slTriggerPx, slOrdPx, tpTriggerPxType, slTriggerPxType, ...others } = attached;
  expect([tpOrdPx, tpTriggerPxType, slTriggerPxType]).toEqual([tpTriggerPx && '-1', tpTriggerPx && 'last', slTriggerPx && 'last']);
  const types: Record<string, string> = { market: 'MKT', trigger: priceIfSet(orderPx) ? 'STP LMT' : 'STP', move_order_stop: 'TRAIL' };
  return readAll(
    { ...rest, ...others },
    {
      action: side.toUpperCase(),
      orderType: types[ordType] ?? 'LMT',
      tif: ['ioc', 'fok'].includes(ordType) ? ordType.toUpperCase() : 'GTC',
      [tgtCcy === 'quote_ccy' ? 'cashQty' : 'totalQuantity']: tgtCcy === 'quote_ccy' ? sz : coinsIn(sz, instId),
      lmtPrice: px ?? priceIfSet(orderPx),
      auxPrice: triggerPx ?? callbackSpread,
      trailingPercent: callbackRatio && new Decimal(callbackRatio).mul(100).toFixed(),
    },
    tpslOf(exitAt(tpTriggerPx), exitAt(slTriggerPx, priceIfSet(slOrdPx))),
  );
};

const bybit: RequestReader = ({ symbol: _symbol, side = '', orderType, qty, price, category, triggerPrice, ...more }) => {
  const { orderLinkId: _id, marketUnit, orderFilter, triggerDirection, timeInForce, ...others } = more;
  const { takeProfit, stopLoss, tpslMode, tpOrderType, slOrderType, slLimitPrice, ...rest } = others;
  const isCoin = category === 'spot';
  const isBuy = side === 'Buy';
  // By default a purchase of coins at the market is counted in money.
  const isMoney = isCoin && orderType === 'Market' && isBuy && marketUnit !== 'baseCoin';
  if (triggerPrice) expect([orderFilter, triggerDirection]).toEqual(isCoin ? ['StopOrder', undefined] : [undefined, isBuy ? 1 : 2]);
  // "Full" is the default, for the entire position; only "Partial" knows limits.
  if (!isCoin && (takeProfit || stopLoss)) expect(tpslMode).toBe('Partial');
  expect([undefined, 'Market']).toContain(tpOrderType);
  expect(slOrderType === 'Limit').toBe(slLimitPrice !== undefined);
  const type = orderType === 'Market' ? 'MKT' : 'LMT';
  return readAll(
    rest,
    {
      action: side.toUpperCase(),
      orderType: triggerPrice ? (type === 'MKT' ? 'STP' : 'STP LMT') : type,
      tif: timeInForce ?? 'GTC',
      [isMoney ? 'cashQty' : 'totalQuantity']: qty,
      lmtPrice: price,
      auxPrice: triggerPrice,
    },
    tpslOf(exitAt(takeProfit), exitAt(stopLoss, slLimitPrice)),
  );
};

const bitget: RequestReader = ({ symbol: _symbol, side = '', orderType, size, price, force, ...more }, path) => {
  const { clientOid: _id, marginCoin: _coin, productType: _type, marginMode: _mode, ...others } = more;
  const { presetStopSurplusPrice, presetStopLossPrice, presetStopLossExecutePrice, ...rest } = others;
  const isMoney = path.includes('/spot/') && orderType === 'market' && side === 'buy';
  return readAll(
    rest,
    {
      action: side.toUpperCase(),
      orderType: orderType === 'market' ? 'MKT' : 'LMT',
      tif: force,
      [isMoney ? 'cashQty' : 'totalQuantity']: size,
      lmtPrice: price,
    },
    tpslOf(exitAt(presetStopSurplusPrice), exitAt(presetStopLossPrice, presetStopLossExecutePrice)),
  );
};

const hyperliquid: RequestReader = (sent) => {
  const { action } = sent as unknown as { action: { orders: Record<string, unknown>[]; grouping: string } };
  const [order = {}, ...others] = action.orders;
  expect([others, action.grouping]).toEqual([[], 'na']);
  const { a: _asset, b: isBuy, p: price, s: size, r: reduces, c: _id, t, ...rest } = order;
  const { limit, trigger } = t as { limit?: { tif: string }; trigger?: { isMarket: boolean; triggerPx: string; tpsl: string } };
  expect([reduces, trigger?.tpsl]).toEqual([false, trigger && 'sl']);
  // A market order is one at a price 5 % off that doesn't wait. No limit of the suite is that far from the last price.
  const isMarket = trigger?.isMarket ?? (limit?.tif === 'Ioc' && price === (isBuy ? '105' : '95'));
  return readAll(rest, {
    action: isBuy ? 'BUY' : 'SELL',
    orderType: trigger ? (isMarket ? 'STP' : 'STP LMT') : isMarket ? 'MKT' : 'LMT',
    tif: isMarket ? 'GTC' : (limit?.tif ?? 'Gtc').toUpperCase(),
    totalQuantity: size,
    lmtPrice: isMarket ? undefined : price,
    auxPrice: trigger?.triggerPx,
  });
};

const isOrder = ({ method, url }: PeerRequest) =>
  method === 'POST' && /\/(trade\/order|trade\/order-algo|order\/create|place-order|exchange)$/.test(url.pathname);

const arrivals = (requests: PeerRequest[], read: RequestReader) => () =>
  requests
    .splice(0)
    .filter(isOrder)
    .map(({ body, url }) => read(JSON.parse(body) as Sent, url.pathname));

for (const key of ['SOL/USDT', 'SOL/USDT:USDT']) {
  describeAbilities(`OKX for ${key}`, async () => {
    const { okx: exchange, broker, requests } = await openOkx();
    exchange.balances.set('SOL', new Decimal(10));
    return { broker, contract: broker.resolveNativeKey(key), arrived: arrivals(requests, okx), async [Symbol.asyncDispose]() {} };
  });
}

const keys = { apiKey: 'an-api-key', secret: 'a-secret', password: 'a-password' };
const wallet = { walletAddress: `0x${'1'.repeat(40)}`, privateKey: `0x${'2'.repeat(64)}` };

/** Holds no perpetuals: a stop that ends a position says so. */
const withoutPositions = (answer: (request: PeerRequest) => unknown) => (request: PeerRequest) => {
  if (request.url.pathname.endsWith('all-position')) return { code: '00000', msg: 'success', data: [] };
  if (request.url.pathname.endsWith('position/list')) return { retCode: 0, retMsg: 'OK', result: { list: [] } };
  const isAtHyperliquid = request.body.includes('"clearinghouseState"');
  return isAtHyperliquid ? { marginSummary: { accountValue: '0', totalMarginUsed: '0' }, assetPositions: [], time: 0 } : answer(request);
};

for (const [exchange, settings, answer, read, ...contracts] of [
  ['bybit', keys, bybitAnswer, bybit, 'SOL/USDT', 'SOL/USDT:USDT'],
  ['bitget', keys, bitgetAnswer, bitget, 'SOL/USDT', 'SOL/USDT:USDT'],
  ['hyperliquid', wallet, hyperliquidAnswer, hyperliquid, 'HYPE/USDC', 'SOL/USDC:USDC'],
] as const) {
  for (const key of contracts) {
    describeAbilities(`${exchange} for ${key}`, async () => {
      const { broker, requests } = await openExchange({ exchange, keys: settings, answer: withoutPositions(answer) });
      return { broker, contract: broker.resolveNativeKey(key), arrived: arrivals(requests, read), async [Symbol.asyncDispose]() {} };
    });
  }
}

const twoCoins = { totalQuantity: new Decimal(2) };
const money = { cashQty: new Decimal(50) };
const stop = { ...twoCoins, orderType: 'STP LMT', auxPrice: new Decimal(80), lmtPrice: new Decimal(79) };

test.for<[string, Order['action'], Partial<Order>, boolean]>([
  ['kraken', 'BUY', twoCoins, true],
  ['kraken', 'BUY', money, true],
  ['coinbase', 'BUY', twoCoins, false],
  ['coinbase', 'BUY', money, true],
  // These would buy for 2 units of money.
  ['luno', 'BUY', twoCoins, false],
  ['coinmate', 'BUY', twoCoins, false],
  ['coinmate', 'BUY', money, false],
  ['luno', 'SELL', twoCoins, true],
  // Their stops would go out in the wrong direction, for a day only, or as no stops at all.
  ...['coinbase', 'kucoin', 'coinsph', 'cryptocom', 'btse', 'gate', 'bitbank'].map(
    (id): [string, Order['action'], Partial<Order>, boolean] => [id, 'SELL', stop, false],
  ),
])('an exchange without a table takes what it documents: %s, %s %o: %s', ([id, action, fields, isPossible]) => {
  const abilities = abilitiesOf(new exchanges[id as 'kraken']());
  const asked = { contract: { secType: 'CRYPTO' }, order: copyOrder({ action, orderType: 'MKT', tif: 'GTC', ...fields }) };
  expect(abilityProblem(abilities, asked) === undefined).toBe(isPossible);
  const limit = copyOrder({ action, orderType: 'LMT', tif: 'GTC', ...twoCoins, lmtPrice: new Decimal(90) });
  expect(abilityProblem(abilities, { ...asked, order: limit })).toBeUndefined();
});

test('an order at Coinbase carries our id', async () => {
  const exchange = new exchanges.coinbase(keys);
  exchange.setMarkets([
    { id: 'SOL-USDC', symbol: 'SOL/USDC', base: 'SOL', quote: 'USDC', spot: true, precision: { amount: 0.01, price: 0.01 } },
  ]);
  const sent: object[] = [];
  Object.assign(exchange, { v3PrivatePostBrokerageOrders: async (request: object) => (sent.push(request), { success: true }) });
  await exchange.createOrder('SOL/USDC', 'limit', 'buy', 2, 90, familyOf('coinbase').clientIdParams('our-id', false));
  expect(sent).toMatchObject([{ client_order_id: 'our-id', order_configuration: { limit_limit_gtc: { base_size: '2' } } }]);
});
