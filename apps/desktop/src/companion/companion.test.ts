import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { app, BrowserWindow, ipcMain, screen, type Rectangle } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit, type ShownWindow } from '#test/desktop/toolkit.ts';
import { createCompanion } from './companion.ts';

const appHome = resolve(import.meta.dirname, '../../../..');
const wide = { x: 0, y: 0, width: 4000, height: 2000 };

/** A companion beside its owner's window, on a screen of its own. Its page has not said yet that it is ready. */
function opened({ saved, workAreas = [wide], scaleFactor = 1 }: { saved?: object; workAreas?: Rectangle[]; scaleFactor?: number } = {}) {
  const toolkit = useToolkit({ workAreas, scaleFactor });
  const file = join(app.getPath('userData'), 'companion.json');
  // Written before the companion is made, because it takes its size and place from the file as it
  // opens.
  if (saved) writeFileSync(file, JSON.stringify(saved));
  const owner = toolkit.open('app://brivora/');
  const window = createCompanion(owner, { env: {}, appHome }) as ShownWindow;
  const tell = (name: string, ...input: unknown[]) => toolkit.send(window, `brivora:companion:${name}`, ...input);
  // The values sent on one channel, oldest first, whichever window they went to.
  const pushed = (name: string) =>
    toolkit.system.sent.filter(({ channel }) => channel === `brivora:companion:${name}`).map(({ args }) => args[0]);
  return {
    ...toolkit,
    owner,
    window,
    tell,
    pushed,
    place: () => window.getPosition(),
    // Undefined as long as nothing has been saved.
    kept: () => (existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as unknown) : undefined),
    endDrag: (cancelled = false) => toolkit.invoke(window, 'brivora:companion:end-drag', cancelled),
    menu: () => {
      tell('menu');
      return toolkit.system.menus.at(-1) ?? [];
    },
  };
}

/**
 * The place without a usable saved one: the lower right corner, 24 pixels from both edges, which
 * is 3382, 1613.
 */
const atFirst = { x: 4000 - 594 - 24, y: 2000 - 363 - 24, width: 594, height: 363 };

// Size and place are judged apart: an unknown size falls back to 220 and keeps the place, while
// half a place is dropped whole. A place beyond the screen is moved in just far enough: 9000
// becomes 4000 - 459 = 3541.
test.for([
  ['nothing', undefined, atFirst],
  ['a size that there is not', { size: 200, x: 5, y: 7 }, { x: 5, y: 7, width: 594, height: 363 }],
  ['half a place', { size: 220, x: 5 }, atFirst],
  ['a place that no screen has', { size: 220, x: 1e300, y: 5 }, atFirst],
  ['a place on a screen that is gone', { size: 170, x: 9000, y: 100 }, { x: 4000 - 459, y: 100, width: 459, height: 281 }],
] as const)('it stands where it was left, having kept %s', ([, saved, bounds]) => {
  using companion = opened(saved && { saved });
  expect(companion.window.getBounds()).toEqual(bounds);
});

test('it is shown once its page is ready, unless its owner has hidden it', async () => {
  using companion = opened();
  const { window, owner, tell, invoke } = companion;
  const drawn = () => [window.isVisible(), window.isFocused(), window.drawn.clickThrough, window.isAlwaysOnTop()];
  expect(drawn()).toEqual([false, false, true, true]);
  // Toggling gives the new state. Hidden before the page is ready, it must stay hidden when
  // `ready` comes.
  expect(await invoke(owner, 'brivora:companion:toggle')).toBe(false);
  tell('ready');
  expect(window.isVisible()).toBe(false);
  expect(await invoke(owner, 'brivora:companion:toggle')).toBe(true);
  // Shown, but without taking the focus, and presses still go through it.
  expect(drawn()).toEqual([true, false, true, true]);
  expect(companion.pushed('visibility')).toEqual([false, true]);
  await expect.poll(companion.kept).toEqual({ x: atFirst.x, y: atFirst.y, size: 220, enabled: true });
});

