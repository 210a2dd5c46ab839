import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { browserTest } from '../browser/owner-browser.ts';
import { startDesktop } from './start-desktop.ts';

const entry = new URL('../../apps/desktop/src/demo.ts', import.meta.url).pathname;

browserTest('the demonstration finds its content, its files and its companion in order', async () => {
  await using home = await tempHome();
  await using demo = await startDesktop({ root: home.root, entry, args: ['--demo-smoke'], env: { TMPDIR: home.root } });
  const { code } = await demo.ended;
  expect([code, demo.output().match(/PASS \w+/g)], demo.output()).toEqual([0, ['PASS app', 'PASS Nerith', 'PASS Pet']]);
});

browserTest('a report’s file is read in the window itself, and saved where there is no other page for it', async () => {
  await using home = await tempHome();
  const env = { TMPDIR: home.root, BRIVORA_DISABLE_COMPANION: '1' };
  await using demo = await startDesktop({ root: home.root, entry, env });
  const page = await demo.page('app://brivora/inbox');
  await page.getByRole('link', { name: 'Power is what AI runs short of' }).click();
  await page.getByRole('list', { name: 'Files' }).getByRole('link', { name: 'ai-power.md' }).click();
  await page.getByText('From AI demand to power delivery').waitFor();
  const saved = page.waitForEvent('download');
  await page.getByRole('link', { name: 'Open the file itself' }).click();
  expect((await saved).suggestedFilename()).toBe('ai-power.md');
});

test('an installed application is no demonstration', async () => {
  await using home = await tempHome();
  const start = startDesktop({ root: home.root, entry, resources: home.root, hasBrowser: false });
  await expect(start).rejects.toThrow('electron demo is a source-development entry only');
});
