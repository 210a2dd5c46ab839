import { setTimeout as delay } from 'node:timers/promises';
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { BrowserWindow } from 'electron';
import type { InboxEntry } from '#src/core/inbox-store.ts';
import { runInPage, type PageTools } from './page-script.ts';
import type { CompanionSound } from './companion/sound.ts';

const logPass = (what: string) => console.log(`[electron-demo-smoke] PASS ${what}`);

/** Looks whether the demonstration's window shows what it should, and whether its companion obeys. Fails with the first thing that is wrong. */
export async function runDemoSmoke(window: BrowserWindow): Promise<void> {
  await runInPage(window, lookAround, { transport: `${DESKTOP_LAUNCHER}-ipc` });
  logPass('app protocol, preload, isolated state, Inbox, report, native files, conversation, fail-closed API, Preact mount');

  const companion = BrowserWindow.getAllWindows().find((other) => other !== window && other.getTitle() === 'Nerith');
  if (companion === undefined) throw new Error('Companion window missing');
  // It shows itself once its page is ready, which on a busy machine is later than all this.
  for (const end = Date.now() + 15_000; !companion.isVisible() && Date.now() < end;) await delay(50);
  await runInPage(window, hideCompanion);
  if (companion.isVisible()) throw new Error('Menu failed to hide native companion');
  await runInPage(window, showCompanion);
  if (!companion.isVisible()) throw new Error('Menu failed to restore native companion');
  logPass('Nerith Settings native companion hide/show recovery');

  await window.loadURL('app://brivora/settings/pet');
  await runInPage(window, importSound, { wav: silentWav().toString('base64') });
  await runInPage(companion, hearClick);
  await runInPage(window, muteCompanion);
  await runInPage(companion, hearNothing);
  await runInPage(window, restoreSound);
  logPass('Pet settings import, preview, native playback, mute and reset');
}

const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);

/** A tenth of a second: one channel with 8000 samples a second, of two bytes each. */
function silentWav(): Buffer {
  const format = numbers(16, 0x0001_0001, 8000, 16_000, 0x0010_0002);
  return Buffer.concat([
    Buffer.from('RIFF'),
    numbers(1636),
    Buffer.from('WAVEfmt '),
    format,
    Buffer.from('data'),
    numbers(1600),
    Buffer.alloc(1600),
  ]);
}

/* oxlint-disable unicorn/consistent-function-scoping -- the pages get each function alone */
// What the scripts below find in their pages.
declare const location: { protocol: string };
declare const document: { body: { innerText: string } };
declare const DataTransfer: new () => { items: { add(file: File): void }; files: object };
declare const KeyboardEvent: new (type: string, options: object) => Event;
declare const pet: EventTarget;
declare const sound: CompanionSound | undefined;
declare const clickAudio: (EventTarget & { ended: boolean }) | undefined;

async function lookAround({ page, until }: PageTools, { transport }: { transport: string }): Promise<void> {
  const assertTrue = (holds: unknown, problem: string) => {
    if (!holds) throw new Error(problem);
  };
  const read = async (path: string) => (await fetch(path)).json() as Promise<never>;

  assertTrue(location.protocol === 'app:', 'not an app:// renderer');
  assertTrue(!('require' in page) && !('process' in page), 'Node globals exposed');
  const { workspace, windowChrome, runtime } = page.brivora ?? {};
  if (!workspace || !windowChrome || !runtime) throw new Error('preload missing');
  const { serviceWorker } = navigator as { serviceWorker?: { controller: object | null } };
  assertTrue(!serviceWorker?.controller, 'Service Worker bypassed desktop transport');
  const info = await runtime.info();
  assertTrue(info.transport === transport && info.ports.web === null, 'wrong transport');
  assertTrue(info.userDataHome.includes('brivora-demo-'), 'state not isolated');

  const { entries }: { entries: InboxEntry[] } = await read('/api/inbox/history');
  const entry = entries.find(({ id }) => id === 'demo-inbox-power-research');
  if (!entry) throw new Error('power report missing');
  const { files }: { files: { href: string; path: string }[] } = await read(`/api/inbox/${entry.id}/files`);
  const [report] = files;
  if (report === undefined || files.length !== 2) throw new Error('report/checklist links missing');
  const text = await (await fetch(report.href)).text();
  assertTrue(text.includes('From AI demand to power delivery'), 'report fetch failed');
  const native = await workspace.readFile({ id: entry.workspaceId, path: report.path });
  assertTrue(native.kind === 'ok' && native.content === text, 'native and API files disagree');
  const outside = await workspace.readFile({ id: entry.workspaceId, path: '../outside.txt' });
  assertTrue(outside.kind === 'invalid_path', 'native file traversal allowed');

  const session = `/api/workspaces/${encodeURIComponent(entry.workspaceId)}/sessions/${encodeURIComponent(entry.origin?.sessionId ?? '')}`;
  const { snapshot }: { snapshot?: { messages?: unknown[] } } = await read(`${session}/web`);
  assertTrue((snapshot?.messages?.length ?? 0) >= 8, 'linked conversation missing');
  assertTrue((await fetch('/api/deliberately-unmocked')).status === 501, 'unmocked API silently succeeded');
  const { authed }: { authed: boolean } = await read('/api/auth/status');
  assertTrue(authed, 'demo authentication failed');
  await until(() => page.document.querySelector('button'), 15_000, 'Preact UI failed to mount');
}

