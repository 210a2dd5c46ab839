import { expect, test } from 'vitest';
import type { Account } from './trading-queries.ts';
import type { IssueWithWorkspace } from './issues/issue-queries.ts';
import type { JsonOrder } from './orders/order-queries.ts';
import { Contract } from '@corvask/ibkr/contract.ts';
import { oversizedExits } from '@corvask/uta-protocol/oversized-exits.ts';
import { accountState, accountTrouble, failedTrouble, oversizedExitTroubles } from './waiting-lines.ts';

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
const elsewhere = 'OKX does not take this key from the address that this computer has now.';

const unnamed = "U1 is a live account: to trade with real money, name it in the account's settings";
const nameIt = 'not connected: its settings have to name the account';

const settings = { label: 'Settings' };
const reconnect = { reconnect: 'a' };

test.each([
  ['a key that never worked', { status: 'offline', disabled: true, lastError }, 'not connected: the broker refuses the key', settings],
  ['a key that was taken back', { status: 'degraded', lastError }, 'not connected: the broker refuses the key', settings],
  ['settings that do not fit', { status: 'offline', disabled: true }, 'not connected: something in its settings is wrong', settings],
  ['silence', { status: 'offline', lastError: 'fetch failed' }, 'does not answer', reconnect],
  ['an account with real money that is not named', { status: 'offline', lastError: unnamed }, nameIt, settings],
  ['another address', { status: 'degraded', lastError: elsewhere }, 'does not take its key from the address of this computer', reconnect],
  ['three calls without an answer', { status: 'degraded', consecutiveFailures: 3 }, 'has not answered lately', reconnect],
  ['two questions without an answer', { failingSince: '2030-01-01' }, 'has not answered lately', reconnect],
  ['two refusals of the key', { failingSince: '2030-01-01', lastError }, 'not connected: the broker refuses the key', settings],
  ['one question without an answer', { consecutiveFailures: 1 }, 'connected', undefined],
  ['a refusal that has passed', { lastError }, 'connected', undefined],
] as const)('%s', (_, health, words, help) => {
  expect(accountState(account(health)).words).toBe(words);
  expect(accountTrouble(account(health))).toMatchObject(help === undefined ? [] : [{ help }]);
});

test('the first page says what to do while the broker’s own program is not running', () => {
  const silence =
    'TWS or IB Gateway does not answer at 127.0.0.1:7497. Start it on this computer, log in, and allow API clients in its settings.';
  const [trouble] = accountTrouble(account({ status: 'offline', lastError: silence }));
  expect(trouble?.about).toBe(`${silence} What you own is still at the broker. Brivora keeps trying.`);
});

const stateAfter = (state: 'blocked' | 'failed', latestTaskId: string) =>
  failedTrouble({ wsId: 'w', id: 'i', title: 'Look', automationHealth: { state, latestTaskId } } as IssueWithWorkspace).state;

test('an Issue that can’t run is one trouble however often it is due, a run that fails is another each time', () => {
  expect(stateAfter('blocked', 'second')).toBe(stateAfter('blocked', 'first'));
  expect(stateAfter('failed', 'second')).not.toBe(stateAfter('failed', 'first'));
});

test('an Issue says whose login or plan keeps it from running', () => {
  const automationHealth = { state: 'failed', message: 'Not logged in' } as const;
  const issue = { wsId: 'w', id: 'i', title: 'Look', agentName: 'Codex', automationHealth } as IssueWithWorkspace;
  expect(failedTrouble(issue).about).toMatch(/^Codex: The agent is not logged in\./);
});

