import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { lastTradingDay } from '@corvask/uta-protocol/market-hours.ts';
import { expect } from 'vitest';
import { tradingAuthor } from '#src/core/inbox-origin.ts';
import { createInboxStore } from '#src/core/inbox-store.ts';
import { titleFromId } from '#src/workspaces/issues/issue-title.ts';
import { recordedLogger } from '../recorded-logger.ts';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

/** What has happened, on any day of the week. */
const newsTitle = /^Since (?:yesterday|Friday)$/;

browserTest('new reports are one thing that waits, and those of one conversation one line', async () => {
  await using home = await tempHome();
  const inbox = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  const report = (body: string, resumeId: string) =>
    inbox.append({ workspaceId: 'ws', body, origin: { kind: 'headless', agent: 'claude', resumeId } });
  await report('# Rates', 'calm-fox');
  for (const body of ['# First', '# Second', '# Third']) await report(body, 'busy-bee');
  await inbox.append({ ...tradingAuthor, body: 'A written option can cost more than planned' });
  await using owner = await openInterface({ home: home.root });
  await owner.system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Practice' });
  const page = await owner.open('/');
  const waiting = page.getByRole('region', { name: 'Waiting for you' });
  await waiting.getByText('5 new reports').click();
  expect(await waiting.locator('.count').textContent()).toBe('1');
  await waiting.getByRole('link', { name: 'Rates' }).waitFor();
  expect(await waiting.getByRole('link', { name: 'First' }).isVisible()).toBe(false);
  await waiting.getByText('and 2 more of one conversation').click();
  await waiting.getByRole('link', { name: 'First' }).waitFor();
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'overview');
  for (const { id } of (await inbox.read()).entries) await owner.system.put(`/api/inbox/${id}/read`, {});
  // That nothing waits is said once trading has answered, and knows what has happened while the computer slept.
  const answer = Promise.withResolvers<void>();
  let isBehind = true;
  await page.route('**/trading/wallets?*', async (route) => {
    await answer.promise;
    const response = await route.fetch();
    const { wallets } = (await response.json()) as { wallets: Record<string, object> };
    const told = Object.entries(wallets).map(([id, wallet]) => [id, { ...wallet, ...(isBehind && { isBehind }) }]);
    await route.fulfill({ response, json: { wallets: Object.fromEntries(told) } });
  });
  await page.reload();
  await page.getByText('Nobody is at work').waitFor();
  expect(await page.getByText('Nothing waits for you').count()).toBe(0);
  answer.resolve();
  await page.getByText('Practice is being read again').waitFor();
  await page.getByText('Nothing so far').waitFor();
  await pictured(page, 'overview-behind');
  expect(await page.getByText(/Nothing waits for you|all accounts answer/).count()).toBe(0);
  isBehind = false;
  await page.getByText('Nothing waits for you').waitFor();
  await page.getByRole('article', { name: 'The newest report' }).getByRole('heading', { name: 'Third' }).waitFor();
  await page.getByText('Report, read').first().waitFor();
  expect(await page.getByText('A written option').count()).toBe(0); // that may be over by now
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'overview-calm');
  expect(owner.problems).toEqual([]);
});

const happened = (hash: string, operation: string, outcome: string) => {
  const timestamp = new Date(Date.now() - 3_600_000).toISOString();
  return { hash, message: '', timestamp, operations: [operation], outcomes: [outcome], isNews: true };
};

const stopFor = (size: string) => `Sell ${size} (share, USD) once the price falls to 80 USD, then at 79 USD or more → waits at the broker`;

