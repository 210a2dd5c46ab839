import { expect } from 'vitest';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

browserTest('every page opens on a fresh home, can be used by everybody, and fits a phone', async () => {
  await using owner = await openInterface();
  const page = await owner.open('/');
  const links = page.getByRole('navigation', { name: 'Pages' }).getByRole('link');
  await links.nth(3).waitFor(); // the owner's own arrangement follows the fixed ones
  const paths = new Set(await Promise.all((await links.all()).map(async (link) => (await link.getAttribute('href')) ?? '')));
  const faults: Record<string, string[]> = {};
  for (const path of [...paths, '/dev']) {
    await page.goto(path);
    await page.getByRole('heading', { level: 1 }).waitFor();
    await page.waitForLoadState('networkidle').catch(() => undefined);
    const found = await faultsOf(page);
    if (found.length > 0) faults[path] = found;
    await pictured(page, `page${path.replaceAll('/', '-')}`);
  }
  expect(faults).toEqual({});
  expect(owner.problems).toEqual([]);
});
