/*
 * Starts the companion's preview as a program of its own with `--smoke`, and expects it to end
 * with code 0 after exactly two lines of output.
 */
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { browserTest } from '#test/browser/owner-browser.ts';
import { startDesktop } from '#test/desktop/start-desktop.ts';

browserTest('the companion is seen, pressed, read, turned and made larger, and goes with its owner', async () => {
  await using home = await tempHome();
  const entry = join(import.meta.dirname, 'companion-preview.ts');
  // The preview makes its profile in the system's temporary directory; TMPDIR puts that inside the
  // test's home.
  await using preview = await startDesktop({ root: home.root, entry, args: ['--smoke'], env: { TMPDIR: home.root } });
  const { code } = await preview.ended;
  expect([code, preview.output()]).toEqual([
    0,
    expect.stringMatching(/^\[companion-preview\] ready; .*\n\[companion-preview\] smoke passed \{.*\}\n$/),
  ]);
});
