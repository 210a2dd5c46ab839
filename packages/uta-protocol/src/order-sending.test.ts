import { manualClock } from '@corvask/testing/manual-clock.ts';
import { Order } from '@corvask/ibkr/order.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import type { OpenOrder } from './broker.ts';
import { cancelOrder, noteChange, orderIdOf, orderProblem, parseOrderId, sendAfterQuestions, sendOrder } from './order-sending.ts';
import { floorToStep } from './order-steps.ts';

const open = (status: string): OpenOrder => ({ orderId: '1', orderState: { status }, order: new Order(), contract: {} as never });
const placedResult = { success: true, orderId: '1', orderState: { status: 'Submitted' } };
/** A text is the message of an error. */
async function throwIfText<T>(answer: T | string): Promise<T> {
  if (typeof answer === 'string') throw new Error(answer);
  return answer;
}

/** Lets time pass until the answer is there. */
async function advanceUntilAnswered<T>(clock: ReturnType<typeof manualClock>, answer: Promise<T>): Promise<T> {
  const ended = answer.then(
    () => true,
    () => true,
  );
  while (!(await Promise.race([ended, clock.advance(500)]))) if (clock.elapsed() > 60_000) throw new Error('It never ends');
  return answer;
}

test.for([
  ['an answer', placedResult, [], placedResult],
  ['a refusal', 'no money', [], { success: false, error: 'no money' }],
  ['a timeout, and the order is there', 'timed out', [placedResult], placedResult],
  ['a timeout, and the order turns up late', 'timed out', [undefined, 'fails', undefined, placedResult], placedResult],
  ['an answer without an order, and it is there', undefined, [placedResult], placedResult],
  ['a timeout, and the order is not there', 'timed out', [], /lost: timed out/],
  ['a timeout, and nobody can look', 'timed out', ['fails', 'fails'], /lost: timed out/],
  ['a limit, and an earlier copy has arrived', 'too many', [undefined, placedResult], placedResult],
  ['a limit, and it is not there', 'too many', ['fails'], { success: false, error: 'too many', mayTurnUp: true }],
  ['a limit, and it is not there by the first answer after an outage', 'too many', Array(9).fill('fails'), /lost: too many/],
  ['a limit, and nobody can look', 'too many', Array(20).fill('fails'), /lost: too many/],
] as const)('an order that is answered by %s', async ([, answer, found, expected]) => {
  const clock = manualClock();
  const sent: string[] = [];
  const looked: string[] = [];
  const result = advanceUntilAnswered(
    clock,
    sendOrder({
      clock,
      isRefused: (error) => String(error).includes('no money'),
      isTurnedAway: (error) => String(error).includes('too many'),
      send: (clientId) => (sent.push(clientId), throwIfText(answer)),
      find: (clientId) => throwIfText(found[looked.push(clientId) - 1]),
    }),
  );
  if (expected instanceof RegExp) await expect(result).rejects.toMatchObject({ code: 'NETWORK', message: expect.stringMatching(expected) });
  else expect(await result).toEqual(expected);
  expect(sent).toHaveLength(1);
  expect(new Set([...sent, ...looked]).size).toBe(1);
  expect(clock.elapsed()).toBeLessThan(12_000);
});

test.for([
  ['taken', undefined, ['Submitted', 'Cancelled'], { success: true, orderState: { status: 'Cancelled' } }],
  ['refused', 'too late', ['Filled'], { success: false, error: 'too late' }],
  ['lost, but done', 'timed out', ['Submitted', 'Cancelled'], { success: true, orderState: { status: 'Cancelled' } }],
  [
    'lost, and not done',
    'timed out',
    ['Submitted'],
    { success: false, error: expect.stringMatching(/as it was \(Submitted\).*timed out/) },
  ],
] as const)('a cancellation that is %s', async ([, answer, states, expected]) => {
  const clock = manualClock();
  let reads = 0;
  const result = cancelOrder({
    clock,
    isRefused: (error) => String(error).includes('too late'),
    send: () => throwIfText(answer),
    read: async () => open(states[Math.min(reads++, states.length - 1)]!),
  });
  expect(await advanceUntilAnswered(clock, result)).toMatchObject(expected);
});

test('a cancellation whose first request is lost counts as done, whatever is said to the second one', async () => {
  const clock = manualClock();
  const answers = ['timed out', 'too late'];
  const statuses = ['PendingCancel', 'PendingCancel', 'Cancelled'];
  const result = cancelOrder({
    clock,
    isRefused: (error) => String(error).includes('too late'),
    send: () => throwIfText(answers.shift()),
    read: async () => open(statuses.length > 1 ? statuses.shift()! : statuses[0]!),
  });
  expect(await advanceUntilAnswered(clock, result)).toMatchObject({ success: true, orderState: { status: 'Cancelled' } });
});

const sendWithoutQuestion = async () => (noteChange(), placedResult);

test('a question that is lost is asked again while another order goes out, and nothing once its own order has', async () => {
  const clock = manualClock();
  let attempts = 0;
  const act = async () => {
    attempts += 1;
    await sendAfterQuestions({ clock, broker: 'Venue', act: sendWithoutQuestion });
    if (attempts === 1) throw new Error('timed out');
    await sendWithoutQuestion();
    throw new Error('timed out');
  };
  await expect(advanceUntilAnswered(clock, sendAfterQuestions({ clock, broker: 'Venue', act }))).rejects.toThrow('timed out');
  expect(attempts).toBe(2);
});

const steps = {
  priceStep: (price: Decimal) => (price.gte(1) ? '0.01' : '0.0001'),
  quantityStep: '0.001',
  minQuantity: '0.01',
  maxQuantity: '9',
};

test.for([
  [{ lmtPrice: '100.16', totalQuantity: '0.011' }, undefined],
  [{ lmtPrice: '100.161' }, 'The limit price 100.161 is no multiple of 0.01: the nearest is 100.16 or 100.17'],
  [{ lmtPrice: '0.5001' }, undefined],
  [{ auxPrice: '99.999' }, 'The stop price 99.999 is no multiple of 0.01: the nearest is 99.99 or 100'],
  [{ totalQuantity: '0.0105' }, 'The quantity 0.0105 is no multiple of 0.001: the nearest is 0.01 or 0.011'],
  [{ totalQuantity: '0.009' }, 'The quantity 0.009 is below the smallest order of 0.01'],
  [{ totalQuantity: '10' }, 'The quantity 10 is above the largest order of 9'],
] as const)('an order with %o', ([fields, problem]) => {
  const amounts = Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, new Decimal(value)]));
  expect(orderProblem(Object.assign(new Order(), amounts), undefined, steps)).toBe(problem);
});

test('the exits of an order are checked as well, and many digits are not rounded', () => {
  expect(orderProblem(new Order(), { stopLoss: { price: '90', limitPrice: '89.999' } }, steps)).toContain('stop-loss limit price 89.999');
  expect(floorToStep('123456789012345678.12345678', '0.0000001').toFixed()).toBe('123456789012345678.1234567');
});

test.for([
  ['1001@BTC/USDT:USDT', { id: '1001', key: 'BTC/USDT:USDT' }],
  ['7!trigger@a@b!c', { id: '7', kind: 'trigger', key: 'a@b!c' }],
  ['no-such-order', undefined],
  ['@BTC', undefined],
] as const)('the order id %s', ([text, name]) => {
  expect(parseOrderId(text)).toEqual(name);
  if (name !== undefined) expect(orderIdOf(name)).toBe(text);
});
