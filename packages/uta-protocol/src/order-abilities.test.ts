/*
 * Checks orders against a small table of abilities: a refusal has to name the first aspect that no
 * remaining row allows, and what to use instead. The rows are narrowed aspect by aspect, so the
 * expected texts depend on the order of the aspects as well as on that of the rows. Staging and
 * changes are tested with the same table and the same builder of orders, while the test of exits
 * compares prices alone.
 */
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import type { Tpsl, OrderAbility } from './broker.ts';
import { abilityProblem, changeProblem, exitProblem, stagedTimeInForce } from './order-abilities.ts';

/**
 * For STK the first row has DAY and outsideHours, the second has the exits: an order that needs
 * both fits neither.
 */
const abilities: OrderAbility[] = [
  { secTypes: ['STK'], orderTypes: ['MKT', 'LMT'], amounts: ['quantity'], forces: ['DAY', 'GTC'], outsideHours: true },
  {
    secTypes: ['STK'],
    orderTypes: ['MKT', 'LMT'],
    amounts: ['quantity'],
    inWhole: true,
    forces: ['GTC'],
    exits: ['takeProfit', 'stopLoss'],
  },
  { secTypes: ['CRYPTO'], actions: ['BUY'], orderTypes: ['MKT'], amounts: ['cash'], forces: ['GTC'] },
  { secTypes: ['CRYPTO'], orderTypes: ['LMT', 'TRAIL'], amounts: ['quantity'], trails: ['trailingPercent'], forces: ['GTC', 'IOC'] },
];
const one = new Decimal(1);
/**
 * `more` is spread last, so it can replace any default, DAY too. With a cashQty no totalQuantity
 * is set.
 */
const requestedOrder = (secType: string, orderType: string, more: Partial<Order> = {}, tpsl = {}) => {
  const amount = more.cashQty ? {} : { totalQuantity: one };
  return { contract: { secType }, order: copyOrder({ action: 'BUY', orderType, tif: 'DAY', ...amount, ...more }), tpsl };
};
const stopLoss = { price: '1' };

// An empty kind asks nothing of the rows, so TRAIL alone picks the last one. Only the first aspect
// that fails is named: the SELL of CRYPTO is for DAY as well, which its row lacks. With a stop
// loss, 21.6 shares meet just the row for whole numbers, and the quantity fails. Without exits
// that row drops out instead, and IOC fails against the first one.
test.for<[ReturnType<typeof requestedOrder>, string | undefined]>([
  [requestedOrder('STK', 'LMT', { outsideRth: true }), undefined],
  [requestedOrder('', 'TRAIL', { tif: 'IOC', trailingPercent: one }), undefined],
  [requestedOrder('FUT', 'LMT'), 'the kind of instrument FUT is not possible here: use STK, CRYPTO.'],
  [requestedOrder('STK', 'STP'), 'the order type STP is not possible here for STK: use MKT, LMT.'],
  [requestedOrder('CRYPTO', 'MKT', { action: 'SELL', cashQty: one }), 'the action SELL is not possible here for CRYPTO MKT: use BUY.'],
  [requestedOrder('CRYPTO', 'MKT', { tif: 'GTC' }), 'the amount totalQuantity is not possible here for CRYPTO MKT: use cashQty.'],
  [
    requestedOrder('CRYPTO', 'TRAIL', { auxPrice: one }),
    'the trailing field auxPrice is not possible here for CRYPTO TRAIL: use trailingPercent.',
  ],
  [requestedOrder('STK', 'LMT', { ocaGroup: 'a' }), 'the tie to other orders ocaGroup is not possible here for STK LMT: leave it out.'],
  // Each is possible, but no row holds both.
  [
    requestedOrder('STK', 'LMT', { outsideRth: true }, { stopLoss }),
    'the flag outsideRth is not possible here for STK LMT with stopLoss: leave it out.',
  ],
  [requestedOrder('STK', 'LMT', {}, { stopLoss }), 'the time in force DAY is not possible here for STK LMT with stopLoss: use GTC.'],
  [
    requestedOrder('STK', 'LMT', {}, { stopLoss: { ...stopLoss, limitPrice: '1' } }),
    'the exit stopLossLimit is not possible here for STK LMT: use takeProfit, stopLoss.',
  ],
  [
    requestedOrder('STK', 'LMT', { totalQuantity: new Decimal('21.6') }, { stopLoss }),
    'the quantity 21.6 is not possible here for STK LMT with stopLoss: use a whole number, such as 21.',
  ],
  [
    requestedOrder('STK', 'LMT', { totalQuantity: new Decimal('21.6'), tif: 'IOC' }),
    'the time in force IOC is not possible here for STK LMT in fractions: use DAY, GTC.',
  ],
])('%o: %s', ([order, problem]) => {
  expect(abilityProblem(abilities, order)).toBe(problem);
});

