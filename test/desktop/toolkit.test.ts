/*
 * Checks the toolkit that other tests run on, through the name `electron` as the shell imports it.
 * The first test sends values both ways through a page's bridge, the second opens boxes and
 * answers them. Each takes a toolkit of its own, whose disposal clears handlers, windows and boxes
 * before the next.
 */
import { join } from 'node:path';
import { BrowserWindow, dialog, ipcMain, protocol } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit } from './toolkit.ts';

const preload = join(import.meta.dirname, 'bridge.fixture.ts');

test('a page gets copies of what its bridge exposes, and failures in the words of the toolkit', async () => {
  using toolkit = useToolkit();
  ipcMain.handle('ask', (event, given: unknown) => {
    if (given === 'fail') throw new RangeError('too far');
    return [event.senderFrame?.url, given];
  });
  const told: unknown[] = [];
  ipcMain.on('tell', (_event, value: unknown) => told.push(value));
  protocol.handle('app', ({ url }) => new Response(`the page of ${url}`));
  const window = new BrowserWindow({ webPreferences: { preload } });
  await window.loadURL('app://brivora/start');
  const run = (script: string) => window.webContents.executeJavaScript(script);

  expect(await run('bridge.ask({ bytes: new Uint8Array([0, 255]), none: undefined })')).toEqual([
    'app://brivora/start',
    { bytes: new Uint8Array([0, 255]), none: undefined },
  ]);
  await expect(run('bridge.ask("fail")')).rejects.toThrow("Error invoking remote method 'ask': RangeError: too far");
  await expect(run('bridge.ask(() => 1)')).rejects.toThrow('An object could not be cloned.');
  // The 2 is written to what `share` returned. Neither the page's own object nor a second call
  // shows it, so both directions copy.
  expect(await run('const mine = { seen: 0 }; bridge.share(mine).seen = 2; [mine.seen, bridge.share().seen]')).toEqual([0, 0]);
  expect(await run('bridge.ask = 1; delete bridge.tell; [typeof bridge.ask, typeof bridge.tell, typeof require]')).toEqual([
    'function',
    'function',
    'undefined',
  ]);

  await run('bridge.onSaid((value) => bridge.tell(["heard", value]))');
  window.webContents.send('said', 5);
  // The window's `send` records the message at once; `told` is read only after another round trip
  // to the page.
  expect(toolkit.system.sent).toEqual([{ url: 'app://brivora/start', channel: 'said', args: [5] }]);
  expect(await run('fetch("/more").then((answer) => answer.text())')).toBe('the page of app://brivora/more');
  expect(told).toEqual([['heard', 5]]);
});

test('a box stays open until it is answered, with one of its own buttons', async () => {
  using toolkit = useToolkit();
  const box = dialog.showMessageBox({ title: 'Sure?', message: 'Really?', buttons: ['Yes', 'No'], cancelId: 1 });
  // The box was opened without `await` and is still pending here. "No" is the second button, hence
  // response 1.
  toolkit.answer('No');
  expect(await box).toMatchObject({ response: 1 });
  toolkit.answer('Perhaps');
  await expect(dialog.showMessageBox({ title: 'Sure?', message: '', buttons: ['Yes'] })).rejects.toThrow('no button "Perhaps"');
  toolkit.answer(null);
  expect(await dialog.showOpenDialog({})).toEqual({ canceled: true, filePaths: [] });
  // The box whose answer was refused is recorded too.
  expect(toolkit.system.boxes).toMatchObject([{ kind: 'message', title: 'Sure?' }, { kind: 'message' }, { kind: 'open' }]);
});
