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

test('an installed application is no demonstration', async () => {
  await using home = await tempHome();
  const start = startDesktop({ root: home.root, entry, resources: home.root, hasBrowser: false });
  await expect(start).rejects.toThrow('electron demo is a source-development entry only');
});
