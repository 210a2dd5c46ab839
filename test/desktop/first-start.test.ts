/*
 * Starts the desktop application on an empty folder, clicks through its first-run guide, and buys
 * five AAPL at 100 on the paper account. After a clean quit it starts again on the same root,
 * without a browser, and asks the application itself for the trade. The second start is told
 * nothing of the folder, so it must have remembered the owner's choice.
 */
import { mkdir } from 'node:fs/promises';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { browserTest } from '../browser/owner-browser.ts';
import { buyAapl, setPrice } from '../browser/paper-order.ts';
import { startDesktop } from './start-desktop.ts';
import { requestFromPage, leftoversOf, waitForPage } from './window-api.ts';

browserTest('a first start leads to a filled order, and the next one finds all of it', async () => {
  await using machine = await tempHome();
  const home = machine.path('Trading');
  await mkdir(home);

  // Answers to the boxes in the order they appear: the label of a button, then the folder picked.
  await using first = await startDesktop({ root: machine.root, answers: ['Choose another folder', home] });
  const page = await first.page('app://brivora/');
  page.setDefaultTimeout(60_000);
  const primary = page.getByTestId('first-run-guide-primary');
  const step = (name: string) => page.locator(`[data-testid=first-run-guide-step][data-onboarding-step=${name}]`).waitFor();
  for (const name of ['language', 'lite']) {
    await step(name);
    await primary.click();
  }
  await step('ai');
  // Where no agent program is installed, there is nothing to add a key to.
  await page
    .getByRole('button', { name: /^(Go on without|Continue)$/, disabled: false })
    .first()
    .click();
  await step('broker');
  await primary.click();
  await page.getByRole('heading', { name: 'Paper' }).waitFor();
  // The price comes first, so that the market has one to fill the order at.
  await setPrice(page, 'AAPL', '100');
  await buyAapl(page, '5', 'Paper');
  await page.getByRole('row', { name: /Bought AAPL.* 5 100/ }).waitFor();
  expect(await first.quit()).toEqual({ code: 0, signal: null });
  expect(await leftoversOf(home)).toEqual([]);

  await using next = await startDesktop({ root: machine.root, hasBrowser: false });
  await waitForPage(next);
  const [account] = (await requestFromPage(next, 'GET', '/trading/config')).utas;
  const trades = () => requestFromPage(next, 'GET', `/trading/uta/${account.id}/trade-history`);
  await eventually(async () => expect(await trades()).toMatchObject({ trades: [{ quantity: '5', price: '100' }] }));
  // No box at all: the folder is not asked for again, and nothing was reported as an error.
  expect(await next.run(({ system }) => system.boxes)).toEqual([]);
  expect(await next.quit()).toEqual({ code: 0, signal: null });
  expect(await leftoversOf(home)).toEqual([]);
});
