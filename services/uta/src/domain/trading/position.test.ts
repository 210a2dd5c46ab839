import { Contract } from '@corvask/ibkr/contract.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { aggregateAccountFromPositions, buildPosition, derivePositionMath } from './position.ts';

test.for([
  ['long', undefined, '220', '20'],
  ['short', '', '220', '-20'],
  ['long', '0', '220', '20'],
  ['short', '100', '22000', '-2000'],
] as const)('2 units %s with multiplier %o, bought at 100 and now at 110', ([side, multiplier, marketValue, unrealizedPnL]) => {
  const input = { quantity: new Decimal(2), marketPrice: '110', avgCost: '100', multiplier, side };
  expect(derivePositionMath(input)).toEqual({ marketValue, unrealizedPnL });
});

test('what a short position is worth comes off the account', () => {
  const { netLiquidation, totalMarketValue } = aggregateAccountFromPositions('1000', [{ side: 'short', marketValue: '220' }]);
  expect([netLiquidation.toString(), totalMarketValue.toString()]).toEqual(['780', '-220']);
});

const holding = (fields: Partial<Contract>) => ({
  contract: Object.assign(new Contract(), { symbol: 'AAPL', ...fields }),
  currency: 'USD',
  side: 'long' as const,
  quantity: new Decimal(1),
  avgCost: '2',
  marketPrice: '3',
  realizedPnL: '0',
});

test('an option is never valued as if it were one share', () => {
  for (const multiplier of ['', '1']) {
    expect(() => buildPosition(holding({ secType: 'OPT', multiplier }))).toThrow(`buildPosition: OPT AAPL has multiplier='1' — upstream`);
  }
  expect(buildPosition({ ...holding({ secType: 'OPT' }), multiplier: '100' })).toMatchObject({ marketValue: '300', multiplier: '100' });
});

test('values that the broker gives are kept, missing ones are worked out', () => {
  expect(buildPosition({ ...holding({}), marketValue: '7' })).toMatchObject({ marketValue: '7', unrealizedPnL: '1', multiplier: '1' });
});
