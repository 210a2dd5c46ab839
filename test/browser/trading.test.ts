import { expect } from 'vitest';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';
import { buyAapl, setPrice } from './paper-order.ts';

browserTest('the owner opens a paper account, trades in it, and finds everything in its ledger', async () => {
  await using owner = await openInterface();
  const page = await owner.open('/portfolio');
  await page.getByText('A paper account needs no key').waitFor();
  await page.getByRole('link', { name: 'Add account' }).click();
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'account-new');
  await page.getByLabel('Name').fill('Practice');
  await page.getByText('Limits for every order').click();
  await page.getByLabel(/No position above/).fill('10');
  await page.getByRole('button', { name: 'Add account' }).click();
  await page.getByRole('heading', { name: 'Practice' }).waitFor();
  await page.getByText('No positions.').waitFor();

  await setPrice(page, 'AAPL', '100');
  await buyAapl(page, '5', 'Practice');
  await page.getByRole('row', { name: /AAPL 5 500/ }).waitFor();
  await page.getByRole('row', { name: /Bought AAPL 5 100/ }).waitFor();
  await pictured(page, 'account');
  expect(await faultsOf(page)).toEqual([]);

  await page.reload(); // what was refused is told, and nothing is bought
  await buyAapl(page, '900', 'Practice');
  await page.getByText(/\[guard:max-position-size\]/).waitFor();

  await page.getByRole('button', { name: 'Another instrument' }).click();
  await page.getByRole('button', { name: 'Close', exact: true }).click();
  await page.getByText('Sell 5 AAPL in Practice, at the market.').waitFor();
  await page.getByRole('button', { name: 'Send it' }).click();
  await page.getByText('No positions.').waitFor();
  await page.getByRole('link', { name: 'All accounts' }).click();
  await page.getByRole('link', { name: 'Practice' }).waitFor();
  await pictured(page, 'trading');
  expect(await faultsOf(page)).toEqual([]);

  await page.getByRole('link', { name: 'Practice' }).click();
  await page.getByRole('link', { name: 'Settings', exact: true }).last().click();
  await page.getByLabel('In use').uncheck();
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('It is not in use').waitFor();
  await page.getByRole('link', { name: 'All accounts' }).click();
  await page.getByRole('region', { name: 'Practice' }).getByRole('link', { name: 'Settings' }).click();
  await page.getByLabel('In use').check();
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByRole('row', { name: /Bought AAPL 5 100/ }).waitFor();
  expect(owner.problems).toEqual([]);
});
