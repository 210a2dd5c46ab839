// The owner at the worst moment: an agent commits without pause, the account can't be read, the broker takes its time.
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from '../file-venue/file-venue.ts';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';
import { openShell } from './shell-session.ts';

browserTest('the owner sells all past an agent that commits without pause, and no click sends twice', async () => {
  await using home = await tempHome();
  const venue = await installFileVenue(home.root);
  await writeUTAsConfig(() => [venue.account('paper')], home.root);
  await using owner = await openInterface({ home: home.root });
  const { system } = owner;
  const wallet = '/api/trading/uta/paper/wallet';
  const own = { nerithId: 'paper|BTC', message: 'Own', action: 'BUY', orderType: 'MKT' };
  await eventually(async () => expect((await system.get('/api/trading/uta/paper/account')).status).toBe(200));
  await system.post(`${wallet}/place-order`, { ...own, totalQuantity: '2' });
  await system.post(`${wallet}/place-order`, { ...own, action: 'SELL', orderType: 'LMT', totalQuantity: '2', lmtPrice: '150', tif: 'GTC' });

  const orders = await owner.open('/orders');
  await orders.getByRole('region', { name: 'paper' }).getByText('Sell 2 BTC (coin, FILE, USD) at 150.00 USD or more').waitFor();
  await pictured(orders, 'orders-at-broker');
  expect(await faultsOf(orders)).toEqual([]);
  const page = await owner.open('/portfolio/paper');
  await page.getByRole('button', { name: 'Sell all' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('Another order would keep the coins, or go on without them').waitFor();

  await system.post(`${wallet}/stage-place-order`, { ...own, totalQuantity: '900' });
  const commits: Promise<unknown>[] = [];
  using agent = setInterval(() => void commits.push(system.post(`${wallet}/commit`, { message: 'Again' })), 200);
  venue.fail({ method: 'getAccount', act: 'timeout', lasting: true });
  venue.fail({ method: 'closePosition', act: 'hang' });
  await page.route('**/orders?ids=*', (route) => route.abort()); // the ledger has words for what was cancelled
  await dialog.getByRole('button', { name: 'Sell with real money' }).click();
  await dialog.getByText('On its way to the broker', { exact: true }).waitFor();
  expect(await dialog.getByText('Cash after it').count()).toBe(0); // the account may count the sale already
  await orders.getByText('Your own order is on its way to the broker').waitFor();
  await orders.getByText('Sell all 2 BTC').waitFor();
  await pictured(orders, 'order-on-its-way');
  expect(await dialog.getByRole('button').count()).toBe(0);
  // A window that he opens when the broker has been silent for a minute doesn't tell that nothing was sent.
  await page.evaluate(`localStorage['lost-answers'] = localStorage['lost-answers'].replace(/"at":\\d+/, '"at":' + (Date.now() - 60_000))`);
  const later = await page.context().newPage();
  const looked = later.waitForResponse(/paper\/wallet\/(?:status|show)/);
  await later.goto('/portfolio/paper');
  await looked;
  venue.heal();
  venue.fail({ method: 'getAccount', act: 'timeout', lasting: true });
  await dialog.getByText('Sold 2 BTC at 100.00').waitFor();
  expect(await later.getByText('An order of yours was not sent').count()).toBe(0);
  await later.close();
  await dialog.getByText('Cancelled', { exact: true }).waitFor();
  await dialog.getByText('Sell 2 BTC (coin, FILE, USD) at 150.00 USD or more').waitFor();
  await pictured(page, 'way-out');
  expect(venue.book().positions).toEqual({});
  clearInterval(agent);
  await Promise.all(commits);
  venue.heal();
  await dialog.getByRole('button', { name: 'Done' }).click();

  // His own new order waits for his word on what was committed before.
  await eventually(async () => expect((await system.get('/api/trading/uta/paper/account')).status).toBe(200));
  const fillOrder = async (window = page) => {
    await window.getByText('Place an order').click();
    await window.getByLabel('What to trade').fill('BTC');
    await window.getByRole('button', { name: 'Search' }).click();
    await window.getByRole('listitem').getByRole('button', { name: /^BTC/ }).click();
    await window.getByLabel('Quantity').fill('3');
    await window.getByRole('button', { name: 'Check the order' }).click();
  };
  await fillOrder();
  await dialog.getByRole('link', { name: 'Buy 900 BTC' }).waitFor();
  expect(await dialog.getByRole('button', { name: 'Buy with real money' }).isDisabled()).toBe(true);
  const { pendingHash, staged } = (await system.get(`${wallet}/status`)).body as { pendingHash: string; staged: object[] };
  expect(staged).toHaveLength(1);
  expect(await system.post(`${wallet}/reject`, { expectedPendingHash: pendingHash })).toMatchObject({ status: 200 });

  // The request does not arrive: he may click again.
  const other = await page.context().newPage();
  await other.goto('/portfolio/paper');
  await other.getByText('Place an order').waitFor();
  const buy = dialog.getByRole('button', { name: 'Buy with real money' });
  await page.route('**/wallet/place-order', (route) => route.abort());
  await buy.click();
  await dialog.getByText('No answer came').waitFor();
  await dialog.getByText('Nobody knows yet whether it was sent').waitFor();
  await page.unroute('**/wallet/place-order');

  // Trading goes away: that says nothing of what was sent before.
  const away = page.waitForResponse('**/wallet/place-order');
  await page.route('**/wallet/place-order', (route) => route.fulfill({ status: 502, json: { error: 'UTA unavailable' } }));
  await buy.click();
  await away;
  await eventually(async () => expect(await buy.isEnabled()).toBe(true));
  expect(await dialog.innerText()).toContain('Nobody knows yet whether it was sent');
  expect(await dialog.innerText()).not.toContain('nothing was sent');
  await page.unroute('**/wallet/place-order');

  // The order arrives, and no answer comes. He closes the page, and writes the same in one that was
  // open all along: he reads what became of it, and nothing is sent.
  await page.route('**/wallet/place-order', async (route) => {
    await page.context().setOffline(true); // else the page may read of the order first
    await route.fetch();
    await route.abort();
  });
  const lost = page.waitForEvent('requestfailed', (request) => request.url().endsWith('/wallet/place-order'));
  await buy.click();
  await lost;
  await eventually(async () => expect(await buy.isEnabled()).toBe(true));
  await page.goto('about:blank');
  await page.context().setOffline(false);
  await page.unroute('**/wallet/place-order');
  await fillOrder(other);
  await other.getByText('You sent this before, when no answer came.').waitFor();
  await other.getByText('Bought 3 BTC at 100.00').waitFor();
  await pictured(other, 'sent-before');
  expect(venue.book().positions).toMatchObject({ BTC: { quantity: '3' } });
  await other.close();
  await page.goto('/portfolio/paper');

  // He sells half of it, and loads the page anew while he waits for an answer. The other half is not sold by the same once more.
  const sellHalf = async () => {
    await page.getByRole('button', { name: 'BTC', exact: true }).click();
    await dialog.getByLabel('Quantity').fill('1.5');
    await dialog.getByRole('button', { name: 'Check the order' }).click();
  };
  await page.route('**/wallet/close-position', (route) => void route.fetch().catch(() => undefined));
  await sellHalf();
  await dialog.getByRole('button', { name: 'Sell with real money' }).click();
  await eventually(() => expect(venue.book().positions).toMatchObject({ BTC: { quantity: '1.5' } }));
  await page.reload();
  await page.unroute('**/wallet/close-position');
  await sellHalf();
  await dialog.getByText('You sent this before, when no answer came.').waitFor();
  await dialog.getByRole('button', { name: 'Done' }).click();
  expect(venue.book().positions).toMatchObject({ BTC: { quantity: '1.5' } });

  // His own new order waits for his word on what an agent proposes. If that goes on without end, he is led to the agent, and stops it.
  await openShell(page);
  await page.getByRole('textbox', { name: 'Terminal input' }).waitFor({ state: 'attached' });
  const chat = page.url();
  const { workspaces } = (await system.get('/api/workspaces')).body as {
    workspaces: { sessions: Record<'resumeId' | 'wsId', string>[] }[];
  };
  const [session] = workspaces.flatMap(({ sessions }) => sessions);
  const by = `@${session?.resumeId} in ${session?.wsId}`;
  const propose = async () => {
    await system.post(`${wallet}/stage-place-order`, { ...own, totalQuantity: '900', by });
    await system.post(`${wallet}/commit`, { message: 'Once more', by });
  };
  const end = new AbortController();
  const proposals = (async () => {
    while (!end.signal.aborted) await propose();
  })();
  await page.goto('/portfolio/paper');
  await fillOrder();
  const first = dialog.getByText('First decide on the agent’s order: Buy 900 BTC');
  expect(await buy.isDisabled()).toBe(true);
  await pictured(page, 'first-decide');
  await first.getByRole('link').last().click();
  await page.waitForURL(chat);
  await page.getByText('Options').click();
  await page.getByRole('button', { name: 'Pause' }).click();
  end.abort();
  await proposals;

  // His “no” to what the agent has replaced meanwhile shows him what is there now.
  await orders.bringToFront();
  await orders.mouse.move(700, 600);
  await orders.getByText('“Once more”, proposed in').getByRole('link').waitFor();
  await pictured(orders, 'proposed');
  expect(await faultsOf(orders)).toEqual([]);
  const before = (await system.get(`${wallet}/status`)).body as object;
  await orders.route('**/trading/wallets?*', (route) => route.fulfill({ json: { wallets: { paper: before } } }));
  await system.post(`${wallet}/commit`, { message: 'Only this', by });
  const reject = orders.getByRole('button', { name: 'Reject' });
  await reject.click();
  await orders.getByText('This order has changed since you read it.').waitFor();
  await orders.unroute('**/trading/wallets?*');
  await orders.getByText('“Only this”').waitFor();
  await reject.click();
  await orders.getByText('You rejected it').last().waitFor();
  expect((await system.get(`${wallet}/status`)).body).toMatchObject({ pendingHash: null });
  expect(owner.problems).toEqual([]);
});
