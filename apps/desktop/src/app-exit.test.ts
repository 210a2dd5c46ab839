/*
 * Plays the shell with a flag and a counter, and reads after each step how often a shutdown was
 * asked for and which exit codes were recorded.
 */
import { eventually } from '@corvask/testing/eventually.ts';
import { app, BrowserWindow } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { delayQuitUntilStopped } from './app-exit.ts';

test('the shell stops before the application ends, unless an installer has taken over: that one ends it', async () => {
  using toolkit = useToolkit();
  let hasStopped = false;
  let shutdowns = 0;
  delayQuitUntilStopped({ hasStopped: () => hasStopped, shutdown: () => (shutdowns += 1) });
  new BrowserWindow().destroy();
  expect([shutdowns, toolkit.system.exits]).toEqual([1, []]);
  // The counter's callback doesn't set the flag. Once it is set, closing a window no longer quits,
  // and a quit passes without another shutdown.
  hasStopped = true;
  new BrowserWindow().destroy();
  expect([shutdowns, toolkit.system.exits]).toEqual([1, []]);
  app.quit();
  await eventually(() => expect([shutdowns, toolkit.system.exits]).toEqual([1, [0]]));
});