browserTest('nobody reads that nothing waits while a position has no stop that works', async () => {
  await using owner = await openInterface();
  const { id } = (await owner.system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Practice' })).body as {
    id: string;
  };
  const page = await owner.open('/market');
  const refused = [
    happened('one', stopFor('10 KO'), 'stopPassed'),
    happened('another', stopFor('5 IBM'), 'stopPassed'),
    happened('two', 'Your KO call 90 2027-01-15 is gone → Probably assigned by the broker', 'positionChanged'),
  ];
  await page.route('**/trading/wallets?*', async (route) => {
    const response = await route.fetch();
    const { wallets } = (await response.json()) as { wallets: Record<string, object> };
    await route.fulfill({ response, json: { wallets: { ...wallets, [id]: { ...wallets[id], refused } } } });
  });
  await page.goto('/');
  const cardOf = (name: string | RegExp) => page.getByRole('region', { name, exact: true });
  await cardOf('What is wrong').getByText('The price has passed a stop and its limit: Sell 10 KO').waitFor();
  await cardOf(newsTitle).getByText('is gone').waitFor();
  expect(await page.getByText(/Nothing waits for you|The price has passed/).count()).toBe(2);
  expect(await page.getByText('the price has passed a stop and its limit', { exact: true }).count()).toBe(1); // beside the title
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'overview-stop');
  // The report of what has just happened is on its way.
  const liquidated = happened('three', 'Your KO perpetual is gone → Probably liquidated by the exchange', 'positionChanged');
  refused.splice(0, refused.length, { ...liquidated, timestamp: new Date().toISOString() });
  await cardOf(newsTitle).getByText('Probably liquidated').waitFor();
  expect(await page.getByText('Nothing waits for you').count()).toBe(0);
  refused.length = 0;
  await page.getByText('Nothing waits for you').waitFor();
  expect(owner.problems).toEqual([]);
});

browserTest('the line of worth ends at its right edge, also on a device whose clock is behind', async () => {
  await using owner = await openInterface();
  const { id } = (await owner.system.post('/api/trading/config/uta', { presetId: 'mock-simulator' })).body as { id: string };
  const page = await owner.open('/market');
  const now = Date.now();
  await page.clock.install({ time: now - 3_600_000 });
  const points = [7_200_000, 60_000].map((ago) => ({ timestamp: new Date(now - ago), equity: '1', accounts: { [id]: '1' } }));
  await page.route('**/api/trading/snapshots/equity-curve?*', async (route) =>
    route.fulfill({ response: await route.fetch(), json: { points, lastWorths: {} } }),
  );
  for (const path of ['/', '/portfolio']) {
    await page.goto(path);
    const line = (await page.locator('.curve .stroke').getAttribute('d')) ?? '';
    expect(line.match(/[\d.]+(?= )/g)?.map(Number)).toEqual([0, expect.closeTo(992, -1), 1000]);
  }
});

const run = (issueId: string, minutesAgo: number, fields: object = { status: 'done', finding: 'Nothing new' }) => {
  const startedAt = Date.now() - minutesAgo * 60_000;
  const issueTitle = titleFromId(issueId);
  return {
    taskId: `${issueId} ${minutesAgo}`,
    startedAt,
    finishedAt: startedAt,
    trigger: { workspaceId: 'ws', issueId },
    issueTitle,
    ...fields,
  };
};

browserTest('an Issue that ran all night is one line, and what failed is told beside it', async () => {
  await using owner = await openInterface();
  await owner.system.post('/api/trading/config/uta', { presetId: 'mock-simulator' }); // past the welcome
  const page = await owner.open('/market');
  const minutesOfNews = (Date.now() - new Date(lastTradingDay(Date.now())).setHours(0, 0, 0, 0)) / 60_000;
  const tasks = [
    ...Array.from({ length: 96 }, (_, index) => run('watch-the-price', 15 * index + 1)),
    ...Array.from({ length: 96 }, (_, index) => run('watch-the-price', minutesOfNews + 15 * index + 1)) /* before that */,
    run('morning-report', 300, { status: 'failed' }),
    run('early-report', minutesOfNews - 1),
    run('weekly', 700),
    run('old', minutesOfNews + 100),
  ];
  await page.route('**/api/headless?issues=1*', (route) => route.fulfill({ json: { tasks, page: { nextCursor: null } } }));
  const automationHealth = { state: 'failed', message: 'Not logged in' };
  const issues = ['One', 'Two', 'Three'].map((title) => ({
    id: title,
    title,
    status: 'todo',
    assignee: '@new-each-run',
    automationHealth,
  }));
  await page.route('**/api/issues?open=1', (route) => route.fulfill({ json: { workspaces: [{ wsId: 'ws', tag: 'ws', issues }] } }));
  await page.goto('/');
  await page.getByText('One and 2 more Issues').click();
  await page.getByRole('link', { name: 'Three' }).waitFor();
  expect(await faultsOf(page)).toEqual([]);
  const day = page
    .getByRole('region', { name: newsTitle })
    .or(page.locator('section', { hasText: /Since (?:yesterday|Friday)/ }))
    .last();
  await day.getByText('Ran 96 times · last: Nothing new').waitFor();
  await day.getByText(/^Failed · /).waitFor();
  await day.getByText('Early report').waitFor();
  expect(await day.getByRole('listitem').count()).toBe(4);
  await pictured(page, 'night');
  expect(owner.problems).toEqual([]);
});

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();

