// What an order costs, on the page itself: a broker's search tells less of an instrument than its details do.
import { pause, systemClock } from '@corvask/base/clock.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { ibkrGateway } from '@corvask/testing/ibkr-gateway.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

browserTest('the owner reads what shares in London cost in his form, and what a sale brings and uncovers', async () => {
  await using gateway = await ibkrGateway();
  await using home = await tempHome();
  await using owner = await openInterface({ home: home.root });
  const { system } = owner;
  const { id } = (await system.post('/api/trading/config/uta', { presetId: 'ibkr-tws', presetConfig: { port: gateway.port } })).body;
  await eventually(async () => expect((await system.get(`/api/trading/uta/${id}/account`)).status).toBe(200));
  for (const [conId, action, totalQuantity] of [
    [265598, 'BUY', '100'],
    [910021, 'SELL', '1'],
    [910022, 'BUY', '10'],
  ]) {
    const order = { nerithId: `${id}|${conId}`, action, totalQuantity, orderType: 'MKT', tif: 'DAY', message: 'Own' };
    expect((await system.post(`/api/trading/uta/${id}/wallet/place-order`, order)).body.rejected).toEqual([]);
  }
  const page = await owner.open(`/portfolio/${id}`);
  const dialog = page.getByRole('dialog');

  await page.getByRole('button', { name: 'Sell all AAPL', exact: true }).click();
  await dialog.getByText(/^You may have to deliver 100 AAPL for 9,000.00 USD.* Buy back AAPL call 90.00 2030-02-15 first\.$/).waitFor();
  await pictured(page, 'sale-of-cover');
  await dialog.getByRole('button', { name: 'Not now' }).click();
  await page.getByRole('button', { name: /^Sell all AAPL put/ }).click();
  await dialog.getByText('500.00 to 9,500.00 USD').waitFor();
  await dialog.getByRole('button', { name: 'Not now' }).click();

  // His limit lies far below what the market offers.
  await page.getByRole('button', { name: 'AAPL', exact: true }).click();
  await dialog.getByLabel('Quantity').fill('100');
  await dialog.getByLabel('Price').selectOption('Limit');
  await dialog.getByLabel('Limit price').fill('90');
  await dialog.getByRole('button', { name: 'Check the order' }).click();
  await dialog.getByText(/^−1,00\d\.\d\d at its limit$/).waitFor();
  await pictured(page, 'limit-below-market');
  for (let dialogs = 0; dialogs < 2; dialogs += 1) await dialog.getByRole('button', { name: 'Not now' }).last().click();

  // The gateway takes longer to describe the share than the owner to write his order.
  await page.route(
    '**/contracts/details-of-all',
    async (route) => {
      await pause(3000, systemClock);
      await route.fulfill({ json: { details: {} } });
    },
    { times: 1 },
  );
  await page.getByLabel('What to trade').fill('VOD');
  await page.getByRole('button', { name: 'Search' }).click();
  await page.getByRole('button', { name: /^VOD/ }).click();
  await page.getByLabel('Quantity').fill('100');
  await page.getByRole('button', { name: 'Check the order' }).click();
  await dialog.getByText('about 72.50 GBP').waitFor();
  await dialog.getByRole('button', { name: 'Not now' }).click();
  await page.getByLabel('Price').selectOption('Limit');
  await page.getByLabel('Limit price, pence').fill('72');
  await page.getByText('100 × 72.00 pence').waitFor();
  await pictured(page, 'order-in-pence');
  expect(await faultsOf(page)).toEqual([]);
  await page.getByRole('button', { name: 'Check the order' }).click();
  await dialog.getByText('at 72.00 pence or less').waitFor();
  await dialog.getByText('72.00 GBP').waitFor();
  await dialog.getByText(/^You have 0.00 GBP\. The broker may lend you the other 72.00/).waitFor();
  gateway.setPrice(910001, 70);
  await dialog.getByRole('button', { name: 'Buy on paper' }).click();
  await dialog.getByText(/^Bought 100 VOD/).waitFor();
  await dialog.getByRole('button', { name: 'Done' }).click();
  await page.getByText(/^Lent to you by the broker, with interest: 7\d\.\d\d GBP\. It ends when you change money/).waitFor();

  // A call with a stop for its shares: what that may bring one day is no cash yet.
  for (const [conId, terms] of [
    [900002, { totalQuantity: '1', orderType: 'LMT', lmtPrice: '5' }],
    [265598, { totalQuantity: '100', orderType: 'STP', auxPrice: '80' }],
  ] as const)
    await system.post(`/api/trading/uta/${id}/wallet/stage-place-order`, { nerithId: `${id}|${conId}`, action: 'SELL', ...terms });
  expect((await system.post(`/api/trading/uta/${id}/wallet/commit`, { message: 'Income' })).status).toBe(200);
  await page.goto(`${system.url}/orders`);
  await page.getByText(/^if all but the stops is filled, now /).waitFor();
  expect(owner.problems).toEqual([]);
});
