/*
 * Sends theme messages to a Windows-configured window from its own main frame, from an inner frame
 * and from another window, and looks at which of them reach the overlay. It then checks that
 * closing the window frees the channel. A table covers how the selected input source is read from
 * JSON.
 */
import { ipcMain } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { readSelectedInputSourceIdFromJson } from './keyboard-input-source.ts';
import { configureWindowChrome } from './window-chrome.ts';

const channel = 'brivora:window-chrome:theme';
const dark = { color: '#101112', symbolColor: '#FAFBFC' };

test('only the own page colours the title bar, and only with colours', async () => {
  using toolkit = useToolkit();
  const window = toolkit.open('app://brivora/settings');
  configureWindowChrome(window, 'win32');
  // None may change the overlay: '#fff' has three digits where six are asked for, and the last
  // lacks `symbolColor`.
  for (const wrong of [undefined, 'red', { ...dark, color: '#fff' }, { color: dark.color }]) await toolkit.invoke(window, channel, wrong);
  await toolkit.invoke(toolkit.frame(window, 'app://brivora/inside'), channel, dark);
  await toolkit.invoke(toolkit.open('app://brivora/'), channel, dark);
  expect(window.drawn.overlay).toBeUndefined();
  await toolkit.invoke(window, channel, dark);
  expect(window.drawn.overlay).toEqual({ ...dark, height: 44 });
  window.destroy();
  // Electron throws on a second handler for a channel, so this passes only if 'closed' has removed
  // the first.
  expect(() => ipcMain.handle(channel, () => undefined)).not.toThrow();
});

test.for([
  ['not json', undefined],
  ['{}', undefined],
  ['[{"Input Mode":" pinyin "},{"InputSourceKind":"Keyboard NON KEYBOARD Input"},"x"]', 'pinyin'],
  ['[{"Bundle ID":"a"},{"Input Mode":" ","Bundle ID":"b"}]', 'b'],
])('the keyboard in use according to %s', ([json, id]) => {
  expect(readSelectedInputSourceIdFromJson(json ?? '')).toBe(id);
});
