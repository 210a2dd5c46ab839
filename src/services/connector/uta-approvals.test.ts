import { systemClock } from '@corvask/base/clock.ts';
import type { ConnectorUtaReview } from '@corvask/connector-protocol/uta-review.ts';
import { Contract } from '@corvask/ibkr/contract.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { tradingAgent } from '#test/trading-agent.ts';
import { createUtaRequests } from './uta-approvals.ts';

const close = ['closePosition', {}] as const;
const partialClose = ['closePosition', { qty: '2' }] as const;
const sale = ['placeOrder', { action: 'SELL', orderType: 'MKT', totalQuantity: '5' }] as const;

test.for([
  ['a close that sells more by now', close, 500, { reason: 'conflict' }],
  ['a partial close of what has turned round', partialClose, -5, { reason: 'conflict' }],
  ['a partial close of what has grown', partialClose, 500, { result: { kind: 'pushed' } }],
  ['a sale of what a stop has sold', sale, 0, { reason: 'conflict' }],
  ['a close of what an order sells bit by bit', close, 3, { result: { kind: 'pushed' } }],
] as const)('%s', async ([, [tool, order], later, answer]) => {
  await using agent = await tradingAgent();
  const hold = (quantity: number) => {
    const contract = Object.assign(new Contract(), { symbol: 'AAPL', secType: 'STK', currency: 'USD', nerithId: 'paper|AAPL' });
    const side = quantity < 0 ? 'short' : 'long';
    const position = { contract, side, quantity: new Decimal(Math.abs(quantity)), avgCost: '100', marketPrice: '100' } as const;
    agent.broker().setPositions(quantity === 0 ? [] : [position]);
  };
  const answers: { review?: ConnectorUtaReview }[] = [];
  const tell = async (one: object) => void answers.push(one);
  const request = createUtaRequests({
    accounts: agent.client,
    tradingModePolicy: async () => ({ mode: 'pro' }),
    client: { presentUta: tell, failUta: tell },
    clock: systemClock,
    warn: () => undefined,
  });
  const ids = { requestId: 'r', connectorId: 'telegram', createdAt: new Date().toISOString() };

  hold(5);
  await agent.call(tool, { nerithId: 'paper|AAPL', ...order, commitMessage: 'Exit' });
  await request({ ...ids, action: 'review' });
  const { pendingHash, endedPositionsText } = answers[0]!.review!.accounts[0]!;
  hold(later);
  await request({ ...ids, action: 'push', utaId: 'paper', pendingHash: pendingHash!, endedPositionsText });
  expect(answers[1]).toMatchObject(answer);
  expect(agent.broker().callCount('placeOrder')).toBe('result' in answer ? 1 : 0);
});
