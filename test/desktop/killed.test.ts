// What is left of the owner's system and his orders when a process of it is killed, whichever it is and whatever it does.
import { readFile } from 'node:fs/promises';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { accountServiceLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from '../file-venue/file-venue.ts';
import { startDesktop, type Desktop } from './start-desktop.ts';
import { requestFromPage, leftoversOf, waitForPage, processesOf } from './window-api.ts';

/**
 * The output is read anew at each try, so the text may come before or after this call.
 */
const tells = (desktop: Desktop, text: string) => eventually(() => expect(desktop.output()).toContain(text));
/**
 * The list must have exactly one account, and a healthy one; orders sent earlier could be turned
 * away.
 */
const trading = (desktop: Desktop) =>
  eventually(async () =>
    expect(await requestFromPage(desktop, 'GET', '/trading/uta')).toMatchObject({ utas: [{ health: { status: 'healthy' } }] }),
  );

// Four starts share one home. The first is killed while it boots, the second in the middle of an
// order, the third loses its runtime, and the fourth its account service.
test.skipIf(process.platform !== 'linux')('after any kill the next start works, and knows of every order', async () => {
  await using machine = await tempHome();
  const home = machine.path('data');
  const venue = await installFileVenue(home);
  await writeUTAsConfig(() => [venue.account('a')], home);
  const start = () => startDesktop({ root: machine.root, env: { BRIVORA_HOME: home }, hasBrowser: false });
  const endsAlone = async (desktop: Desktop) => {
    // Only the shell is killed; it has no chance to stop its children. They must notice and end by
    // themselves, and the next start waits until none is left on this home.
    process.kill(desktop.pid, 'SIGKILL');
    await eventually(async () => expect(await processesOf(home)).toEqual([]));
  };

  await using starting = await start();
  await tells(starting, '[uta] bootstrap');
  await endsAlone(starting);

  await using ordering = await start();
  await tells(ordering, `the last run on ${home} was cut off: desktop-dev, process ${starting.pid}`);
  await waitForPage(ordering);
  await trading(ordering);
  const order = { nerithId: 'a|BTC', action: 'BUY', orderType: 'MKT', totalQuantity: '1' };
  await requestFromPage(ordering, 'POST', '/trading/uta/a/wallet/stage-place-order', order);
  const { hash } = await requestFromPage(ordering, 'POST', '/trading/uta/a/wallet/commit', { message: 'Buy it' });
  // The worst moment: the venue has taken the order, but its answer never reaches the application,
  // which therefore can't know whether it was placed.
  venue.fail({ method: 'placeOrder', when: 'after', act: 'hang' });
  // Not awaited, since no answer will come. The kill breaks the request off, and the empty catch
  // keeps that from failing the test.
  requestFromPage(ordering, 'POST', '/trading/uta/a/wallet/push', { expectedPendingHash: hash }).catch(() => undefined);
  await eventually(() => expect(venue.hasHung('placeOrder')).toBe(true));
  await endsAlone(ordering);
  venue.heal();

  await using traded = await start();
  await waitForPage(traded);
  await trading(traded);
  // The commit from before the kill must find its fill by asking the venue, as nobody pushes it
  // again.
  await eventually(async () => {
    const { commits } = (await requestFromPage(traded, 'GET', '/trading/uta/a/wallet/log')) as { commits: object[] };
    expect(commits.at(-1)).toMatchObject({ message: 'Buy it', operations: [{ change: expect.stringContaining('filled') }] });
  });
  expect(await requestFromPage(traded, 'GET', '/trading/uta/a/wallet/status')).toMatchObject({ pendingHash: null });
  // Exactly one: the order was neither lost nor placed a second time on recovery.
  expect(venue.book().orders).toHaveLength(1);
  const [runtime] = (await processesOf(home)).filter((line) => line.includes('nerith.mjs'));
  // Each line starts with the process number, and parsing stops at the first other character.
  // Without a matching line this is NaN, and the kill throws.
  process.kill(Number.parseInt(runtime ?? '', 10), 'SIGKILL');
  // The application can't live without its runtime, so it ends as a whole, with a code that tells
  // of the failure.
  expect(await traded.ended).toEqual({ code: 1, signal: null });
  expect(await processesOf(home)).toEqual([]);

  await using last = await start();
  await waitForPage(last);
  // The page can answer before the service holds its lock, so the holder is waited for. It names
  // the process to kill.
  const service = await eventually(async () => {
    const holder = await lockHolder(accountServiceLock(home));
    expect(holder).toBeDefined();
    return holder;
  });
  process.kill(service?.pid ?? 0, 'SIGKILL');
  await tells(last, 'trading offline, app stays up');
  const written = '[guardian] UTA exited unexpectedly code=null signal=SIGKILL';
  await eventually(async () => expect(await readFile(machine.path('logs/desktop.log'), 'utf8')).toContain(written));
  await requestFromPage(last, 'PUT', '/config/trading', { mode: 'pro' });
  // The output covers the whole run: one match from the start, and one from the service that the
  // change of mode brought back.
  await eventually(() => expect(last.output().match(/UTA online/g)).toHaveLength(2));
  // An impatient owner asks twice.
  for (const signal of ['SIGINT', 'SIGINT'] as const) process.kill(last.pid, signal);
  expect(await last.ended).toEqual({ code: 0, signal: null });
  expect(await leftoversOf(home)).toEqual([]);
});