test('a press that hardly moves is no drag; a drag ends at the edge that is near', async () => {
  using companion = opened();
  const { system, tell, place, endDrag, window } = companion;
  tell('ready');
  system.cursor = { x: 3700, y: 1800 };
  tell('begin-drag');
  expect(window.drawn.clickThrough).toBe(false);
  // While a drag lasts this must not let presses through again, or the window would lose the
  // pointer that moves it.
  tell('interactive', false); // the pointer has run ahead
  expect(window.drawn.clickThrough).toBe(false);
  // Two pixels are too few for a drag: endDrag gives false, the window stays and nothing is saved.
  system.cursor = { x: 3702, y: 1800 };
  tell('move-drag');
  expect(await endDrag()).toBe(false);
  expect([place(), companion.kept()]).toEqual([[atFirst.x, atFirst.y], undefined]);

  tell('begin-drag');
  // Three pixels from where this drag began, at 3702, and no `move-drag` is sent: the window
  // follows the cursor by itself.
  system.cursor = { x: 3705, y: 1800 };
  await expect.poll(place).toEqual([atFirst.x + 3, atFirst.y]); // without any word of the page
  // 3300 to the left and 900 up from the start puts the window at 82, 713. That is near the left
  // edge, so it turns round and glides on to 0.
  system.cursor = { x: 402, y: 900 };
  expect(await endDrag()).toBe(true);
  expect(companion.pushed('flip').at(-1)).toBe(true);
  expect(place()[0]).toBeGreaterThan(0); // it glides
  await expect.poll(companion.kept).toEqual({ x: 0, y: 713, size: 220, enabled: true });

  tell('begin-drag');
  system.cursor = { x: 2000, y: 900 };
  tell('move-drag');
  // The cursor went from 402 to 2000, so the window went from 0 to 1598.
  expect(place()).toEqual([1598, 713]);
  // Cancelling puts it back where the drag began, yet the answer is true, because it had been
  // moved.
  expect(await endDrag(true)).toBe(true);
  expect(place()).toEqual([0, 713]);

  tell('reduced-motion', true);
  tell('begin-drag');
  // Let go at 50, near the edge again. With reduced motion there is no glide, so the place is read
  // without polling.
  system.cursor = { x: 2050, y: 900 };
  await endDrag();
  expect(place()).toEqual([0, 713]); // at once
});

test('it keeps its size on a scaled screen, however often it is moved', () => {
  using companion = opened({ scaleFactor: 1.25 });
  const { window, tell, system } = companion;
  const { width, height } = window.getBounds();
  tell('begin-drag');
  // Nine moves, so that a size rounded anew at each one would have grown or shrunk visibly.
  for (system.cursor.x = 10; system.cursor.x < 100; system.cursor.x += 10) tell('move-drag');
  expect(window.getBounds()).toMatchObject({ width, height });
});

test('its menu hides it, changes its size above the same spot, and leads to the window', async () => {
  using companion = opened({ saved: { size: 220, x: 1000, y: 800 } });
  const { window, owner, menu, system } = companion;
  companion.tell('ready');
  // The entries of this first menu are the ones clicked below; the next line opens another to read
  // its labels.
  const [open, hide, sizes] = menu();
  expect(menu().map(({ label }) => label)).toEqual(['打开 Brivora', 'Hide pet', '大小', '', '退出 Brivora']);
  expect(sizes?.submenu.map(({ label, checked }) => [label, checked])).toEqual([
    ['小', false],
    ['中', true],
    ['大', false],
  ]);
  sizes?.submenu[2]?.click();
  // The middle and the lower edge stay put: x is 1000 - (756 - 594) / 2 = 919, and y is 800 - (462
  // - 363) = 701.
  expect(window.getBounds()).toEqual({ x: 919, y: 701, width: 756, height: 462 });
  hide?.click();
  expect(window.isVisible()).toBe(false);
  // A click on the tray opens the menu too, and its second entry now offers the opposite.
  system.trays[0]?.emit('click');
  expect(system.menus.at(-1)?.[1]?.label).toBe('Show pet');
  owner.minimize();
  open?.click();
  expect([owner.isMinimized(), owner.isFocused()]).toEqual([false, true]);
  await expect.poll(companion.kept).toEqual({ x: 919, y: 701, size: 280, enabled: false });
});

