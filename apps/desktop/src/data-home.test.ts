import { expect, test } from 'vitest';
import { dedupeRecentDataHomes, parseDataHomePreferences } from './data-home.ts';

test('of a stored choice only what fits is taken', () => {
  const stored = { version: 7, selectedHome: '/a/../b', recentHomes: ['/c', 5, ' ', 'd', '/b'], askOnStartup: 'true' };
  expect(parseDataHomePreferences(stored)).toEqual({
    version: 1,
    selectedHome: '/b',
    recentHomes: ['/b', '/c'],
    askOnStartup: false,
    startupPromptCompleted: false,
  });
  expect(parseDataHomePreferences({ selectedHome: 'b' }).selectedHome).toBeNull();
});

test('eight homes are remembered, each once', () => {
  const nine = Array.from({ length: 9 }, (_, index) => `/home/${index}`);
  expect(dedupeRecentDataHomes(nine)).toEqual(nine.slice(0, 8));
  expect(dedupeRecentDataHomes(['/Home', '/home'], 'win32')).toEqual(['/Home']);
  expect(dedupeRecentDataHomes(['/Home', '/home'], 'linux')).toEqual(['/Home', '/home']);
});