// DAY becomes GTC only where DAY is impossible and GTC is possible, and then either because no row
// of that kind has DAY, as for CRYPTO, or because it is a market order. A time such as IOC stays
// as it was named.
test.for<[ReturnType<typeof requestedOrder>, string]>([
  [requestedOrder('STK', 'LMT'), 'DAY'],
  [requestedOrder('CRYPTO', 'LMT'), 'GTC'],
  [requestedOrder('CRYPTO', 'LMT', { tif: 'IOC' }), 'IOC'],
  [requestedOrder('STK', 'MKT', {}, { stopLoss }), 'GTC'],
  [requestedOrder('STK', 'LMT', {}, { stopLoss }), 'DAY'], // refused: it would wait for longer than was asked
])('%o is staged as %s', ([order, force]) => {
  expect(stagedTimeInForce(abilities, order)).toBe(force);
});

const at = (price: string) => ({ price });
// The entry is the limit price, or for STP the stop price; an exit right at the entry, 230 for
// 230, is refused too. MKT has no entry, so its exits are held only against each other.
test.for<[Partial<Order>, Tpsl, string | undefined]>([
  [{ orderType: 'LMT', lmtPrice: new Decimal(230) }, { stopLoss: at('229'), takeProfit: at('231') }, undefined],
  [{ orderType: 'LMT', lmtPrice: new Decimal(230) }, { stopLoss: at('230') }, 'sell at once what was bought at 230: it belongs below'],
  [{ orderType: 'LMT', lmtPrice: new Decimal(230) }, { takeProfit: at('225') }, 'sell at once what was bought at 230: it belongs above'],
  [{ orderType: 'STP LMT', lmtPrice: new Decimal(230) }, { stopLoss: at('240') }, 'it belongs below'],
  [
    { orderType: 'STP', auxPrice: new Decimal(230), action: 'SELL' },
    { stopLoss: at('220') },
    'buy back at once what was sold at 230: it belongs above',
  ],
  [{ orderType: 'MKT' }, { stopLoss: at('240'), takeProfit: at('220') }, 'the take profit belongs above the stop loss.'],
  [{ orderType: 'MKT', action: 'SELL' }, { stopLoss: at('240'), takeProfit: at('220') }, undefined],
])('%o with the exits %o: %s', ([order, tpsl, problem]) => {
  const found = exitProblem(copyOrder({ action: 'BUY', ...order }), tpsl);
  // The texts above are only parts of the message, and undefined has to be compared by itself.
  if (problem === undefined) expect(found).toBeUndefined();
  else expect(found).toContain(problem);
});

test('a change is held against what it makes of the order, not against what the order was', () => {
  expect(changeProblem(abilities, requestedOrder('STK', 'LMT'), { auxPrice: one })).toMatch(/no stop price/);
  expect(changeProblem(abilities, requestedOrder('STK', 'LMT'), { tif: 'IOC' })).toMatch(/use DAY, GTC/);
  // No row takes STP, before the change or after it: the same problem on both sides isn't blamed
  // on the change.
  expect(changeProblem(abilities, requestedOrder('STK', 'STP', { auxPrice: one }), { auxPrice: new Decimal(2) })).toBeUndefined();
  // With 7 of 10 filled, a total of 7 would leave nothing to fill and is refused, while 8 leaves
  // one.
  const inPart = requestedOrder('STK', 'LMT', { totalQuantity: new Decimal(10), filledQuantity: new Decimal(7) });
  expect(changeProblem(abilities, inPart, { totalQuantity: new Decimal(7) })).toMatch(/^7 of it are filled already/);
  expect(changeProblem(abilities, inPart, { totalQuantity: new Decimal(8) })).toBeUndefined();
  // Without a table only the fields are checked. The take profit at 104 is wrong for a sale at 80
  // and at 85 alike, and the two messages are equal once their numbers are masked.
  const wasOdd = { ...requestedOrder('STK', 'STP', { action: 'SELL', auxPrice: new Decimal(80) }), tpsl: { takeProfit: { price: '104' } } };
  expect(changeProblem(undefined, wasOdd, { auxPrice: new Decimal(85) })).toBeUndefined();
  // The new trailingPercent removes the old auxPrice; if both stayed, the row, which trails by
  // percent only, would refuse the order.
  expect(
    changeProblem(abilities, requestedOrder('CRYPTO', 'TRAIL', { tif: 'GTC', auxPrice: one }), { trailingPercent: one }),
  ).toBeUndefined();
});
