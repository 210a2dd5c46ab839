import type { Page } from 'playwright-core';

/** On the page of a paper account, where prices are what the owner says they are. */
export async function setPrice(page: Page, instrument: string, price: string): Promise<void> {
  await page.getByLabel('Instrument').fill(instrument);
  await page.getByLabel('New price').fill(price);
  await page.getByRole('button', { name: 'Set', exact: true }).click();
}

/** Goes all the way from the search to the button that sends. */
export async function buyAapl(page: Page, quantity: string, account: string): Promise<void> {
  await page.getByText('Place an order').click();
  await page.getByLabel('What to trade').fill('AAPL');
  await page.getByRole('button', { name: 'Search' }).click();
  await page.getByRole('button', { name: /^AAPL/ }).click();
  await page.getByLabel('Quantity').fill(quantity);
  await page.getByRole('button', { name: 'Check and send' }).click();
  await page.getByText(`Buy ${quantity} AAPL in ${account}, at the market, good today.`).waitFor();
  await page.getByRole('button', { name: 'Send it' }).click();
}
