import { expect, test } from 'vitest';
import type { WebSessionMessage } from '../../../src/workspaces/web-session/web-message.ts';
import { preparedOrders } from './prepared-orders.ts';

const owner: WebSessionMessage = { role: 'user', content: 'Buy two' };
const says = (text: string): WebSessionMessage => ({ role: 'assistant', content: [{ type: 'text', text }] });
const reads = (content: string): WebSessionMessage => ({ role: 'toolResult', toolCallId: '1', toolName: 'Bash', content, isError: false });
const decision = (decisionId: string) => ({ accountId: 'paper', decisionId });

test('an order belongs to the end of the turn that prepared it, and not to one that only looks at the history', () => {
  const [first, second] = [decision('aaaaaaa1'), decision('aaaaaaa2')];
  const [waits, both] = [says('It waits for you.'), says('Both wait for you.')];
  const messages = [
    owner,
    says('I look first.'),
    reads('{"committed":{"hash":"aaaaaaa1"}}'),
    waits,
    owner,
    reads('{"commits":[{"hash":"aaaaaaa1"},{"hash":"bbbbbbbb"}]}'),
    says('Nothing new.'),
    owner,
    reads('{"committed":{"hash":"aaaaaaa2"}}'),
    both,
  ];
  expect([...preparedOrders(messages, [second, first])]).toEqual([
    [waits, [first]],
    [both, [second]],
  ]);
});
