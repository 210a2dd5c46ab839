// The desktop window between the owner's systems: its own, a second one on this computer, and one on another machine.
import { execFile } from 'node:child_process';
import { rename } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '@corvask/base/error-code.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { hasSshServer, sshNetwork } from '@corvask/testing/ssh-host.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { bootstrapLockDir, withConfigBootstrapLock } from '#src/core/config-bootstrap-lock.ts';
import { faultsOf, hasBrowser, pictured } from '../browser/owner-browser.ts';
import { startDesktop } from './start-desktop.ts';

const bin = resolve(import.meta.dirname, '../../bin');
const runs = promisify(execFile);

/** One that has just asked something may have ended by itself. */
function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch (error) {
    // ESRCH means that the process is gone already, which is as good as killed. Anything else,
    // such as a missing permission, still fails the test.
    if (errorCode(error) !== 'ESRCH') throw error;
  }
}

// One long test, because each step starts from the system and the page where the last one left the
// window.
test.skipIf(!hasBrowser || !hasSshServer)('the window goes over to other systems and comes back', { timeout: 480_000 }, async () => {
  await using home = await tempHome();
  const network = await sshNetwork(home.root);
  await using far = await network.open('far', `${bin}:/usr/bin:/bin`);
  // The command line and the desktop get the same PATH and HOME, so both work with the machines of
  // this test.
  const env = { PATH: network.path, HOME: home.root };
  const own = home.path('.brivora');
  const brivora = (...args: string[]) => runs(join(bin, 'brivora'), args, { env });
  // Declared after `far` and before the desktop. Disposal runs backwards, so the desktop ends
  // first, then the servers are stopped, and only then does the other machine go.
  await using stops = new AsyncDisposableStack();
  stops.defer(() => void far.run('brivora server stop'));
  far.run('brivora server start');
  await brivora('machine', 'add', 'far', 'far');

  await using desktop = await startDesktop({ root: home.path('desktop'), env: { ...env, BRIVORA_HOME: own } });
  const page = await desktop.page('app://brivora/');
  page.setDefaultTimeout(60_000);
  await page.setViewportSize({ width: 1280, height: 800 });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const shows = (place: string) => page.getByTestId('data-home-current').getByText(place, { exact: true }).waitFor();
  // Kept because the page leaves this origin later. It is the address as Playwright sees it, on
  // which `/settings` and the comparison of origins are built.
  const ownAddress = page.url();

  // What would be lost is said first.
  await desktop.evaluate(`(async () => {
    const headers = { 'x-brivora-page': 'test', 'content-type': 'application/json' };
    const { workspace } = await (await fetch('/api/workspaces/chat/initialize', { method: 'POST', headers })).json();
    const request = { method: 'POST', headers, body: JSON.stringify({ agent: 'shell' }) };
    await fetch('/api/workspaces/' + workspace.id + '/sessions/spawn', request);
  })()`);
  await page.goto(new URL('/settings', ownAddress).href);
  await button('Go to Far').click();
  const question = page.getByRole('dialog');
  await question.getByText('is stopped.').waitFor();
  await pictured(page, 'leaving');
  // Cancelling leaves the window where it was, so the next step finds the same settings page.
  await question.getByRole('button', { name: 'Cancel' }).click();

  await button('Update Far').click();
  await question.getByText('Nothing has to be changed there.').waitFor();
  await question.getByRole('button', { name: 'Close' }).click();

  // The other computer is away for a while.
  const [known, away] = [home.path('ssh_config'), home.path('away')];
  // Moving the SSH configuration away makes the machine unreachable without touching its server;
  // moving it back is all that the repair takes.
  await rename(known, away);
  await button('Go to Far').click();
  await question.getByRole('button', { name: 'Leave it' }).click();
  await page.getByText('could not be reached over SSH').waitFor();
  // A failed departure has to leave the page on the window's own origin.
  expect(new URL(page.url()).origin).toBe(new URL(ownAddress).origin);
  await rename(away, known);

  // Lists the direct children of the shell whose command line matches. `pgrep` exits with 1 when
  // it finds none, which would reject, so that counts as empty output. The filter drops the piece
  // after the last newline: '123\n' gives ['123'].
  const runtimes = async () =>
    (await runs('pgrep', ['-P', String(desktop.pid), '-f', 'nerith']).catch(() => ({ stdout: '' }))).stdout.split('\n').filter(Boolean);
  expect(await runtimes()).toHaveLength(1);
  await button('Go to Far').click();
  await question.getByRole('button', { name: 'Leave it' }).click();
  await shows(join(far.home, '.brivora'));
  await button('Go back to the Brivora of this window').waitFor();
  await pictured(page, 'separated');
  expect(await faultsOf(page)).toEqual([]);
  // Polled, since the window's own runtime may need a moment to end after the page has moved.
  await expect.poll(runtimes).toEqual([]);

  // Another system runs the window's home now. The page can go there, but the window can't have it, until that system breaks down.
  const [port] = await freePorts(1);
  // Deferred before the start, so that a start which fails halfway is stopped as well.
  stops.defer(async () => {
    await brivora('server', 'stop');
  });
  await brivora('server', 'start', '--port', String(port));
  await button('Look again').click();
  await button('Go to This computer').click();
  await shows(own);
  // The other server still holds this home, so the way back is refused until it is stopped below.
  await button('Go back to the Brivora of this window').click();
  await page.getByText('Brivora runs already').waitFor();
  await pictured(page, 'taken');
  await brivora('server', 'stop');

  // The window's own system breaks down on the way back, while it waits for its settings.
  const breakDown = async () => {
    // The runtime appears some time after the click, so its process is awaited before it can be
    // killed.
    await button('Go back to the Brivora of this window').click();
    await expect.poll(runtimes).toHaveLength(1);
    process.kill(Number((await runtimes())[0]), 'SIGKILL');
    await page.getByText('exited before it was ready').waitFor();
  };
  // The lock is held for as long as `breakDown` runs. It keeps the new runtime waiting for its
  // settings; without it the start could be over before the kill.
  await withConfigBootstrapLock(breakDown, { lockDir: bootstrapLockDir(own), env: {} });

  await button('Go back to the Brivora of this window').click();
  // The window returns to the page from which it left, not to the start page.
  await page.waitForURL(new URL('/settings', ownAddress).href);
  await button('Go to Far').click();
  await shows(join(far.home, '.brivora'));
  // The line there is cut, and is opened again.
  for (const connection of await network.connections()) kill(connection);
  await page.reload();
  await shows(join(far.home, '.brivora'));
  // The old connections were killed, so one that is there now was opened for the reload.
  expect(await network.connections()).not.toEqual([]);
  expect(await desktop.quit()).toMatchObject({ code: 0 });
  // Quitting must also end the SSH connections that the window had opened.
  expect(await network.connections()).toEqual([]);
});
