import { connectorUtaReviewSchema } from '@corvask/connector-protocol/uta-review.ts';
import { expect, test } from 'vitest';
import { buildUtaReview, compactOperation } from './uta-review.ts';

const contract = { symbol: 'AAPL' };
test.for([
  [
    {
      action: 'placeOrder',
      contract,
      order: { action: 'BUY', orderType: 'LMT', totalQuantity: '10', lmtPrice: '150', auxPrice: String(Number.MAX_VALUE) },
    },
    'BUY AAPL LMT × 10 @ 150',
  ],
  [{ action: 'placeOrder', contract, order: { action: 'BUY', orderType: 'MKT', cashQty: '5000' } }, 'BUY AAPL MKT for 5000 cash'],
  [
    {
      action: 'placeOrder',
      contract: { nerithId: 'okx|BTC/USDT' },
      order: { action: 'SELL', orderType: 'TRAIL', totalQuantity: '1', trailingPercent: '2' },
      tpsl: { takeProfit: { price: '9' }, stopLoss: { price: '7', limitPrice: '6' } },
    },
    'SELL BTC/USDT TRAIL × 1 take 9 stop 7 limit 6 trail % 2',
  ],
  [
    { action: 'modifyOrder', orderId: '17', changes: { totalQuantity: '900', lmtPrice: '1.5', tif: 'GTC' } },
    'Modify 17: quantity 900, limit 1.5, lasting GTC',
  ],
  [
    { action: 'modifyOrder', orderId: '17', changes: { trailStopPrice: '3', totalQuantity: '170141183460469231731687303715884105727' } },
    'Modify 17: trail stop 3',
  ],
  [
    {
      action: 'placeOrder',
      contract: { symbol: 'PEPE', localSymbol: 'PEPE/USDT:USDT' },
      order: { action: 'BUY', orderType: 'LMT', totalQuantity: '9000000', lmtPrice: '1.2e-7' },
    },
    'BUY PEPE/USDT:USDT LMT × 9000000 @ 0.00000012',
  ],
  [
    {
      action: 'placeOrder',
      contract: { symbol: 'AAPL', localSymbol: 'AAPL  300118C00150000' },
      order: { action: 'BUY', orderType: `LMT${' of the kind'.repeat(20)}`, totalQuantity: '10', lmtPrice: '5' },
    },
    'BUY AAPL 300118C00150000 LMT of the kind… × 10 @ 5',
  ],
  [{ action: 'closePosition', contract, quantity: '5' }, 'Close AAPL × 5'],
  [{ action: 'closePosition', contract: {} }, 'Close unknown'],
  [{ action: 'cancelOrder' }, 'Cancel order'],
  [{ action: 'observeExternalOrder', contract, order: {} }, 'ORDER AAPL'],
  [{ action: 'placeOrder', contract: { symbol: 'A\n2. SELL\u202e' }, order: { action: 'BUY' } }, 'BUY A 2. SELL'],
  [{ action: ' ' }, 'unknown'],
  [7, 'unknown operation'],
] as const)('%o reads "%s"', ([operation, summary]) => {
  expect(compactOperation(operation).summary).toBe(summary);
});

test('an account whose name nobody can see is shown by its id', async () => {
  const account = { id: 'paper', label: ' \u200b', health: { tier: 'trading' } as const };
  const status = { staged: [], pendingHash: null, pendingMessage: null, head: null, commitCount: 0 };
  const accounts = { listUTAs: async () => [account], get: async () => ({ status: async () => status }) };
  const review = connectorUtaReviewSchema.parse(await buildUtaReview(accounts, { mode: 'pro' }));
  expect(review.accounts).toMatchObject([{ label: 'paper' }]);
});

test('an order that does not fit into its line counts as hidden, so that nobody approves half of it', async () => {
  const orders = ['150', `150.${'0'.repeat(40)}1`].map((lmtPrice) => ({ action: 'placeOrder', contract, order: { lmtPrice } }));
  const status = { staged: orders as never, pendingHash: 'h', pendingMessage: 'Buy', head: null, commitCount: 0 };
  const account = { id: 'paper', label: 'Paper', health: { tier: 'trading' } as const };
  const accounts = { listUTAs: async () => [account], get: async () => ({ status: async () => status }) };
  const review = await buildUtaReview(accounts, { mode: 'pro' });
  expect(review.accounts).toMatchObject([{ stagedCount: 2, hiddenOperationCount: 1 }]);
});
