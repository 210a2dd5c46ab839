import { expect, test } from 'vitest';
import type { AccountReadings, JsonOperation } from './account-readings.ts';
import { endedPositionsTextOf, endsOthersThanRead } from './ended-positions.ts';
import { readingWith } from './reading.ts';

const contract = { nerithId: 'acct|AAPL', symbol: 'AAPL', secType: 'STK' };
const sale = (totalQuantity: string, ocaGroup = '') => ({
  action: 'placeOrder',
  contract,
  order: { action: 'SELL', orderType: 'MKT', totalQuantity, ocaGroup },
});
const [halves, exits] = [
  [sale('6'), sale('6')],
  [sale('6', 'exits'), sale('6', 'exits')],
];

test.for([
  ['a part was sold, which leaves enough for one of two sales', halves, 12, 10, true],
  ['all was sold', halves, 12, 0, true],
  ['more was bought, which does for both', halves, 10, 12, false],
  ['the position is gone that an order was to turn round', [sale('6')], 4, 0, true],
  ['a part of it was sold', [sale('6')], 4, 2, true],
  ['more was bought, and it only ends a part of that', [sale('6')], 4, 9, false],
  ['a part was sold, and one of two exits ends the other', exits, 12, 6, false],
] as const)('the owner decides anew, or not: %s', ([, operations, read, now, isOther]) => {
  const textFor = (quantity: number) => {
    const positions = quantity === 0 ? [] : [{ contract, side: 'long', quantity: String(quantity) }];
    return endedPositionsTextOf(
      operations as unknown as JsonOperation[],
      readingWith(positions) as unknown as AccountReadings['positions'],
    );
  };
  expect(endsOthersThanRead(textFor(now)!, textFor(read)!)).toBe(isOther);
});
