import { expect, test } from 'vitest';
import { operationByNow, operationFor, type Instrument, type OwnTerms } from './own-operation.ts';

const contract = { nerithId: 'okx|BTC/EUR', secType: 'CRYPTO', symbol: 'BTC' } as Instrument;
const sale: OwnTerms = { action: 'SELL', orderType: 'MKT', totalQuantity: '3', tif: '' };
const long = { side: 'long', quantity: '9' } as const;

test.for([
  ['a part of what is held', sale, long, { action: 'closePosition', contract, quantity: '3' }],
  ['all of it, in the market that he has chosen', { ...sale, totalQuantity: '9.0' }, long, { action: 'closePosition', contract }],
  ['more than is held', { ...sale, totalQuantity: '10' }, long, { action: 'placeOrder' }],
  ['with a limit', { ...sale, orderType: 'LMT', lmtPrice: '5' }, long, { action: 'placeOrder' }],
  ['what is not held', sale, undefined, { action: 'placeOrder' }],
  ['more of a short position', sale, { side: 'short', quantity: '9' }, { action: 'placeOrder' }],
] as const)('the owner sells %s', ([, order, position, operation]) => {
  const asked = operationFor(contract, order, position);
  if (operation.action === 'closePosition') expect(asked).toEqual(operation);
  else expect(asked).toEqual({ action: 'placeOrder', contract, order });
});

test.for([
  ['a bid has filled', { side: 'long', quantity: '12' }, { action: 'closePosition', contract, quantity: '3' }],
  ['a stop has ended it', undefined, { action: 'closePosition', contract }],
  ['it has turned round on his phone', { side: 'short', quantity: '2' }, { action: 'placeOrder', contract, order: sale }],
] as const)('the owner sells all, and while he reads, %s', ([, position, operation]) => {
  const written = operationFor(contract, sale, { side: 'long', quantity: '3' });
  expect(operationByNow(written, contract, sale, position)).toEqual(operation);
});
