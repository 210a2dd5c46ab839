// Opens the companion by itself, to look at it: without a system, a home or anything of its owner's. With --smoke it is checked by
// real presses, and leaves pictures to be looked at.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { app, BrowserWindow } from 'electron';
import { checkCompanion } from './companion/check.ts';
import { createCompanion } from './companion/companion.ts';

const SHOWN_MS = 15_000;

const profile = mkdtempSync(join(tmpdir(), 'brivora-companion-'));
app.setPath('userData', profile);
app.on('window-all-closed', () => app.quit());

async function preview(): Promise<void> {
  const owner = new BrowserWindow({ width: 900, height: 700, show: false });
  const window = createCompanion(owner, { env: process.env, appHome: resolve(import.meta.dirname, '../../..') });
  assert(window, 'The companion is switched off');
  for (const end = Date.now() + SHOWN_MS; window.isDestroyed() || !window.isVisible(); await delay(25)) {
    assert(Date.now() < end, 'Companion did not become visible');
  }
  console.log(`[companion-preview] ready; isolated profile: ${profile}`);
  if (!process.argv.includes('--smoke')) return;

  const probe = await checkCompanion(window, profile);
  console.log(`[companion-preview] smoke passed ${JSON.stringify(probe)}`);
  const closed = once(owner, 'closed');
  owner.close();
  await closed;
  assert(window.isDestroyed(), 'The companion stayed without its owner');
}

app
  .whenReady()
  .then(preview)
  .catch((error: unknown) => {
    console.error(error);
    app.exit(1);
  });
