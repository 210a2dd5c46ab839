import { expect, test } from 'vitest';
import type { Account } from './trading-queries.ts';
import { accountState, accountTrouble } from './waiting-lines.ts';

const healthy = {
  status: 'healthy',
  reach: 'readable',
  tier: 'trading',
  consecutiveFailures: 0,
  recovering: false,
  connecting: false,
} as const;
const account = (health: Partial<Account['health']>) =>
  ({ id: 'a', label: 'Savings', health: { ...healthy, disabled: false, ...health } }) as Account;
const lastError = 'Alpaca refuses the key: forbidden';

test.each([
  ['a key that never worked', { status: 'offline', disabled: true, lastError }, 'not connected: the broker refuses the key', 'settings'],
  ['a key that was taken back', { status: 'degraded', lastError }, 'not connected: the broker refuses the key', 'settings'],
  ['settings that do not fit', { status: 'offline', disabled: true }, 'not connected: something in its settings is wrong', 'settings'],
  ['silence', { status: 'offline', lastError: 'fetch failed' }, 'does not answer', 'reconnect'],
  ['a refusal that has passed', { lastError }, 'connected', undefined],
] as const)('%s', (_, health, words, help) => {
  expect(accountState(account(health))).toMatchObject({ words, ...(help && { help }) });
  expect(accountTrouble(account(health))).toHaveLength(help === undefined ? 0 : 1);
});
