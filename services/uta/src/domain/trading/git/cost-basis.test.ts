import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { CostBook, type CostStep } from './cost-basis.ts';

test('a coin that bears interest between many purchases is reckoned in no time', () => {
  const costBook = new CostBook();
  const contract = { nerithId: 'acct|SOL', symbol: 'SOL', secType: 'CRYPTO' };
  const add = (earliest: number, latest: number, quantity: number, isDifference: boolean) => {
    const step: CostStep = { earliest, latest, direction: 'buy', quantity: new Decimal(quantity), cost: new Decimal(100), isDifference };
    costBook.add(contract, step);
  };
  const began = process.cpuUsage();
  for (let place = 1; place <= 4000; place += 2) {
    add(place, place, 1, false);
    add(place - 0.5, place + 0.5, 0.01, true);
    costBook.get(contract);
  }
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(1000);
  expect(costBook.get(contract)?.qty.toNumber()).toBe(2020);
});