test('it stays on a screen that is there', () => {
  // The second screen begins at 4000, so 4500 is a good place until that screen goes.
  using companion = opened({ saved: { size: 220, x: 4500, y: 100 }, workAreas: [wide, { ...wide, x: 4000 }] });
  expect(companion.place()).toEqual([4500, 100]);
  companion.system.workAreas.pop();
  screen.emit('display-removed');
  // The nearest place on the remaining screen; the height is kept.
  expect(companion.place()).toEqual([4000 - 594, 100]);
});

test('only its own page moves it, and only the page of its owner changes its sound', async () => {
  using companion = opened();
  const { owner, window, invoke, tell, frame, place, system } = companion;
  tell('ready');
  const change = 'brivora:companion:sound:update';
  // A frame inside the owner's window. Being in the right window is not enough; the sender must be
  // its main frame.
  const inner = frame(owner, 'https://elsewhere.example/');
  for (const stranger of [window, inner]) {
    await expect(invoke(stranger, change, { enabled: false })).rejects.toThrow('Unauthorized companion access');
  }
  await expect(invoke(inner, 'brivora:companion:sound:get')).rejects.toThrow('Unauthorized companion access');
  // Ending a drag from the wrong page is answered with false, not with an error.
  expect(await invoke(owner, 'brivora:companion:end-drag')).toBe(false);
  companion.tell('begin-drag');
  const before = place();
  system.cursor = { x: 500, y: 500 };
  // Emitted by hand, with the owner's main frame as sender, during a drag that would otherwise
  // follow the cursor.
  ipcMain.emit('brivora:companion:move-drag', { senderFrame: owner.webContents.mainFrame });
  expect(place()).toEqual(before);

  const muted = await invoke(owner, change, { enabled: false });
  expect(muted).toMatchObject({ enabled: false, source: { name: 'Brivora default (Soft double).wav' } });
  expect(await invoke(window, 'brivora:companion:sound:get')).toEqual(muted);
  // Twice, as both pages listen for changes of the sound.
  expect(companion.pushed('sound:changed')).toEqual([muted, muted]);
});

test('it goes with its owner, and leaves nothing behind', async () => {
  using companion = opened();
  const { owner, window, invoke, system } = companion;
  companion.tell('ready');
  const next = companion.open('app://brivora/');
  owner.destroy();
  expect([window.isDestroyed(), system.trays.length, screen.listenerCount('display-removed')]).toEqual([true, 0, 0]);
  await expect(invoke(next, 'brivora:companion:get-visible')).rejects.toThrow('No handler registered');
  // Electron refuses a second handler for a channel, so this would throw if the first companion
  // had left one.
  expect(createCompanion(next, { env: {}, appHome })).toBeDefined();
});

test('without its files, switched off, or where it could not be moved, there is none', () => {
  using toolkit = useToolkit();
  const owner = toolkit.open('app://brivora/');
  expect(createCompanion(owner, { env: { BRIVORA_DISABLE_COMPANION: '1' }, appHome })).toBeUndefined();
  // A missing sound file is an error, unlike the cases where no companion is wanted.
  expect(() => createCompanion(owner, { env: {}, appHome: toolkit.system.root })).toThrow('click.wav');
  // Under Wayland a program can't place its own windows, so there is no companion, unless Electron
  // runs through X11 as below.
  const wayland = { XDG_SESSION_TYPE: 'wayland' };
  if (process.platform === 'linux') expect(createCompanion(owner, { env: wayland, appHome })).toBeUndefined();
  // None of the attempts, not even the one that threw, has left a window.
  expect(BrowserWindow.getAllWindows()).toEqual([owner]);
  toolkit.system.switches['ozone-platform'] = 'x11';
  expect(createCompanion(owner, { env: wayland, appHome })).toBeDefined();
});