const trade = (symbol: string, heard: number, filled = heard) => ({
  timestamp: hoursAgo(heard),
  filledAt: hoursAgo(filled),
  contract: { symbol, currency: 'USD' },
  side: 'SELL',
  quantity: '1',
  price: '9',
  value: '9',
  source: 'order',
  commitHash: symbol,
});

browserTest('trades stand in the order of the times that are shown, also those of which trading heard late', async () => {
  await using owner = await openInterface();
  await owner.system.post('/api/trading/config/uta', { presetId: 'mock-simulator' });
  const page = await owner.open('/market');
  const closedHere = { ...trade('GONE', 2), source: 'reconcile' }; // and opened elsewhere, which is no news
  const trades = [trade('LATE', 0.1, 4), trade('PAST', 0.2, 72), trade('NEWS', 1), closedHere];
  await page.route('**/trade-history?*', (route) => route.fulfill({ json: { trades } }));
  await page.goto('/');
  await page.getByRole('button', { name: 'More' }).click();
  const lines = page.getByRole('link', { name: /^Sold 1 / });
  await eventually(async () => expect((await lines.allTextContents()).map((line) => line.split(' ')[2])).toEqual(['NEWS', 'LATE', 'PAST']));
  expect(await page.getByText('GONE').count()).toBe(0);
  await lines.first().click();
  const rows = page.getByRole('region', { name: 'Trades' }).getByRole('rowheader');
  await eventually(async () =>
    expect((await rows.allTextContents()).map((row) => /[A-Z]{4}/.exec(row)?.[0])).toEqual(['NEWS', 'GONE', 'LATE', 'PAST']),
  );
  expect(owner.problems).toEqual([]);
});

browserTest('the owner is told what became of an order although the run that proposed it has failed', async () => {
  await using owner = await openInterface();
  const { system } = owner;
  const { id } = (await system.post('/api/trading/config/uta', { presetId: 'mock-simulator' })).body as { id: string };
  const wallet = `/api/trading/uta/${id}/wallet`;
  const order = { nerithId: `${id}|AAPL`, action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '50' };
  await eventually(async () => expect((await system.post(`${wallet}/stage-place-order`, order)).status).toBe(200));
  const { hash } = (await system.post(`${wallet}/commit`, { message: 'Buy one' })).body as { hash: string };
  const page = await owner.open('/market');
  const automationHealth = { state: 'failed', message: 'Not logged in', decisions: [{ accountId: id, decisionId: hash }] };
  const issue = { id: 'morning', title: 'Morning', status: 'todo', assignee: '@new-each-run', automationHealth };
  await page.route('**/api/issues?open=1', (route) =>
    route.fulfill({ json: { workspaces: [{ wsId: 'ws', tag: 'ws', issues: [issue] }] } }),
  );
  await Promise.all([page.waitForResponse('**/wallet/log?hash=*'), page.goto('/')]); // what the run has ordered
  const reject = page.getByRole('button', { name: 'Reject' });
  await reject.click({ trial: true }); // it rests for a moment when the pointer comes into the window
  await reject.click();
  await page.getByRole('status').getByText('You rejected it').waitFor();
  expect(owner.problems).toEqual([]);
});

