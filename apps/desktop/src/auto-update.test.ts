/*
 * Takes the updater through a series of releases on Linux, with a feed run by the test and a
 * program installed in a temporary home: none, an older one, a damaged one, one that stalls, one
 * that is replaced, a failed install and a completed one. Requests enter as the page's calls, and
 * results are read from the status, the messages sent, the files asked of the feed and the program
 * itself. The steps share one window, updater and feed, so each relies on the state left by the
 * one before. A second test covers the release page in an unpackaged application.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { eventually } from '@corvask/testing/eventually.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { installedApplication, updateFeed } from '#test/desktop/update-feed.ts';
import { configureAutoUpdate, type AutoUpdateHooks } from './auto-update.ts';

const at = (version: string) => `https://download.corvask.example/releases/tag/v${version}`;

test.skipIf(process.platform !== 'linux')('a release is found, loaded, checked, and installed once the owner says so', async () => {
  await using home = await tempHome();
  await using feed = await updateFeed();
  const { program, resources } = await installedApplication(home.root, { feed: feed.url });
  // The updater takes the file to replace from APPIMAGE, and keeps its downloads below
  // XDG_CACHE_HOME. Both must lie in the temporary home.
  vi.stubEnv('APPIMAGE', program);
  vi.stubEnv('XDG_CACHE_HOME', home.path('cache'));
  Object.assign(process, { resourcesPath: resources });
  onTestFinished(() => {
    vi.unstubAllEnvs();
    Object.assign(process, { resourcesPath: undefined });
  });
  using toolkit = useToolkit({ isPackaged: true });
  const window = toolkit.open('app://brivora/');
  const steps: string[] = [];
  let letGo: (() => void) | undefined;
  let late: Promise<unknown> | undefined;
  const hooks: AutoUpdateHooks = {
    async beforeInstall(version, report) {
      // `push` returns the new length, so just the first attempt, which finds `steps` empty,
      // fails.
      if (steps.push(`before ${version}`) === 1) throw new Error('no room');
      report('stopping-services');
      // By the second attempt these hold the release and the promise of the stalled check further
      // down, which thus ends in the middle of the installation.
      letGo?.();
      await late;
      await delay(100); // a download would have begun by now
    },
    onInstallHandoff: (version) => void steps.push(`handoff ${version}`),
    onInstallFailure: (error) => void steps.push(String(error)),
  };
  // Drives the silence timer alone; the short pause before an installation still takes real time.
  const clock = manualClock();
  configureAutoUpdate(window, hooks, clock);
  const ask = (name: string, ...args: unknown[]) => toolkit.invoke(window, `brivora:updater:${name}`, ...args);
  const sent = () => toolkit.system.sent.map(({ args: [status] }) => status);
  const latest = () => ask('get-status');
  const check = () => ask('check-for-updates');
  const ready = (version: string) => eventually(async () => expect(await latest()).toMatchObject({ phase: 'downloaded', version }));

  // Without a release to install.
  expect(await latest()).toBe(null);
  await expect(ask('install-and-restart')).rejects.toThrow('No downloaded update is ready to install.');
  await check();
  expect(await latest()).toEqual({ phase: 'error', message: expect.stringMatching(/^Cannot find .*404 Not Found$/) });
  feed.asked.length = toolkit.system.sent.length = 0;
  feed.publish('0.0.9'); // older than this one
  // Both calls get the same promise while a check is running, hence a single request for the
  // metadata.
  expect(await Promise.all([check(), check()])).toEqual([{ supported: true }, { supported: true }]);
  expect(feed.asked).toEqual(['latest-linux.yml']);
  expect(sent()).toEqual([]);

  feed.publish('0.2.0', { isDamaged: true });
  await check();
  // The check ends once the download has begun. The failed checksum arrives later, through the
  // updater's `error` event.
  await eventually(async () => expect(await latest()).toMatchObject({ phase: 'error', message: expect.stringContaining('sha512') }));
  await expect(ask('install-and-restart')).rejects.toThrow('No downloaded update');

  // A feed that stops answering, asked or in the middle of a release, is given up, and may be asked again.
  feed.publish('0.2.0');
  // With `.yml` the check itself fails; with `.AppImage` it has already succeeded, and the
  // download fails. Advancing by 60,000 ms reaches the silence limit exactly, which closes the
  // connections.
  for (const ending of ['.yml', '.AppImage'] as const) {
    letGo = feed.holdFiles(ending);
    const asked = check();
    const { length } = feed.asked;
    await eventually(() => expect(feed.asked.slice(length).join()).toContain(ending));
    await clock.advance(60_000);
    await asked;
    await eventually(async () =>
      expect(await latest()).toEqual({ phase: 'error', message: 'The server of the releases stopped answering.' }),
    );
    letGo();
  }
  await check();
  await ready('0.2.0');
  // The timer is stopped when the download's promise settles, which may be after the status says
  // `downloaded`.
  await eventually(() => expect(clock.waiting()).toEqual([]));

  // A newer one takes its place: until that is here, there is nothing to install.
  feed.publish('0.3.0');
  letGo = feed.holdFiles('.AppImage');
  await check();
  // Finding 0.3.0 has already cleared the downloaded 0.2.0, so the request to install is refused.
  expect(await latest()).toEqual({ phase: 'available', version: '0.3.0', releaseUrl: at('0.3.0') });
  await expect(ask('install-and-restart')).rejects.toThrow('No downloaded update');
  letGo();
  await ready('0.3.0');
  expect(existsSync(program)).toBe(true);

  await expect(ask('install-and-restart')).rejects.toThrow('no room');
  // The failure leaves the downloaded version in place and ends the attempt, so 0.3.0 can be
  // installed below without another check.
  expect(await latest()).toEqual({ phase: 'error', message: 'no room' });
  expect(window.drawn.progress).toBe(-1);
  toolkit.system.sent.length = 0;

  // A check that ends while the services stop must not touch what is about to be installed.
  feed.publish('0.4.0');
  letGo = feed.holdFiles('.yml');
  // Begun before the installation, or the handler would answer at once without asking the feed.
  late = check();
  // The first call marks the installation before it first waits, so the second returns at once and
  // `beforeInstall` runs once for the pair.
  expect(await Promise.all([ask('install-and-restart'), ask('install-and-restart')])).toEqual([{ ok: true }, { ok: true }]);
  expect(sent()).toEqual(
    ['preparing', 'stopping-services', 'handing-off'].map((stage) => ({ phase: 'installing', version: '0.3.0', stage })),
  );
  expect(window.drawn.progress).toBeGreaterThan(1); // it has no end that is known
  expect(steps).toEqual(['before 0.3.0', 'Error: no room', 'before 0.3.0', 'handoff 0.3.0']);
  expect(await readFile(program, 'utf8')).toContain('0.3.0');
  await eventually(async () => expect(await readFile(`${program}.started`, 'utf8')).toBe('0.3.0\n'));
  await eventually(() => expect(toolkit.system.exits).toEqual([0]));
  expect(feed.asked).not.toContain('Brivora-0.4.0.AppImage');
});

// Whatever is not a string, or is empty, falls back to the downloaded version; with none, the
// general page opens. The path with `../` fails the version pattern, so nothing opens.
test.for([
  [undefined, ''],
  ['', ''],
  ['2.1.0', '/tag/v2.1.0'],
  ['2.1.0-beta.1', '/tag/v2.1.0-beta.1'],
  ['2.1.0/../../../other', undefined],
  [['2.1.0'], ''],
] as const)('the page of release %j is %j', async ([version, path]) => {
  using toolkit = useToolkit();
  const window = toolkit.open('app://brivora/');
  configureAutoUpdate(window, { beforeInstall: () => Promise.resolve() });
  const ask = (name: string, ...args: unknown[]) => toolkit.invoke(window, `brivora:updater:${name}`, ...args);
  await ask('open-release', version).catch(() => undefined);
  expect(toolkit.system.opened).toEqual(path === undefined ? [] : [`https://download.corvask.example/releases${path}`]);
  // The handlers are registered even when updates are disabled, so the page gets an answer with
  // the reason.
  expect(await ask('check-for-updates')).toEqual({ supported: false, reason: 'not-packaged' });
  await expect(ask('install-and-restart')).rejects.toThrow('No downloaded update is ready to install.');
});