async function hideCompanion({ page, until, all }: PageTools): Promise<void> {
  const notReady = 'Companion menu not ready';
  const item = () => all('[role=menuitem]').find(({ textContent }) => textContent === 'Hide pet');
  (await until(() => page.document.querySelector('.bv-application-menu'), 5000, notReady)).click();
  (await until(item, 5000, notReady)).click();
  await until(() => all('[role=menuitem]').length === 0, 5000, notReady);
  await until(async () => (await page.brivora?.companion?.getVisible()) === false, 5000, 'Companion did not hide');
}

async function showCompanion({ page, until, all }: PageTools): Promise<void> {
  const end = Date.now() + 5000;
  page.document.querySelector('.bv-application-menu')?.click();
  const item = () => all('[role=menuitem]').find(({ textContent }) => textContent === 'Show pet');
  (await until(item, 5000, 'Show pet recovery entry missing')).click();
  await until(() => page.brivora?.companion?.getVisible(), end - Date.now(), 'Companion did not show');
}

async function importSound({ page, until, all }: PageTools, { wav }: { wav: string }): Promise<void> {
  const end = Date.now() + 15_000;
  const input = await until(() => page.document.querySelector('input[type=file]'), 10_000, 'Pet settings route missing');
  const transfer = new DataTransfer();
  transfer.items.add(new File([Uint8Array.from(atob(wav), (byte) => byte.charCodeAt(0))], 'smoke-click.wav', { type: 'audio/wav' }));
  Object.assign(input, { files: transfer.files }).dispatchEvent(new Event('change', { bubbles: true }));
  const isImported = async () => (await page.brivora?.companion?.getSound())?.source?.name === 'smoke-click.wav';
  await until(isImported, end - Date.now(), () => `Pet audio import failed: ${document.body.innerText}`);
  const preview = all('button').find(({ textContent }) => textContent === 'Preview');
  if (!preview || preview.disabled) throw new Error('Audio preview unavailable');
  preview.click();
}

async function hearClick({ until }: PageTools): Promise<void> {
  const end = Date.now() + 5000;
  await until(() => clickAudio, 5000, 'Sound did not reach pet');
  pet.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await until(() => clickAudio?.ended, end - Date.now(), 'Click sound did not play');
}

const muteCompanion = async ({ page }: PageTools) => page.brivora?.companion?.updateSound({ enabled: false, volume: 0.2 });

async function hearNothing({ until, pause }: PageTools): Promise<void> {
  await until(() => sound?.enabled === false, 5000, 'Mute did not synchronize');
  let hasPlayed = false;
  clickAudio?.addEventListener('play', () => (hasPlayed = true), { once: true });
  pet.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await pause(150);
  if (hasPlayed) throw new Error('Muted pet played audio');
}

async function restoreSound({ page, until, all }: PageTools): Promise<void> {
  all('button')
    .find(({ textContent }) => textContent === 'Restore defaults')!
    .click();
  const isRestored = async () => (await page.brivora?.companion?.getSound())?.source?.name === 'Brivora default (Soft double).wav';
  await until(isRestored, 5000, 'Reset failed');
}
