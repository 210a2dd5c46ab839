// What an order comes to: the owner reads the same on his page and in his chat as his agents, and pays it.
import { pause } from '@corvask/base/clock.ts';
import { openOkx } from '@corvask/uta-broker-ccxt/opened-okx-fixture.ts';
import { openGateway } from '@corvask/uta-broker-ibkr/opened-gateway-fixture.ts';
import { worthAtPriceOne } from '@corvask/testing/ibkr-book.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { buildConnectorUtaReview } from '#src/services/connector/uta-review.ts';
import { previewForAgent } from '#src/services/uta-client/worded-operations.ts';
import { openServed } from './served-account-fixture.ts';

interface Offers {
  bid?: string;
  ask?: string;
}

/**
 * Each takes the price that the book has for the instrument, so one table serves a share and an
 * option alike. At a price of 100, the first gives a bid of 96 and an ask of 104, and the second
 * 240 and 250.
 */
const offers: Record<string, (price: Decimal) => Offers> = {
  'offers around the last trade': (price: Decimal) => ({ bid: price.mul('0.96').toFixed(), ask: price.mul('1.04').toFixed() }),
  'offers far above it': (price: Decimal) => ({ bid: price.mul('2.4').toFixed(), ask: price.mul('2.5').toFixed() }),
  'offers far below it': (price: Decimal) => ({ bid: price.mul('0.1').toFixed(), ask: price.mul('0.11').toFixed() }),
  'offers far apart': (price: Decimal) => ({ bid: price.mul('0.1').toFixed(), ask: price.mul('1.9').toFixed() }),
  'no offers': () => ({}),
};

type Accounts = Parameters<typeof buildConnectorUtaReview>[0];
/**
 * Whatever id is asked for, the answer is the one `sdk` passed in, so the chat's review and the
 * agent's preview read the same account.
 */
const accountsWith = (sdk: NonNullable<Awaited<ReturnType<Accounts['get']>>>): Accounts => ({
  listUTAs: async () => [{ id: 'ibkr', label: 'IBKR', health: { tier: 'trading' } }],
  get: async () => sdk,
});

test.for([
  ['a share', 265598, 'BUY', 10],
  ['a bought call', 910021, 'BUY', 2],
  ['a bought put', 910022, 'BUY', 2],
  ['a written call', 900001, 'SELL', 3],
  ['a written put', 900003, 'SELL', 3],
  ['a future', 900011, 'BUY', 1],
  ['a future, sold', 910011, 'SELL', 2],
  ['a share in London', 910001, 'BUY', 100],
  ['a share in Tokyo', 910002, 'BUY', 100],
  ['a share in Frankfurt', 910003, 'BUY', 10],
  ['a bond', 900020, 'BUY', 10],
] as const)('%s costs and brings what was read before', async ([, conId, action, quantity]) => {
  // Each state of the offers gets a gateway and an account of its own, so no cash or position is
  // carried from one into the next.
  for (const [state, offersAt] of Object.entries(offers)) {
    const { gateway, broker, clock, ...opened } = await openGateway({ cash: '10000000' });
    const engine = { broker, clock, keys: [String(conId)], close: () => opened[Symbol.asyncDispose]() };
    await using served = await openServed(engine);
    const { account, sdk } = served;
    const { book } = gateway;
    book.offers.set(conId, offersAt(book.price(conId)));
    const { currency = 'USD', secType } = book.instrument(conId);
    const nerithId = `ibkr|${conId}`;
    // The order counts: `close` ends the position that `open` has left behind.
    const stages = {
      open: () => account.stagePlaceOrder({ nerithId, action, orderType: 'MKT', totalQuantity: String(quantity), tif: 'DAY' }),
      close: () => account.stageClosePosition({ nerithId }),
    };
    for (const [stage, prepare] of Object.entries(stages)) {
      prepare();
      // The staged operations are read before the commit, and the preview, the review and the cash
      // before the push. After it, the order would have filled and the cash moved.
      const { staged } = await sdk.status();
      const { hash } = account.commit(stage);
      const agentReads = (await previewForAgent(sdk, staged)).comesTo ?? [];
      const [review] = (await buildConnectorUtaReview(accountsWith(sdk), { mode: 'pro' })).accounts;
      const cashBefore = book.account.cash;
      await account.push(hash);
      // With a worth of 100 at price one, 2 at a price of 3 come to 600.
      const sumAt = (price: Decimal) => price.mul(quantity).mul(worthAtPriceOne(book.instrument(conId)));
      // What was paid comes from the fill in the gateway's own orders, so the words are held
      // against the broker's side and not against another estimate.
      const paid = sumAt(gateway.orders.at(-1)!.averagePrice);
      const [position] = await account.reader.getPositions();
      const cost = position && new Decimal(position.avgCost).mul(position.quantity).mul(position.multiplier);
      // Only offers far apart are told as a range. At a price of 100 they are 10 and 190, so 10
      // shares with a worth of 1 at price one read "100.00 to 1900.00".
      const { bid, ask }: Offers = state === 'offers far apart' ? offersAt(book.price(conId)) : {};
      const sum = bid && ask ? [bid, ask].map((at) => sumAt(new Decimal(at)).toFixed(2)).join(' to ') : `About ${paid.toFixed(2)}`;
      const isToldInDollars = currency === 'USD' && !['FUT', 'BOND'].includes(secType);
      const expected = [
        ...(secType === 'BOND' ? [] : [`${sum} ${currency}`]), // nobody knows yet what one of them is
        ...(isToldInDollars ? [`Cash after it ${book.account.cash.toFixed(2)} USD, now ${cashBefore.toFixed(2)}`] : []),
      ];
      // Where no cash line is expected, one that does come is left out of the comparison. For a
      // bond `expected` is empty, so any line with a sum fails.
      const isMoney = (line: string) => (isToldInDollars ? /^(?:About|Up to|Cash|[\d.]+ to)/ : /^(?:About|Up to|[\d.]+ to)/).test(line);
      // Once closed, no position is listed, and so its cost is undefined.
      expect({ state, stage, agentReads: agentReads.filter(isMoney), cost: cost?.toFixed(2) }).toEqual({
        state,
        stage,
        agentReads: expected,
        cost: stage === 'open' ? paid.toFixed(2) : undefined,
      });
      // Commas go only from between two digits: "1,234.50 USD, now" becomes "1234.50 USD, now". A
      // review without remarks counts as no lines, which passes only where none are expected.
      expect(review?.remarks?.map((line) => line.replaceAll(/(?<=\d),(?=\d)/g, '')).filter(isMoney) ?? []).toEqual(expected);
    }
  }
});