test('a stop and a profit that are left of a position are told as two orders, with what can be done', () => {
  const contract = { symbol: 'AAPL', secType: 'STK', currency: 'USD' };
  const exit = (terms: object) => ({
    order: { contract, order: { action: 'SELL', totalQuantity: '10', ...terms }, opensPosition: false } as JsonOrder,
    totalQuantity: '0',
  });
  const exits = [exit({ orderType: 'STP', auxPrice: '80' }), exit({ orderType: 'LMT', lmtPrice: '120' })];
  expect([exits, exits.slice(1)].flatMap((left) => oversizedExitTroubles({ id: 'a', label: 'Savings' }, left))).toMatchObject([
    { title: '2 orders at Savings sell more than is left for them', about: expect.stringMatching(/Cancel them\.$/) },
    { title: 'An order at Savings sells more than is left for it', about: expect.stringMatching(/Cancel it\.$/) },
  ]);
  const advice = [undefined, true as const].map((keepsQuantity) => {
    const { order } = exit({ orderType: 'TRAIL', auxPrice: '5' });
    const tooLarge = { order: { ...order, ...(keepsQuantity && { keepsQuantity }) }, totalQuantity: '6' };
    return oversizedExitTroubles({ id: 'a', label: 'Savings' }, [tooLarge])[0]?.about.split('. ').at(-1);
  });
  expect(advice).toEqual(['Change its quantity to 6, or cancel it.', 'Cancel it, and place it anew for 6.']);
  const [sale, purchase] = [exits[0]!, exit({ action: 'BUY', orderType: 'STP', auxPrice: '120' })]; // of a short position in another one
  const opening = [sale, purchase].map((one) => ({ ...one, totalQuantity: '10', isToPlaceAnew: true as const }));
  expect(oversizedExitTroubles({ id: 'a', label: 'Savings' }, opening)).toMatchObject([
    {
      title: '2 orders at Savings may open a new position',
      about: expect.stringMatching(/that opens a new position\. Cancel them, and place them anew for 10, which opens none\.$/),
    },
  ]);
});

test('an order that would have to be placed anew beside a second position is placed in the exchange’s app', () => {
  const contract = { symbol: 'BTC', secType: 'CRYPTO_PERP', currency: 'USDT' };
  const order = { contract, order: { action: 'SELL', orderType: 'MIT', totalQuantity: '5', auxPrice: '95' } } as JsonOrder;
  const sized = { order, totalQuantity: '3', isToPlaceAnew: true, marginApart: 'cross' } as const;
  expect(oversizedExitTroubles({ id: 'a', label: 'OKX' }, [sized])[0]?.about).toMatch(
    /Orders on cross margin end only what you hold on that\. .* anew for 3 in the exchange’s app, as reduce-only\.$/,
  );
});

test('an order from a broker’s app that finds nothing to end may be there to open a position, and then it may stay', () => {
  const contract = { symbol: 'SOL/USDT:USDT', secType: 'CRYPTO_PERP', currency: 'USDT' };
  const order = { contract, order: { action: 'SELL', orderType: 'STP', totalQuantity: '2', auxPrice: '130' } } as JsonOrder;
  expect(oversizedExitTroubles({ id: 'a', label: 'OKX' }, oversizedExits([order], []))).toMatchObject([
    { title: 'An order at OKX may open a short position', about: expect.stringMatching(/Cancel it, unless you want that\.$/) },
  ]);
});

test('of two stops that are each for all that is held, either may be what is left of an earlier position', () => {
  const contract = Object.assign(new Contract(), {
    symbol: 'SOL/USDT:USDT',
    secType: 'CRYPTO_PERP',
    currency: 'USDT',
    nerithId: 'okx|SOL',
  });
  const stops = ['90', '80'].map((auxPrice) => ({ contract, order: { action: 'SELL', orderType: 'STP', totalQuantity: '5', auxPrice } }));
  const tooLarge = oversizedExits(stops as JsonOrder[], [{ contract, side: 'long', quantity: '5' }]);
  const [trouble] = oversizedExitTroubles({ id: 'a', label: 'OKX' }, tooLarge);
  expect(trouble?.about).toMatch(/falls to 80\b.* Cancel it, or the one that the price comes to first\.$/);
});
