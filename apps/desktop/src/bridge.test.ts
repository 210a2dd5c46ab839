/*
 * Loads addresses in a window whose preload is bridge.ts, and checks from inside the page what it
 * is given as `brivora`. The tests reach the page through openPage, run scripts there, and play
 * the main process themselves, by a handler on ipcMain or by messages to the window. So both
 * directions are covered: what a page may call, and what is pushed to it.
 */
import { join } from 'node:path';
import { BrowserWindow, ipcMain, protocol } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';

async function openPage(url: string) {
  const toolkit = useToolkit();
  // The addresses in these tests use one of these three schemes, so each load gets an empty page
  // without a server or the network.
  for (const scheme of ['app', 'http', 'https']) protocol.handle(scheme, () => new Response(''));
  const window = new BrowserWindow({ webPreferences: { preload: join(import.meta.dirname, 'bridge.ts') } });
  await window.loadURL(url);
  return {
    window,
    run: (script: string) => window.webContents.executeJavaScript(script) as Promise<unknown>,
    // Lets a test hold the page with `using`, so the toolkit is put away even when an expectation
    // fails.
    [Symbol.dispose]: () => toolkit[Symbol.dispose](),
  };
}

const relayed = ['desktopConnection', 'desktopMachine', 'updater', 'windowChrome'];
const whole = [...relayed, 'companion', 'dataHome', 'keyboard', 'pty', 'runtime', 'workspace'];

// The groups hang on scheme, host and path together. `%61pi` is `api` written otherwise and must
// be refused like it, as must a path with `%ff`, which does not decode as UTF-8. `/apis` and an
// `/api/` in the query are no such paths.
test.for<[url: string, groups: string[]]>([
  ['app://brivora/chat?file=/api/', whole],
  ['app://brivora/apis', whole],
  ['app://brivora/api/workspaces/w/content?path=page.html', []],
  ['app://brivora/%61pi/workspaces/w/content', []],
  ['app://brivora/%61pi%2fworkspaces/%ff', []],
  ['app://brivora/relay/v1/status', []],
  ['app://elsewhere/', []],
  ['http://127.0.0.1:8123/chat', relayed],
  ['http://127.0.0.1/api/workspaces/w/content', []],
  ['http://127.0.0.1.example/', []],
  ['http://localhost:8123/', []],
  ['https://127.0.0.1/', []],
])('%s gets %j', async ([url, groups]) => {
  using page = await openPage(url);
  // A page without a bridge reads as an empty object, and so gives the empty list.
  expect(await page.run('Object.keys(window.brivora ?? {}).sort()')).toEqual(groups.toSorted());
});

test('a page reads what went wrong in the words of the window alone', async () => {
  using page = await openPage('app://brivora/');
  const failures: unknown[] = [
    new Error('spawn ENOENT: no such file'),
    new TypeError('not so'),
    Object.assign(new Error('sealed'), { toString: () => 'TypeError [ERR_SEALED]: sealed' }),
  ];
  // Each call takes the next failure off the list, so the calls below have to run in this order.
  ipcMain.handle('brivora:runtime:info', () => {
    throw failures.shift();
  });
  const message = () => page.run('brivora.runtime.info().catch((error) => error.message)');
  expect([await message(), await message(), await message()]).toEqual(['spawn ENOENT: no such file', 'not so', 'sealed']);
});

test('a page hears of updates what it can show, until it no longer listens', async () => {
  using page = await openPage('app://brivora/');
  // The same function is added twice and one registration is ended. Each status must then be heard
  // once: not twice, and not never.
  await page.run(
    'heard = []; hear = (status) => heard.push(status); end = brivora.updater.onStatus(hear); void brivora.updater.onStatus(hear)',
  );
  await page.run('end()');
  const release = { version: '2.0.0', releaseUrl: 'https://example.com/2' };
  // A case with one entry is a status that the page must not hear of.
  const cases: [pushed: unknown, heard?: object][] = [
    [
      { phase: 'available', ...release, notes: '<b>' },
      { phase: 'available', ...release },
    ],
    [{ phase: 'available', version: 2 }, { phase: 'available' }],
    [
      { phase: 'downloading', percent: 50, version: '2.0.0' },
      { phase: 'downloading', percent: 50, version: '2.0.0' },
    ],
    [{ phase: 'downloaded', version: '2.0.0' }],
    [{ phase: 'downloaded', ...release, version: '' }],
    [
      { phase: 'downloaded', ...release },
      { phase: 'downloaded', ...release },
    ],
    [{ phase: 'installing', version: '2.0.0', stage: 'dancing' }],
    [
      { phase: 'installing', version: '2.0.0', stage: 'handing-off' },
      { phase: 'installing', version: '2.0.0', stage: 'handing-off' },
    ],
    [
      { phase: 'error', message: 404 },
      { phase: 'error', message: 'Update check failed.' },
    ],
    [{ phase: 'idle' }],
    [null],
  ];
  for (const [pushed] of cases) page.window.webContents.send('brivora:updater:status', pushed);
  expect(await page.run('heard')).toEqual(cases.flatMap(([, heard]) => heard ?? []));
});
