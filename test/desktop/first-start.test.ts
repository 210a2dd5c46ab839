import { mkdir } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { browserTest } from '../browser/owner-browser.ts';
import { buyAapl, setPrice } from '../browser/paper-order.ts';
import { startDesktop } from './start-desktop.ts';
import { leftOf } from './window-api.ts';

browserTest('a first start leads to a filled order, and the next one finds all of it', async () => {
  await using machine = await tempHome();
  const home = machine.path('Trading');
  await mkdir(home);
  const bought = { name: /Bought AAPL 5 100/ };

  await using first = await startDesktop({ root: machine.root, answers: ['Choose another folder', home] });
  const page = await first.page('app://brivora/');
  page.setDefaultTimeout(60_000);
  const primary = page.getByTestId('first-run-guide-primary');
  const step = (name: string) => page.locator(`[data-testid=first-run-guide-step][data-onboarding-step=${name}]`).waitFor();
  for (const name of ['language', 'lite']) {
    await step(name);
    await primary.click();
  }
  await page.getByRole('button', { name: 'Go on without' }).click();
  await step('broker');
  await primary.click();
  await page.getByRole('heading', { name: 'Paper' }).waitFor();
  await setPrice(page, 'AAPL', '100');
  await buyAapl(page, '5', 'Paper');
  await page.getByRole('row', bought).waitFor();
  expect(await first.quit()).toEqual({ code: 0, signal: null });
  expect(await leftOf(home)).toEqual([]);

  await using next = await startDesktop({ root: machine.root });
  const again = await next.page('app://brivora/');
  again.setDefaultTimeout(60_000);
  await again.getByRole('navigation', { name: 'Pages' }).getByRole('link', { name: 'Trading' }).click();
  await again.getByRole('link', { name: 'Paper' }).first().click();
  await again.getByRole('row', bought).waitFor();
  expect(await next.run(({ system }) => system.boxes)).toEqual([]);
  expect(await next.quit()).toEqual({ code: 0, signal: null });
  expect(await leftOf(home)).toEqual([]);
});
