import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { outsideMarket } from '../outside-market.ts';
import { browserTest, openInterface, pictured } from './owner-browser.ts';

browserTest('the boards show their figures, and why some are missing', async () => {
  await using home = await tempHome();
  await using world = await outsideMarket();
  await using owner = await openInterface({ home: home.root, env: world.env });
  const page = await owner.open('/market?board=global-macro');
  await expect.poll(() => page.getByRole('row', { name: /Japan/ }).textContent()).toContain('2.5');
  await pictured(page, 'market-world');
  await page.getByRole('button', { name: 'Central bank' }).click();
  await page.getByText(/Balance sheet: federal_reserve needs a key/i).waitFor();
  await pictured(page, 'market-fed');
  await page.getByRole('button', { name: 'Calendar' }).click();
  await page.getByText(/fmp needs a key/).waitFor();
  expect(await page.getByText('There is nothing on this board now.').count()).toBe(0);
});
