/*
 * Starts the small shell of `shell.fixture.ts` as a process and checks it from outside. The
 * fixture prints what happens to it, so the tests wait for lines in its output and ask for the
 * rest through `run` and `evaluate`. The first test follows several starts in one home without a
 * browser; the second goes through one window in Chromium, where each step finds the page as the
 * last one left it. `await using` disposes in reverse order, so the shells end before their home
 * is removed.
 */
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { browserTest } from '../browser/owner-browser.ts';
import { startDesktop } from './start-desktop.ts';

const entry = join(import.meta.dirname, 'shell.fixture.ts');

test('a shell without a browser is answered, starts itself anew as it wishes, and ends with its own exit code', async () => {
  await using home = await tempHome();
  // The first shell takes 'Another' and relaunches. What is left, 'This', travels with its
  // environment to the second, which shows the same box again.
  await using first = await startDesktop({ root: home.root, entry, hasBrowser: false, answers: ['Another', 'This'] });
  await using second = await first.relaunched();
  await eventually(() => expect(second.output()).toContain('shown another'));
  expect(await second.evaluate('bridge.ask(new Uint8Array([1]))')).toEqual(new Uint8Array([1]));
  expect(await second.quit()).toEqual({ code: 0, signal: null });

  await using third = await startDesktop({ root: home.root, entry, hasBrowser: false });
  // Without prepared answers the box stays open, so it can be seen here before `answer` closes it.
  await eventually(async () => expect(await third.run(({ system }) => system.boxes.map(({ title }) => title))).toEqual(['Home']));
  await third.answer('Quit');
  expect(await third.ended).toEqual({ code: 3, signal: null });
});

browserTest('a page in Chromium meets the shell as in the toolkit', async () => {
  await using home = await tempHome();
  await using desktop = await startDesktop({ root: home.root, entry, answers: ['This'] });
  const heard = (line: string) => eventually(() => expect(desktop.output()).toContain(line));
  await heard('shown');

  // The bridge was there before the page's own scripts, and only in the main frame.
  expect(await desktop.evaluate('[document.title, inFrame, location.href, isSecureContext, innerWidth]')).toEqual([
    'function',
    'undefinedundefined',
    'app://brivora/start',
    true,
    400,
  ]);
  // JSON would turn the `undefined` in this list into null, and the bytes into a plain object.
  expect(await desktop.evaluate('bridge.ask([new Uint8Array([0, 255]), undefined])')).toEqual([new Uint8Array([0, 255]), undefined]);
  await expect(desktop.evaluate('bridge.ask("fail")')).rejects.toThrow("Error invoking remote method 'ask': RangeError: too far");
  await expect(desktop.evaluate('(async () => { throw new Error("mine") })()')).rejects.toThrow('mine');
  expect(await desktop.evaluate('fetch("/up", { method: "POST", body: new Uint8Array(3e7) }).then((answer) => answer.json())')).toEqual([
    'app://brivora/up',
    null,
    null,
    3e7,
  ]);

  // The text of this function is sent to the shell, so it can use nothing from the test around it.
  const png = await desktop.run(async ({ electron: { BrowserWindow } }) => {
    const contents = BrowserWindow.getAllWindows()[0]?.webContents;
    for (const type of ['mouseDown', 'mouseUp'] as const) contents?.sendInputEvent({ type, x: 50, y: 225, button: 'left', clickCount: 1 });
    return (await contents?.capturePage())?.toPNG();
  });
  // `true` is the event's `isTrusted`: the click came as real input, not from a script.
  await heard('told ["pressed",true]');
  const drawn = createCanvas(400, 300).getContext('2d');
  drawn.drawImage(await loadImage(Buffer.from(png ?? [])), 0, 0);
  // The point at 50,225 lies in the button and is opaque red, 255 0 0 255. The one at 300,225 lies
  // beside it and has to be fully transparent, 0 0 0 0.
  expect([...drawn.getImageData(50, 225, 1, 1).data, ...drawn.getImageData(300, 225, 1, 1).data]).toEqual([255, 0, 0, 255, 0, 0, 0, 0]);

  const page = await desktop.page('app://brivora/start');
  await page.evaluate('console.warn("careful")');
  await heard('warning careful');
  // The output only grows, so each text must fit its own line alone. The newline keeps the bare
  // address from matching a longer one such as `/turned`.
  for (const [link, told] of [
    ['#out', 'kept from https://elsewhere.example/\n'],
    ['#turn', 'kept from https://elsewhere.example/turned'],
    ['#window', 'no window for https://elsewhere.example/new'],
  ] as const) {
    await page.click(link, { noWaitAfter: true });
    await heard(told);
  }
  // None of the three links has moved the page.
  expect(await desktop.evaluate('location.href')).toBe('app://brivora/start');
  expect(await desktop.quit()).toEqual({ code: 0, signal: null });
});
