/*
 * Drives the chat decisions against a test trading agent and collects in one list what the owner
 * would be sent, results and refusals alike. The first test repeats a single push through a lost
 * answer, a silent broker and a restart. The others read a review, change the quote, the remarks
 * or the position, and then push what was read, to see which changes stop the order.
 */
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

test('a chat that was told that nobody knows what came of an order is told once that is known', async () => {
  let isListed = false;
  await using agent = await tradingAgent({ accounts: { paper: { findSentOrder: async () => (isListed ? ['mock-ord-1'] : []) } } });
  const broker = agent.broker();
  const place = broker.placeOrder.bind(broker);
  // The order does reach the broker before its answer is reported lost, so there is something to
  // find later.
  broker.placeOrder = async (...order) => {
    await place(...order);
    return { success: false, error: 'No answer', wasLost: true };
  };
  const answers: { result?: { message: string } }[] = [];
  const tell = async (one: object) => void answers.push(one);
  let [isStarting, isSilent] = [false, false];
  let passedMs = 0;
  // Each start has its own set of requests with an unknown outcome, so calling it again acts as a
  // restart that forgets them.
  const start = () =>
    createUtaRequests({
      accounts: {
        listUTAs: () => agent.client.listUTAs(),
        async get(id) {
          if (isStarting) throw new Error('connect ECONNREFUSED');
          const account = await agent.client.get(id);
          // A sync that never settles would hold up the look for the outcome, were that not
          // limited to 1000 ms for a request already known as unknown.
          if (account && isSilent) account.sync = () => new Promise(() => undefined);
          return account;
        },
      },
      tradingModePolicy: async () => ({ mode: 'pro' }),
      client: { presentUta: tell, failUta: tell },
      clock: { ...systemClock, now: () => Date.now() + passedMs },
      warn: () => undefined,
    });
  let request = start();
  const order = { nerithId: 'paper|AAPL', action: 'BUY', orderType: 'MKT', totalQuantity: '5', commitMessage: 'Entry' };
  const { committed } = await agent.call('placeOrder', order);
  const ids = { requestId: 'r', connectorId: 'telegram', createdAt: new Date().toISOString() };
  const push = () => request({ ...ids, action: 'push', utaId: 'paper', pendingHash: committed.hash, endedPositionsText: '' });
  // The first push sends the order and tells the owner that its outcome is unknown. The second
  // finds the commit no longer waiting, looks up its outcome instead of sending again, and stays
  // quiet because nothing new is known.
  expect([await push(), await push(), answers.length]).toEqual(['later', 'later', 1]);
  expect(answers[0]?.result?.message).toMatch(/Nobody knows yet whether it was sent/);
  isSilent = true;
  const askedAt = performance.now();
  expect(await push()).toBe('later');
  expect(performance.now() - askedAt).toBeLessThan(5000); // the owner's other requests wait for it
  isSilent = false;
  // Both services start anew, and the trading service answers later.
  [request, isStarting, passedMs] = [start(), true, 120_000];
  // The new start no longer knows this request, so the refused connection counts as a failed
  // delivery. At two minutes the request has expired but is within the hour for results, so it is
  // kept for later without a message that it failed.
  expect([await push(), answers.length]).toEqual(['later', 1]);
  [isStarting, isListed] = [false, true];
  // The outcome is looked up before the check for expiry, so even a request this old gets its
  // result.
  expect(await push()).toBe(true);
  expect(answers.slice(1)).toMatchObject([{ result: { message: expect.stringMatching(/\nBought 5 AAPL at 100/) } }]);
});

function requestsTo(agent: Awaited<ReturnType<typeof tradingAgent>>) {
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
  /** Reads what waits, and gives the push of that. */
  const ask = async () => {
    await request({ ...ids, action: 'review' });
    const { pendingHash, endedPositionsText, remarks = [] } = answers.at(-1)!.review!.accounts[0]!;
    const fields = { ...ids, action: 'push', utaId: 'paper', pendingHash: pendingHash!, endedPositionsText } as const;
    // The hash and remarks stay those of the review, whatever changes before the push; readThen
    // alters what the owner is taken to have read.
    return (readThen = (remark: string) => remark) => request({ ...fields, remarks: remarks.map(readThen) });
  };
  return { answers, ask };
}

test('a push sends nothing while there is more to mind than he has read, unless only the numbers are others', async () => {
  await using agent = await tradingAgent();
  const { answers, ask } = requestsTo(agent);
  // A limit of 99 against a quote of 80 is 23.75% worse, which the remark rounds to 23.8%.
  agent.broker().setQuote('AAPL', 80);
  const order = { nerithId: 'paper|AAPL', action: 'BUY', orderType: 'LMT', lmtPrice: '99', totalQuantity: '1', commitMessage: 'Entry' };
  await agent.call('placeOrder', order);
  const push = await ask();
  // With that warning replaced, the current one has no match among the remarks read. The push
  // stops before it reaches the account, so the same commit can be pushed again below.
  await push((remark) => (remark.startsWith('The limit is 23.8% worse') ? 'Up to 99.00 USD' : remark));
  expect(answers.at(-1)).toMatchObject({ result: { kind: 'error', message: expect.stringContaining('more to mind') } });
  // Remarks are compared without their numbers, so 12% still matches 23.8%.
  await push((remark) => remark.replace('23.8%', '12%'));
  expect(answers.at(-1)).toMatchObject({ result: { kind: 'pushed' } });
});

// The review is read while 5 shares are held; the number is what is held at the push. A full close
// may shrink from 5 to 3 but not grow to 500. A partial close of 2 stands at 500 but not at -5,
// where the position is short.
test.for([
  ['a close that sells more by now', close, 500, { reason: 'conflict' }],
  ['a partial close of what has turned round', partialClose, -5, { reason: 'conflict' }],
  ['a partial close of what has grown', partialClose, 500, { result: { kind: 'pushed' } }],
  ['a sale of what a stop has sold', sale, 0, { reason: 'conflict' }],
  ['a close of what an order sells bit by bit', close, 3, { result: { kind: 'pushed' } }],
] as const)('%s', async ([, [tool, order], later, answer]) => {
  await using agent = await tradingAgent();
  // A negative quantity makes a short position of that size, and zero leaves no position at all.
  const hold = (quantity: number) => {
    const contract = Object.assign(new Contract(), { symbol: 'AAPL', secType: 'STK', currency: 'USD', nerithId: 'paper|AAPL' });
    const side = quantity < 0 ? 'short' : 'long';
    const position = { contract, side, quantity: new Decimal(Math.abs(quantity)), avgCost: '100', marketPrice: '100' } as const;
    agent.broker().setPositions(quantity === 0 ? [] : [position]);
  };
  const { answers, ask } = requestsTo(agent);
  hold(5);
  await agent.call(tool, { nerithId: 'paper|AAPL', ...order, commitMessage: 'Exit' });
  const push = await ask();
  hold(later);
  await push();
  // The review is answers[0], so the push's own answer comes second: a refusal carries a reason, a
  // finished push a result.
  expect(answers[1]).toMatchObject(answer);
  expect(agent.broker().callCount('placeOrder')).toBe('result' in answer ? 1 : 0);
});
