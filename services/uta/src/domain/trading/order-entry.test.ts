import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { PlaceOrderParams } from '@corvask/uta-protocol/order-params.ts';
import { expect, test } from 'vitest';
import { readClosePosition, readModifyOrder, readPlaceOrder } from './order-entry.ts';

const base: PlaceOrderParams = { nerithId: 'a|AAPL', action: 'BUY', orderType: 'MKT' };
const limit = { orderType: 'LMT', totalQuantity: '1', lmtPrice: '5' };
const trail = { orderType: 'TRAIL', totalQuantity: 1 };

test.for<[Partial<PlaceOrderParams>, string]>([
  [{ totalQuantity: 1, cashQty: '5' }, 'placeOrder (MKT): totalQuantity and cashQty are mutually exclusive — provide exactly one.'],
  [{ totalQuantity: '' }, 'placeOrder (MKT): requires totalQuantity (shares) or cashQty (notional).'],
  [
    { ...limit, totalQuantity: null, cashQty: 5 },
    'placeOrder (LMT): cashQty (notional) is only supported for MKT orders — use totalQuantity.',
  ],
  [{ orderType: 'mkt' }, 'placeOrder (mkt): requires totalQuantity.'],
  [{ ...limit, lmtPrice: '' }, 'placeOrder (LMT): requires lmtPrice.'],
  [{ ...limit, orderType: 'STP' }, 'placeOrder (STP): requires auxPrice (stop trigger price).'],
  [{ ...limit, orderType: 'STP LMT' }, 'placeOrder (STP LMT): requires auxPrice (stop trigger price).'],
  [{ orderType: 'STP LMT', totalQuantity: 1, auxPrice: 2 }, 'placeOrder (STP LMT): requires lmtPrice.'],
  [
    { ...trail, auxPrice: 1, trailingPercent: 1 },
    'placeOrder (TRAIL): auxPrice and trailingPercent are mutually exclusive — provide exactly one.',
  ],
  [trail, 'placeOrder (TRAIL): requires auxPrice (trailing offset) or trailingPercent.'],
  [{ ...trail, orderType: 'TRAIL LIMIT', auxPrice: 1 }, 'placeOrder (TRAIL LIMIT): requires lmtPrice.'],
  [{ totalQuantity: 1, lmtPrice: 5 }, 'placeOrder (MKT): an order of type MKT has no limit price'],
  [{ ...limit, auxPrice: 5 }, 'placeOrder (LMT): an order of type LMT has no stop price'],
  [{ ...limit, trailingPercent: 5 }, 'placeOrder (LMT): an order of type LMT does not trail'],
  [{ ...limit, goodTillDate: '20300101' }, 'placeOrder (LMT): only an order with the time in force "GTD" ends'],
  [{ ...limit, tif: 'GTD' }, 'placeOrder (LMT): the time in force "GTD" requires a goodTillDate'],
  [{ totalQuantity: 0 }, 'placeOrder (MKT): totalQuantity must be greater than 0.'],
  [{ cashQty: '-5' }, 'placeOrder (MKT): cashQty must be greater than 0.'],
  [{ totalQuantity: '0x1F' }, '[DecimalError] Invalid argument: 0x1F'],
  [{ totalQuantity: 'Infinity' }, '[DecimalError] Invalid argument: Infinity'],
  [{ ...limit, lmtPrice: Number.NaN }, 'lmtPrice'],
  [{ ...limit, takeProfit: { price: 'NaN' } }, '[DecimalError] Invalid argument: NaN'],
  [{ ...limit, parentId: 'order-7' }, 'placeOrder (LMT): parentId must be a whole number.'],
  [{ ...limit, action: 'buy' as 'BUY' }, 'action'],
  [{ ...limit, nerithId: undefined as unknown as string }, 'nerithId'],
])('%o is refused: %s', ([params, message]) => {
  expect(() => readPlaceOrder({ ...base, ...params })).toThrow(message);
});

test.for<[Partial<PlaceOrderParams>, object]>([
  [{ cashQty: 5 }, { cashQty: '5', tif: 'DAY', parentId: 0, outsideRth: false }],
  [
    { orderType: 'MOC', totalQuantity: '1.10' },
    { totalQuantity: '1.1', orderType: 'MOC' },
  ],
  [
    { ...limit, orderType: 'STP LMT', lmtPrice: 0, auxPrice: '-1', parentId: '12', tif: 'GTC' },
    { lmtPrice: '0', auxPrice: '-1', parentId: 12, tif: 'GTC' },
  ],
  [{ ...trail, trailingPercent: '0.5' }, { trailingPercent: '0.5' }],
])('%o becomes an order', ([params, fields]) => {
  const { order } = readPlaceOrder({ ...base, ...params });
  expect(JSON.parse(JSON.stringify(order))).toMatchObject(fields);
  expect(isSetDecimal(order.trailStopPrice)).toBe(false);
});

test('exits go along with the order', () => {
  const stopLoss = { price: 4, limitPrice: '' };
  expect(readPlaceOrder({ ...base, ...limit, takeProfit: { price: '7.50' }, stopLoss })).toMatchObject({
    tpsl: { takeProfit: { price: '7.5' }, stopLoss: { price: '4' } },
  });
  expect(readPlaceOrder({ ...base, ...limit })).not.toHaveProperty('tpsl');
});

test('a change holds only what was given', () => {
  const { changes } = readModifyOrder({ orderId: '7', lmtPrice: 5, tif: '' });
  expect(JSON.stringify(changes)).toBe('{"lmtPrice":"5"}');
});

test.for(['', null, 0])('a change to a quantity of %o is refused', (totalQuantity) => {
  expect(() => readModifyOrder({ orderId: '7', totalQuantity })).toThrow('modifyOrder: totalQuantity must be greater than 0.');
});

test.for(['', null, '0', -1, 'NaN', 'all'])('a close of %o is refused', (qty) => {
  expect(() => readClosePosition({ nerithId: 'a|AAPL', qty })).toThrow('closePosition: qty must be a positive finite number.');
});
