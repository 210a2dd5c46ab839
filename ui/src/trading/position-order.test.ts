import { expect, test } from 'vitest';
import type { JsonPosition } from '../trading-queries.ts';
import { accountShare, openGains, sortedPositions, type PositionOrder } from './position-order.ts';

const position = (symbol: string, currency: string, marketValue: string, unrealizedPnL: string, more: Partial<JsonPosition> = {}) =>
  ({
    contract: { symbol, localSymbol: symbol },
    currency,
    side: 'long',
    quantity: '1',
    avgCost: '1',
    marketPrice: marketValue,
    marketValue,
    unrealizedPnL,
    ...more,
  }) as JsonPosition;

const positions = [
  position('SAP', 'EUR', '90', '-10'),
  position('TOYOTA', 'JPY', '9000', '100'),
  position('GONE', 'USD', '0', '0', { priceStatus: 'unknown' }),
  position('AAPL', 'USD', '100', '5'),
  position('SHELL', 'GBP', '500', '1'),
  position('COIN', 'USD', '50', '-99', { hasUnknownGain: true }),
];

test.for<[PositionOrder, string]>([
  [{ by: 'value', isRising: false }, 'SAP AAPL TOYOTA COIN GONE SHELL'],
  [{ by: 'value', isRising: true }, 'COIN TOYOTA AAPL SAP GONE SHELL'],
  [{ by: 'gain', isRising: true }, 'SAP TOYOTA AAPL GONE SHELL COIN'],
  [{ by: 'name', isRising: true }, 'AAPL COIN GONE SAP SHELL TOYOTA'],
])('positions by %o, with no price, rate or cost for one each', ([order, expected]) => {
  expect(sortedPositions(positions, order, { EUR: 1.2, JPY: 0.01 }).map(({ contract }) => contract.symbol)).toEqual(expected.split(' '));
});

test.for([
  ['EUR', { EUR: 1.25 }, 0.5],
  ['USD', { EUR: 1.25 }, 0.4],
  ['USD', {}, undefined],
  ['EUR', {}, 0.5],
] as const)('500 %s with the rates %j are a share of 1000 euros', ([currency, rates, share]) =>
  expect(accountShare('500', currency, { netLiquidation: '1000', baseCurrency: 'EUR' }, rates)).toEqual(share),
);

test('open gains of derivatives are in the cash, whether or not the others are known', () => {
  const future = (currency: string, gain: string) =>
    position('ES', currency, '90', gain, { contract: { secType: 'FUT' } as JsonPosition['contract'] });
  const coins = position('COIN', 'USD', '50', '7', { contract: { secType: 'CRYPTO' } as JsonPosition['contract'], hasUnknownGain: true });
  expect(openGains([future('USD', '30'), future('EUR', '-10'), coins], 'USD', { EUR: 1.5 })).toEqual({ inCash: 15, others: 7 });
});
