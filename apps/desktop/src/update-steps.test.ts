/*
 * Tests what the shell does before an update, when its installation fails and at the next start.
 * `steps` collects diagnostic lines and reported stages in one list, so an expectation checks
 * their order against each other as well. Where an update is refused, the tests also check that no
 * stage was reported and no attempt recorded.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { acquireRuntimeLock } from '@corvask/guardian-runtime/runtime-lock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { app } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { homeOfOtherWindow } from './other-window.ts';
import { dataHomePreferencePath } from './startup-home.ts';
import { recordUpdateAttempt, UPDATE_ATTEMPT_FILE } from './update-attempt.ts';
import { reportPreviousUpdate, updateSteps } from './update-steps.ts';

function shell() {
  const toolkit = useToolkit({ version: '1.0.0' });
  const marker = join(app.getPath('userData'), UPDATE_ATTEMPT_FILE);
  const steps: unknown[] = [];
  const diagnostics = {
    path: '/logs/desktop.log',
    // Keeps the first line only, since the details of an error may go on over further lines.
    write: (source: string, text: string) => void steps.push([source, text.split('\n')[0]]),
  };
  return { toolkit, marker, steps, diagnostics, [Symbol.dispose]: () => toolkit[Symbol.dispose]() };
}

test('the owner hears of an installer that never took over, once, and a damaged record keeps nobody from starting', async () => {
  using here = shell();
  // Begun at time 0, so the attempt is far older than the 90 seconds after which it counts as
  // failed.
  await recordUpdateAttempt(here.marker, { fromVersion: '1.0.0', toVersion: '1.1.0', now: 0 });
  await reportPreviousUpdate(here.diagnostics);
  // The first report has renamed the record to `.failed`, so this one finds none and stays silent.
  await reportPreviousUpdate(here.diagnostics);
  // Not valid JSON: the record is put aside and counts as none, with no line in the log and no
  // box.
  await writeFile(here.marker, '{');
  await reportPreviousUpdate(here.diagnostics);
  expect(here.steps).toEqual([['updater', `handoff did not complete 1.0.0 -> 1.1.0; evidence=${here.marker}.failed`]]);
  expect(here.toolkit.system.boxes).toEqual([
    {
      kind: 'error',
      title: 'Brivora update did not finish',
      message:
        'The previous update to Brivora 1.1.0 did not complete. Brivora is still running 1.0.0.\n\n' +
        'You can retry from Settings, or install the release manually.\n\nDiagnostic log:\n/logs/desktop.log',
    },
  ]);
});

// Each row gives whether the shell is quitting, the words in the box, how often it relaunches and
// the exit codes.
test.for([
  [false, 'is still running on', 0, []],
  [true, 'will restart on', 1, [1]],
] as const)(
  'after a failed update the shell starts anew only when it had begun to stop: %s',
  async ([isQuitting, what, relaunches, exits]) => {
    using here = shell();
    const step = (name: string) => () => Promise.resolve(void here.steps.push(name));
    const { diagnostics } = here;
    const hooks = updateSteps({ diagnostics, stop: step('stop'), release: step('release'), isQuitting: () => isQuitting });
    await hooks.beforeInstall('1.1.0', (stage) => here.steps.push(stage));
    hooks.onInstallHandoff?.('1.1.0');
    await hooks.onInstallFailure?.(new Error('no room'));
    // Each stage is reported before its step is awaited, so the owner sees what the shell is
    // waiting for.
    expect(here.steps).toEqual([
      ['updater', 'starting 1.0.0 -> 1.1.0'],
      'stopping-services',
      'stop',
      'releasing-runtime',
      'release',
      ['updater', 'handing 1.1.0 to the native installer'],
      ['updater', 'installer handoff failed: Error: no room'],
    ]);
    const { system } = here.toolkit;
    const message = `no room\n\nBrivora ${what} the current version.\n\nDiagnostic log:\n/logs/desktop.log`;
    expect(system).toMatchObject({ boxes: [{ title: 'Brivora update failed', message }], relaunches, exits });
  },
);

test('nothing stops for an update that can’t take the application’s place', async () => {
  using here = shell();
  const appImage = join(here.toolkit.system.root, 'moved/Brivora.AppImage');
  const steps = updateSteps({ diagnostics: here.diagnostics, stop: nothing, release: nothing, isQuitting: () => false, appImage });
  await expect(steps.beforeInstall('1.1.0', (stage) => here.steps.push(stage))).rejects.toThrow(`${appImage} can't be replaced`);
  // The check comes before the record is written. A record left by a refused update would be
  // reported as a failed one at a later start.
  expect([here.steps, existsSync(here.marker)]).toEqual([[], false]);
});

test('no installer ends another window: its owner is told to close it first', async () => {
  using here = shell();
  await using homes = await tempHome();
  const home = homes.path('other');
  // Both homes are listed but only `other` is locked. The error must name that one, so being
  // listed isn't enough.
  await writeFile(dataHomePreferencePath(), JSON.stringify({ recentHomes: [homes.path('free'), home] }));
  // Held to the end of the test. Disposal runs in reverse order, so the lock is released before
  // the temporary homes are removed.
  await using _ = await lockOf(home);
  const before = (otherWindow: () => Promise<string | undefined>) =>
    updateSteps({ diagnostics: here.diagnostics, stop: nothing, release: nothing, isQuitting: () => false, otherWindow }).beforeInstall(
      '1.1.0',
      (stage) => here.steps.push(stage),
    );
  // With 0 as its argument the lookup reports the locked home. Without one, as in the last call,
  // it passes over the same lock.
  await expect(before(() => homeOfOtherWindow(0))).rejects.toThrow(`open, on ${home}`);
  expect([here.steps, existsSync(here.marker)]).toEqual([[], false]);
  await before(homeOfOtherWindow); // the lock is this process's own
  expect(here.steps).toContain('stopping-services');
});

/**
 * Declared below the tests that use it, which works because their bodies run only after the whole
 * module has been evaluated.
 */
const nothing = () => Promise.resolve();

async function lockOf(home: string) {
  const lock = await acquireRuntimeLock(`${home}/state/guardian.lock`, { launcher: 'guardian-desktop' });
  return { [Symbol.asyncDispose]: () => lock.release() };
}