browserTest('where an agent has said that an order waits, the owner reads what became of it', async () => {
  await using owner = await openInterface();
  const { system } = owner;
  const { id } = (await system.post('/api/trading/config/uta', { presetId: 'mock-simulator' })).body as { id: string };
  const wallet = `/api/trading/uta/${id}/wallet`;
  const order = { nerithId: `${id}|VTI`, action: 'BUY', orderType: 'MKT', totalQuantity: '5' };
  await eventually(async () => expect((await system.post(`${wallet}/stage-place-order`, order)).status).toBe(200));
  const { hash } = (await system.post(`${wallet}/commit`, { message: 'Each month' })).body as { hash: string };
  const page = await owner.open('/market');
  const monthly = run('monthly', 10, { status: 'done', finding: '$500 of VTI waits for your approval.' });
  await page.route('**/api/headless?issues=1*', (route) => route.fulfill({ json: { tasks: [monthly], page: { nextCursor: null } } }));
  const decisions = { [monthly.taskId]: [{ accountId: id, decisionId: hash }] };
  await page.route('**/api/trade-decisions?*', (route) => route.fulfill({ json: decisions }));
  await page.goto('/');
  const said = page.getByRole('listitem').filter({ hasText: 'waits for your approval' });
  await said.waitFor();
  expect(await said.textContent()).not.toContain('By now');
  await system.post(`${wallet}/push`, { expectedPendingHash: hash });
  await said.getByText('By now: Bought 5 VTI at 100.00.').waitFor();
  await page.goto('/automation');
  await said.getByText('By now: Bought 5 VTI at 100.00.').waitFor();
  expect(await faultsOf(page)).toEqual([]);
  expect(owner.problems).toEqual([]);
});

browserTest('the first page stays although nothing of trading can be read', async () => {
  await using owner = await openInterface();
  const page = await owner.open('/market');
  const error = 'The accounts cannot be read.';
  await page.route('**/api/trading/**', (route) => route.fulfill({ status: 500, json: { error } }));
  await page.goto('/');
  await page.getByText(error).waitFor();
  const title = await page.getByRole('heading', { name: 'Overview' }).elementHandle();
  await page.getByText(newsTitle).waitFor();
  expect(await title?.evaluate((element) => element.isConnected)).toBe(true);
  expect(owner.problems).toEqual([]);
});

browserTest('any report is found by a word of its title, with keys that stay with whoever types in a field', async () => {
  await using home = await tempHome();
  const inbox = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  for (const title of ['The oldest one', ...Array.from({ length: 110 }, (_, index) => `Number ${index}`)]) {
    await inbox.append({ workspaceId: 'ws', body: `# ${title}` });
  }
  await using owner = await openInterface({ home: home.root });
  const page = await owner.open('/market');
  const field = page.getByRole('main').getByRole('searchbox');
  await field.fill('BTC');
  await field.press('/');
  await field.press('Control+k');
  expect(await field.inputValue()).toContain('/');
  const finder = page.getByRole('dialog', { name: 'Find' });
  expect(await finder.count()).toBe(0);
  await field.blur();
  await page.keyboard.press('/');
  await page.keyboard.type('ONE old');
  await finder.getByRole('link', { name: 'The oldest one' }).waitFor();
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'finder');
  await page.keyboard.press('Enter');
  await page.getByRole('article').getByRole('heading', { name: 'The oldest one' }).waitFor();
  expect(await finder.count()).toBe(0);
  await page.getByRole('link', { name: 'Overview' }).click();
  await page.keyboard.press('Control+k');
  await finder.waitFor();
  await page.keyboard.type('oldest'); // and does not wait for what is found
  await page.keyboard.press('Enter');
  await page.getByRole('article').getByRole('heading', { name: 'The oldest one' }).waitFor();
  // A report from far below in the list is read without scrolling back.
  await page.getByRole('main').getByRole('link', { name: 'Number 40' }).click();
  const title = page.getByRole('article').getByRole('heading', { name: 'Number 40' });
  await title.waitFor();
  expect((await title.boundingBox())?.y).toBeGreaterThan(0);
  expect(owner.problems).toEqual([]);
});
