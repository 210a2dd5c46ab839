/*
 * Sends addresses through the guards of `keepToOwnPages`, and compares what the window may show
 * with what reached the owner's browser.
 */
import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { keepToOwnPages } from './app-window.ts';

test('the window keeps to its own pages, and starts nothing but the owner’s browser', () => {
  using toolkit = useToolkit();
  const { opened } = toolkit.system;
  // A new window each time, since the 300 ms pause between opened pages is kept for each call of
  // `keepToOwnPages`.
  const open = () => {
    const window = toolkit.open('app://brivora/');
    keepToOwnPages(window, (address) => address.startsWith('app://brivora/'));
    return window;
  };
  expect(toolkit.mayNavigate(open(), 'app://brivora/settings')).toBe(true);
  for (const address of ['file:///etc/passwd', 'ssh://elsewhere', 'http://elsewhere.example/', 'javascript:alert(1)']) {
    expect([toolkit.mayNavigate(open(), address), toolkit.mayOpen(open(), address)], address).toEqual([false, false]);
  }
  expect(opened).toEqual([]);
  expect(toolkit.mayNavigate(open(), 'https://elsewhere.example/turned', 'will-redirect')).toBe(false);
  expect(opened).toEqual(['https://elsewhere.example/turned']);

  // This window's own pause starts unused: the first advert opens, the other 999 fall within 300
  // ms. With the redirect above, that makes two.
  const flooded = open();
  for (let page = 0; page < 1000; page += 1) toolkit.mayOpen(flooded, 'https://elsewhere.example/advert');
  expect(opened).toHaveLength(2);
  expect([toolkit.may(flooded, 'openExternal'), toolkit.may(flooded, 'fullscreen')]).toEqual([false, true]);
});
