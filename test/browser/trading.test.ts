/*
 * Leads an owner through the trading pages and compares what they say with the system's answers
 * and the stored configuration. Each test starts an interface of its own, and what it declares
 * with "await using" is disposed in reverse order, so the interface ends before the home or
 * gateway that it uses. Accounts come from the page, the API or a file written beforehand; orders
 * come from the page or the API. A step that needs a connected account first polls the API,
 * because connecting goes on after the request that created the account.
 */
import { rename, writeFile } from 'node:fs/promises';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { accountServiceLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { ibkrGateway } from '@corvask/testing/ibkr-gateway.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { readUTAsConfig, writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from '../file-venue/file-venue.ts';
import { browserTest, faultsOf, openInterface, phone, pictured } from './owner-browser.ts';
import { buyAapl, setPrice } from './paper-order.ts';

browserTest('the owner opens a paper account, trades in it, and finds everything in its ledger', async () => {
  await using home = await tempHome();
  await using owner = await openInterface({ home: home.root });
  const page = await owner.open('/portfolio');
  await page.getByText('A paper account needs no key').waitFor();
  await page.getByRole('link', { name: 'Add account' }).click();
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'account-new');
  await page.getByLabel('Name').fill('Practice');
  await page.getByText('Limits for every order').click();
  await page.getByLabel(/No position above/).fill('10');
  await page.getByLabel(/Only these symbols/).fill('aapl'); // what is meant is AAPL
  await page.getByRole('button', { name: 'Add account' }).click();
  await page.getByRole('heading', { name: 'Practice' }).waitFor();
  await page.getByText('No positions.').waitFor();

  await page.getByLabel('What to trade').fill('Bitcoin');
  await page.getByRole('button', { name: 'Search' }).click();
  await page.getByRole('button', { name: /^BTC/ }).click();
  // A locator is looked up anew at each use, so this one serves for the note's appearance and,
  // once a price is set, for its removal.
  const madeUp = page.getByText('On paper everything costs 100.00 until you set its price');
  await madeUp.waitFor();
  await pictured(page, 'ticket');
  await setPrice(page, 'BTC', '90000');
  await madeUp.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Another one' }).click();
  expect(await page.locator('input:focus').count()).toBe(1); // at once: later, it would take what he types elsewhere

  await setPrice(page, 'AAPL', '100');
  // Price and total stand side by side without a space: 100.00, then 5 × 100 = 500.00.
  expect(await buyAapl(page, '5', 'Practice')).toContain('Bought 5 AAPL at 100.00500.00 USD');
  // This row is the position; the next one is the entry in the ledger. The purchase has to show in
  // both.
  await page.getByRole('row', { name: /^AAPL 5 100/ }).waitFor();
  await page.getByRole('row', { name: /Bought AAPL.* 5 100/ }).waitFor();
  await pictured(page, 'account');
  expect(await faultsOf(page)).toEqual([]);

  // What was refused is told, also on a phone, and nothing is bought.
  const size = page.viewportSize() ?? phone.viewport;
  // The reload makes the page start at the size of a phone. The former size is put back after the
  // refusal.
  await page.setViewportSize(phone.viewport);
  await page.reload();
  // 900 shares at 100 would be 90,000 USD, which the limit entered with the new account forbids.
  expect(await buyAapl(page, '900', 'Practice')).toMatch(/Not carried out: Buy 900 AAPL.*Your own limit/);
  await page.setViewportSize(size);

  // What would outlive the position is named, and cancelled with it.
  const { utas } = (await owner.system.get('/api/trading/uta')).body as { utas: { id: string }[] };
  const wallet = `/api/trading/uta/${utas[0]?.id}/wallet`;
  // A sale at 120 or more cannot be carried out while the price is 100, so this order stays
  // waiting. The other orders of this test are made from it by replacing fields.
  const exit = { nerithId: `${utas[0]?.id}|AAPL`, action: 'SELL', orderType: 'LMT', totalQuantity: '5', lmtPrice: '120', message: 'Exit' };
  // Sent past the page, which therefore has to notice the order by itself.
  await owner.system.post(`${wallet}/place-order`, exit);
  await page.getByText('Sell 5 AAPL (share, USD) at 120.00 USD or more, valid until the close', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Sell all' }).click();
  const question = page.getByRole('dialog');
  await question.getByText('Sell all 5 AAPL').waitFor();
  await question.getByText('Another order would go on without the position').waitFor();
  await pictured(page, 'close');
  // It grows before he decides: he reads it anew.
  await owner.system.post(`${wallet}/place-order`, { ...exit, action: 'BUY', orderType: 'MKT', lmtPrice: undefined, totalQuantity: '1' });
  // The dialog was opened for 5 shares, and there are now 5 + 1 = 6. The first press sells nothing
  // and shows the new amount; only the second one sells, and it sells all 6.
  await question.getByRole('button', { name: 'Sell on paper' }).click();
  await question.getByText('The position has changed meanwhile').waitFor();
  await question.getByText('Sell all 6 AAPL').waitFor();
  await question.getByRole('button', { name: 'Sell on paper' }).click();
  await question.getByText('Sold 6 AAPL at 100.00').waitFor();
  await question.getByRole('button', { name: 'Done' }).click();
  await page.getByText('No positions.').waitFor();
  // The waiting sale at 120 is gone together with the position.
  await page.getByText('No order is known to wait at the broker.').waitFor();
  // Keeps the SELL of the order above; undefined takes the place of its price, as a market order
  // has none.
  const atMarket = { ...exit, orderType: 'MKT', lmtPrice: undefined, totalQuantity: '3' };
  await owner.system.post(`${wallet}/place-order`, { ...atMarket, action: 'BUY' });
  // With 3 shares bought, this sale of 3 waits at 120 like the earlier one. Its order id is kept
  // to cancel it below.
  const [left] = (
    (await owner.system.post(`${wallet}/place-order`, { ...exit, totalQuantity: '3' })).body as { submitted: { orderId: string }[] }
  ).submitted;
  // Sells the 3 shares at once. Nothing is left then, while the order at 120 would still sell 3,
  // which is what the page has to warn about.
  await owner.system.post(`${wallet}/place-order`, atMarket);
  await page.getByText('sells more than is left for it').waitFor();
  await owner.system.post(`${wallet}/cancel-order`, { orderId: left?.orderId, message: 'Nothing to end' });
  await page.getByRole('link', { name: 'All accounts' }).click();
  await page.getByRole('link', { name: 'Practice' }).waitFor();
  await pictured(page, 'trading');
  expect(await faultsOf(page)).toEqual([]);

  await page.getByRole('link', { name: 'Practice' }).click();
  // More than one link has this name, and a click on several matches would fail; the last one is
  // meant.
  await page.getByRole('link', { name: 'Settings', exact: true }).last().click();
  await page.getByLabel('In use').uncheck();
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('It is not in use').waitFor();
  await page.getByRole('link', { name: 'All accounts' }).click();
  // An account that is not in use must still be reachable, here through its region in the list of
  // accounts.
  await page.getByRole('region', { name: 'Practice' }).getByRole('link', { name: 'Settings' }).click();
  await page.getByLabel('In use').check();
  // A synced folder may bring the files of an account one by one.
  const ledger = home.path('data/trading', utas[0]?.id ?? '', 'commit.json');
  // Moved away while the account is out of use, so that the connection started by "Save" finds no
  // ledger.
  await rename(ledger, `${ledger}.late`);
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Not connected. Its ledger is missing').waitFor();
  await pictured(page, 'account-without-ledger');
  await rename(`${ledger}.late`, ledger);
  await page.getByRole('button', { name: 'Reconnect' }).click();
  // The old purchase is back, so the account has gone on with the returned ledger instead of
  // beginning an empty one.
  await page.getByRole('row', { name: /Bought AAPL.* 5 100/ }).waitFor();
  // So would a list be called whose key is lost.
  await writeFile(home.path('data/config/accounts.json.sealed-unreadable-1'), '{}');
  await page.goto(`${owner.system.url}/portfolio`);
  await page.getByText('Your earlier accounts cannot be opened').waitFor();
  expect(owner.problems).toEqual([]);
});

browserTest('a login that may be for another account is asked about, with the orders that wait at the one before', async () => {
  await using home = await tempHome();
  // Installed in the home before the interface starts there, as is the account list below.
  const venue = await installFileVenue(home.root);
  const account = venue.account('mine');
  const keys = { apiKey: 'the first key', secret: 'its secret' };
  await writeUTAsConfig(() => [{ ...account, presetConfig: { ...account.presetConfig, ...keys } }], home.root);
  await using owner = await openInterface({ home: home.root });
  const { system } = owner;
  const uta = '/api/trading/uta/mine';
  await eventually(async () => expect((await system.get(`${uta}/account`)).status).toBe(200));
  // A purchase at 50 that stays valid until it is cancelled. The question about the login depends
  // on an order that waits.
  const order = { nerithId: 'mine|BTC', message: 'Own', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '50', tif: 'GTC' };
  await system.post(`${uta}/wallet/place-order`, order);
  const page = await owner.open('/portfolio/mine/settings');
  const save = page.getByRole('button', { name: 'Save' });
  await page.getByLabel('Name').fill('Renamed');
  // Only the name has changed, so this has to go through without a question.
  await save.click();
  await page.getByRole('heading', { name: 'Renamed' }).waitFor();
  await page.getByRole('link', { name: 'Settings', exact: true }).last().click();
  const key = page.getByLabel('API key');
  // The stored key is not put into the field. The placeholder shows stars and then " key", the
  // last four characters of "the first key".
  expect([await key.inputValue(), await key.getAttribute('placeholder')]).toEqual([
    '',
    'Stored: **** key. Enter another one to replace it.',
  ]);
  await key.fill('the key of another account');
  await save.click();
  const question = page.getByRole('dialog');
  await question.getByText('the order that waits now would no longer be followed').waitFor();
  await pictured(page, 'another-login');
  await question.getByRole('button', { name: 'Cancel' }).click();
  // Reads the stored list at each call, so the checks before and after saving see what is really
  // kept.
  const readKeys = async () => (await readUTAsConfig(home.root))[0]?.presetConfig;
  // Cancelling the question must leave the stored login as it was.
  expect(await readKeys()).toMatchObject(keys);
  // A new one is pasted into the field, and the other one stays as it is.
  await key.click();
  // The field still holds the key typed before the question. End puts the cursor behind it, and
  // insertText adds to it without key presses, as pasting does.
  await page.keyboard.press('End');
  await page.keyboard.insertText(' with another name');
  await save.click();
  await question.getByRole('button', { name: 'It is the same account' }).click();
  await page.getByRole('heading', { name: 'Renamed' }).waitFor();
  // The secret was never entered again, so the stored one has to survive a save that changes only
  // the API key.
  expect(await readKeys()).toMatchObject({ ...keys, apiKey: 'the key of another account with another name' });
});

browserTest('another client id is asked about while an order waits that only the present one can cancel', async () => {
  await using gateway = await ibkrGateway();
  await using home = await tempHome();
  await using owner = await openInterface({ home: home.root });
  const { system } = owner;
  const { id } = (await system.post('/api/trading/config/uta', { presetId: 'ibkr-tws', presetConfig: { port: gateway.port } })).body;
  await eventually(async () => expect((await system.get(`/api/trading/uta/${id}/account`)).status).toBe(200));
  const page = await owner.open(`/portfolio/${id}/settings`);
  const question = page.getByRole('dialog');
  const enter = async (clientId: string) => {
    await page.getByLabel('Client ID').fill(clientId);
    await page.getByRole('button', { name: 'Save' }).click();
  };
  // No order waits yet, so the first change of the client id is saved without a question.
  await enter('7');
  await page.getByRole('link', { name: 'All accounts' }).waitFor();
  // A stop order to sell at 80 that stays valid until it is cancelled, so it still waits when the
  // client id is changed again.
  const stop = {
    nerithId: `${id}|265598`,
    action: 'SELL',
    orderType: 'STP',
    totalQuantity: '1',
    auxPrice: '80',
    tif: 'GTC',
    message: 'Own',
  };
  // Tried again until it is accepted, since the account may not be ready right after its settings
  // were saved.
  await eventually(async () => expect((await system.post(`/api/trading/uta/${id}/wallet/place-order`, stop)).status).toBe(200));
  await page.goto(`/portfolio/${id}/settings`);
  await enter('8');
  await question.getByText('the order that waits would stay also when you press “Sell all”').waitFor();
  await pictured(page, 'another-client-id');
  await question.getByRole('button', { name: 'Cancel' }).click();
  // The 8 was refused in the dialog, so the 7 saved before it is still stored.
  expect((await readUTAsConfig(home.root))[0]?.presetConfig).toMatchObject({ clientId: '7' });
});

browserTest('while a broker is silent the owner reads in his own money what he had, and nothing can be sold by that', async () => {
  await using gateway = await ibkrGateway({ currency: 'EUR', cash: '50000' });
  await using home = await tempHome();
  await using owner = await openInterface({ home: home.root });
  const { system } = owner;
  const { id } = (
    await system.post('/api/trading/config/uta', { presetId: 'ibkr-tws', label: 'Frankfurt', presetConfig: { port: gateway.port } })
  ).body;
  // 60 shares at 200.00 make the 12,000.00 that the row below has to show.
  const order = { nerithId: `${id}|910003`, action: 'BUY', orderType: 'MKT', totalQuantity: '60', tif: 'DAY', message: 'Own' };
  await eventually(async () => expect((await system.post(`/api/trading/uta/${id}/wallet/place-order`, order)).status).toBe(200));
  const page = await owner.open('/portfolio');
  const row = page.getByRole('row', { name: /^SIE .*60 200.00 200.00 12,000.00/ });
  await row.getByRole('button', { name: 'Sell all SIE' }).waitFor();
  // What was last known has to be stored before the gateway stops, or there would be nothing to
  // show during the silence.
  await eventually(async () => expect((await system.get(`/api/trading/uta/${id}/last-known`)).body.lastKnown).not.toBeNull());
  const dialog = page.getByRole('dialog').last();
  await row.getByRole('button', { name: 'SIE', exact: true }).click();
  await dialog.getByLabel('Quantity').fill('60');
  await dialog.getByLabel('Price').selectOption('Stop');
  await dialog.getByLabel('Stop price').fill('180');
  await dialog.getByRole('button', { name: 'Check the order' }).click();
  // The check must be finished while the broker still answers, so that it is the sending that
  // fails and not the check.
  await dialog.getByRole('button', { name: 'Sell on paper' }).waitFor();
  await gateway.stop();
  // What could not be sent doesn't stay behind once he has left it.
  await dialog.getByRole('button', { name: 'Sell on paper' }).click();
  await dialog.getByText(/^Nothing was sent/).waitFor();
  // The message of the order that is prepared but not sent, or null when there is none.
  const waiting = async () => (await system.get(`/api/trading/uta/${id}/wallet/status`)).body.pendingMessage;
  expect(await waiting()).toBe('Your own order');
  // Leaving the dialog clears the prepared order. The log then keeps it as one that could not be
  // sent, so that it cannot go out later unnoticed.
  await dialog.getByRole('button', { name: 'Not now' }).click();
  await expect.poll(waiting).toBeNull();
  const [newest] = (await system.get(`/api/trading/uta/${id}/wallet/log`)).body.commits;
  expect(newest.message).toMatch(/Your own order — it could not be sent$/);
  await dialog.getByRole('button', { name: 'Not now' }).click();
  await page.getByText(/^Last known today, .* you can trade only at the broker itself\.$/).waitFor();
  // It is there, too, once the account has begun anew.
  await page.getByRole('button', { name: 'Reconnect' }).click();
  await page.reload();
  await page.getByText(/^Last known today, .* you can trade only at the broker itself\.$/).waitFor();
  // The figures remain, but the row has no button at all: nothing can be sold by numbers that may
  // be out of date.
  await row.waitFor();
  expect(await row.getByRole('button').count()).toBe(0);
  // The account is kept in euros, so no amount may turn up in dollars.
  expect(await page.getByRole('main').innerText()).not.toContain('USD');
  await pictured(page, 'silent-broker');
  expect(await faultsOf(page)).toEqual([]);
  await gateway.start();
  await page.getByRole('button', { name: 'Reconnect' }).click();
  // The button to sell returns only with a connected broker.
  await row.getByRole('button', { name: 'Sell all SIE' }).waitFor();
});

browserTest('who counts dollars in euros reads that their rate is old, and who has only euros reads nothing of rates', async () => {
  await using gateway = await ibkrGateway({ currency: 'EUR', cash: '50000' });
  await using owner = await openInterface();
  const { system } = owner;
  const { id } = (
    await system.post('/api/trading/config/uta', { presetId: 'ibkr-tws', label: 'Frankfurt', presetConfig: { port: gateway.port } })
  ).body;
  // Waits for the account as well, because the order is repeated until it is accepted.
  const buy = async (conId: number) => {
    const order = { nerithId: `${id}|${conId}`, action: 'BUY', orderType: 'MKT', totalQuantity: '5', tif: 'DAY', message: 'Own' };
    await eventually(async () => expect((await system.post(`/api/trading/uta/${id}/wallet/place-order`, order)).status).toBe(200));
  };
  const page = await owner.open('/market');
  const rates = [{ currency: 'EUR', rate: 1.08, source: 'default', updatedAt: '2026-04-08' }];
  // Set up while another page is open, so that the portfolio gets these rates from its first
  // request on.
  await page.route('**/fx-rates?*', (route) => route.fulfill({ json: { rates } }));
  const note = page.getByText('EUR is counted at an old rate, of 2026-04-08');
  // This contract is SIE, held in euros like the cash, so no rate is needed.
  await buy(910003);
  await page.goto('/portfolio');
  await page.getByRole('heading', { name: 'Where it is' }).waitFor();
  await page.getByRole('button', { name: 'Sell all SIE' }).waitFor();
  // Counted only after the heading and the position are there; on a page still loading, a count of
  // 0 would prove nothing.
  expect(await note.count()).toBe(0);
  // This one is AAPL in dollars, which brings the rate into the total. The note has to appear
  // without a reload.
  await buy(265598);
  await note.waitFor();
  await pictured(page, 'old-rate');
  await page.getByRole('button', { name: 'Sell all AAPL' }).click();
  await page.getByRole('dialog').getByText('Cash after it').waitFor();
  await page.getByRole('dialog').getByText('EUR is counted at an old rate').waitFor(); // by which that cash is reckoned
  await pictured(page, 'old-rate-order');
  expect(owner.problems).toEqual([]);
});

browserTest('a page says that trading has stopped, and goes on once it is back', async () => {
  await using home = await tempHome();
  await using owner = await openInterface({ home: home.root });
  await owner.system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Practice' });
  const page = await owner.open('/portfolio');
  await page.getByText('Practice').first().waitFor();
  // Whoever holds the lock on the account service is the process that trades. SIGKILL gives it no
  // chance to shut down in order.
  const endTrading = async () => process.kill((await lockHolder(accountServiceLock(home.root)))!.pid, 'SIGKILL');
  // Awaited, so the test fails if there is no process to end. The repeated calls below ignore that
  // error, because for a moment after each kill nobody holds the lock.
  await endTrading();
  // Until both pages have said so, it ends each time that it has come back.
  using ending = setInterval(() => void endTrading().catch(() => undefined), 200);
  const message = page
    .getByText(/Trading has stopped\. It is started again by itself.*Save the trading settings to start it at once/)
    .first();
  // Loaded while trading is down, unlike the first page, which saw it stop. Both have to say so.
  const fresh = await owner.open('/portfolio');
  await Promise.all([message.waitFor(), fresh.getByText('Trading has stopped.').first().waitFor()]);
  await page.getByRole('link', { name: 'Practice' }).click();
  await page.getByText('Not known now.').first().waitFor();
  // The message must not be there twice after the change of page.
  await expect.poll(() => page.getByText('Trading has stopped.').count()).toBe(1);
  // From here on the restarted process is left alone. If the test fails earlier, "using" clears
  // the timer.
  clearInterval(ending);
  await message.waitFor({ state: 'detached' });
});

browserTest('the keys for another exchange take the place of all that were stored, and none are lost without them', async () => {
  await using home = await tempHome();
  await using owner = await openInterface({ home: home.root });
  // This exchange also has a passphrase, which the next one does not ask for. It is what could be
  // left behind.
  const presetConfig = { exchange: 'kucoin', apiKey: 'the first key', secret: 'its secret', password: 'its passphrase' };
  const { id } = (await owner.system.post('/api/trading/config/uta', { presetId: 'ccxt-custom', presetConfig })).body as { id: string };
  // While the account can't tell whether it has ever traded, the page asks about a new login.
  await eventually(async () => expect((await owner.system.get(`/api/trading/uta/${id}/wallet/status`)).body.commitCount).toBe(0));
  const page = await owner.open(`/portfolio/${id}/settings`);
  const save = page.getByRole('button', { name: 'Save' });
  await page.getByLabel('Exchange').fill('kraken');
  // Saved without new keys, the change has to be held back with a request for them, not sent on
  // with the keys of the former exchange.
  await save.click();
  await page.getByText('Enter the keys for this one').waitFor();
  await page.getByLabel('API key').fill('another key');
  await page.getByLabel('Secret').fill('another secret');
  await save.click();
  await page.getByRole('link', { name: 'All accounts' }).waitFor();
  // The default is evaluated only for an empty list, and then fails the test at once.
  const [{ presetConfig: stored } = expect.unreachable()] = await readUTAsConfig(home.root);
  // Compares the whole object, where toMatchObject would overlook a leftover passphrase.
  expect(stored).toEqual({ exchange: 'kraken', sandbox: false, demoTrading: false, apiKey: 'another key', secret: 'another secret' });
});
