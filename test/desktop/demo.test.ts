/*
 * Runs the desktop demonstration from its source and looks at it from outside: by its printed
 * results and exit code, or through a browser page on its window. Each test has a temporary home,
 * which in the browser tests also serves as `TMPDIR`. The last one gives it the resources of an
 * installed application, and expects the start to fail.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { browserTest } from '../browser/owner-browser.ts';
import { startDesktop } from './start-desktop.ts';

const entry = join(import.meta.dirname, '../../apps/desktop/src/demo.ts');

browserTest('the demonstration finds its content, its files and its companion in order', async () => {
  await using home = await tempHome();
  await using demo = await startDesktop({ root: home.root, entry, args: ['--demo-smoke'], env: { TMPDIR: home.root } });
  const { code } = await demo.ended;
  // The order of the three lines counts as well. Without any, `match` gives null, which fails too,
  // and the whole output is then the message.
  expect([code, demo.output().match(/PASS \w+/g)], demo.output()).toEqual([0, ['PASS app', 'PASS Nerith', 'PASS Pet']]);
});

browserTest('a report’s file is read in the window itself, and saved where there is no other page for it', async () => {
  await using home = await tempHome();
  const env = { TMPDIR: home.root, BRIVORA_DISABLE_COMPANION: '1' };
  await using demo = await startDesktop({ root: home.root, entry, env });
  const page = await demo.page('app://brivora/inbox');
  await page.getByRole('link', { name: 'Power is what AI runs short of' }).click();
  await page.locator('a[href*="ai-power.md"]').click();
  await page.getByText('From AI demand to power delivery').waitFor();
  // The wait begins before the click, or a quick download could pass unseen.
  const saved = page.waitForEvent('download');
  await page.getByRole('link', { name: 'Open the file itself' }).click();
  expect((await saved).suggestedFilename()).toBe('ai-power.md');

  await page.goto(new URL('/', page.url()).href);
  await page.getByText('Cash after it').waitFor();
  // `count` doesn't wait. Only after the text above has appeared does a 0 say something about a
  // page that has loaded.
  expect(await page.getByText('Could not be read').count()).toBe(0);

  await page.goto(new URL('/settings/pet', page.url()).href);
  await page.getByText('No pet sits beside this window').waitFor();
});

browserTest('an agent’s page in a frame has no way to what the window asks', async () => {
  await using home = await tempHome();
  const agents = createServer((_asked, answer) => answer.writeHead(200, { 'content-type': 'text/html' }).end('<p>Studio</p>'));
  await once(agents.listen(0, '127.0.0.1'), 'listening');
  // The browser's host rule covers `*.localhost` on port 80 only. With a port of its own this
  // address reaches the server above, and is another origin than the window.
  const address = `http://studio.localhost:${(agents.address() as AddressInfo).port}/`;
  await using demo = await startDesktop({ root: home.root, entry, env: { TMPDIR: home.root, BRIVORA_DISABLE_COMPANION: '1' } });
  const page = await demo.page('app://brivora/inbox');
  // Gives the status of whatever answer comes, and `refused` only when the fetch itself fails.
  const ask = `fetch('${new URL('/api/inbox/history', page.url()).href}').then(({ status }) => status, () => 'refused')`;
  // The same request succeeds from the window first, so a refusal in the frame can't come from a
  // wrong address.
  expect(await page.evaluate(ask)).toBe(200);
  await page.evaluate(`document.body.append(Object.assign(document.createElement('iframe'), { src: '${address}' }))`);
  await page.frameLocator('iframe').getByText('Studio').waitFor();
  // If the frame were not found, this would be undefined and the test would fail.
  expect(await page.frame({ url: address })?.evaluate(ask)).toBe('refused');
  agents.close();
  // `close` only stops new connections. Those that the browser still holds are ended here.
  agents.closeAllConnections();
});

test('an installed application is no demonstration', async () => {
  await using home = await tempHome();
  // Not awaited here, since the rejection itself is what the next line expects.
  const start = startDesktop({ root: home.root, entry, resources: home.root, hasBrowser: false });
  await expect(start).rejects.toThrow('electron demo is a source-development entry only');
});
