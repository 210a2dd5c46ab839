import type { Page } from 'playwright-core';

/** On the page of a paper account, where prices are what the owner says they are. */
export async function setPrice(page: Page, instrument: string, price: string): Promise<void> {
  await page.getByLabel('Instrument').fill(instrument);
  await page.getByLabel('New price').fill(price);
  await page.getByRole('button', { name: 'Set', exact: true }).click();
}

/** Goes all the way from the search to the outcome, and gives its words. */
export async function buyAapl(page: Page, quantity: string, account: string): Promise<string | null> {
  await page.getByText('Place an order').click();
  await page.getByLabel('What to trade').fill('AAPL');
  await page.getByRole('button', { name: 'Search' }).click();
  await page.getByRole('listitem').getByRole('button', { name: /^AAPL/ }).click();
  await page.getByLabel('Quantity').fill(quantity);
  await page.getByRole('button', { name: 'Check the order' }).click();
  const question = page.getByRole('dialog');
  await question.getByText(`Buy ${quantity} AAPL at the market`).waitFor();
  await question.getByText(account, { exact: true }).waitFor();
  await question.getByRole('button', { name: 'Buy on paper' }).click();
  const done = question.getByRole('button', { name: 'Done' });
  await done.waitFor(); // until then the order is on its way
  const outcome = await question.getByRole('status').textContent();
  await done.click();
  return outcome;
}