test('a spread is paid for and covered, until its bought half is sold', async () => {
  const { gateway, broker, clock, ...opened } = await openGateway();
  const engine = { broker, clock, keys: ['910021', '900001'], close: () => opened[Symbol.asyncDispose]() };
  await using served = await openServed(engine);
  const { account, sdk } = served;
  gateway.book.offers.set(900001, { bid: '4.9', ask: '5.1' });
  const order = { orderType: 'MKT', totalQuantity: '1', tif: 'DAY' } as const;
  account.stagePlaceOrder({ ...order, nerithId: 'ibkr|910021', action: 'BUY' });
  account.stagePlaceOrder({ ...order, nerithId: 'ibkr|900001', action: 'SELL' });
  const { ownerReads, comesTo } = await previewForAgent(sdk, (await sdk.status()).staged);
  // Neither half is held yet, so the preview has to count the staged call that is bought against
  // the one that is sold.
  expect(ownerReads.join()).not.toContain('without any limit');
  expect((await account.push(account.commit('spread').hash)).rejected).toEqual([]);
  expect(comesTo?.[0]).toBe(`Cash after it ${gateway.book.account.cash.toFixed(2)} USD, now 100000.00`);
  account.stageClosePosition({ nerithId: 'ibkr|910021' });
  const sale = await previewForAgent(sdk, (await sdk.status()).staged);
  // The call still sold has a strike of 100, and 100 shares at that price make the 10000.00.
  expect(sale.ownerReads[0]).toMatch(
    /\[warning: You may have to deliver 100 AAPL for 10000.00 USD, .* Buy back AAPL call 100 2030-01-18 first\.\]$/,
  );
});

test.for(['BUY', 'SELL'] as const)('%s of a perpetual comes to what was read before, and so does its end', async (action) => {
  const { okx, broker, clock } = await openOkx();
  await using served = await openServed({ broker, clock, keys: ['SOL/USDT:USDT'] });
  const { account, sdk } = served;
  const nerithId = 'okx|SOL/USDT:USDT';
  const stages = [
    () => account.stagePlaceOrder({ nerithId, action, orderType: 'MKT', totalQuantity: '7', tif: 'GTC' }),
    () => account.stageClosePosition({ nerithId }),
  ];
  for (const prepare of stages) {
    prepare();
    const { comesTo } = await previewForAgent(sdk, (await sdk.status()).staged);
    await account.push(account.commit('test').hash);
    // Had the 7 filled at 110, this would read "About 770.00 USDT".
    expect(comesTo?.[0]).toBe(`About ${okx.orders.at(-1)!.avgPx.mul(7).toFixed(2)} USDT`);
    // The price is set between the two stages, so a preview of the closing order that still used
    // an older, different price would not match its fill.
    okx.setPrice('SOL-USDT-SWAP', 110);
    await pause(10_000, clock); // until the price is asked for again
  }
  expect(okx.positions.size).toBe(0);
});
