// The application as it is installed: everything comes from its packed resources, and nothing is written there.
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, symlink } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { eventually } from '@corvask/testing/eventually.ts';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ACCEPTANCE } from '../../apps/desktop/src/acceptance/typed-lines.ts';
import type { WorkspaceAcceptanceReceipt } from '../../apps/desktop/src/acceptance/workspace-run.ts';
import { packDesktop } from '../../scripts/pack-desktop.ts';
import { installProgram, openCache } from '../../scripts/try-agents/programs.ts';
import { browserTest } from '../browser/owner-browser.ts';
import { startDesktop, type Desktop } from './start-desktop.ts';
import { requestFromPage, waitForPage } from './window-api.ts';
import { installedApplication, updateFeed } from './update-feed.ts';

// Packed once for all that is tried here.
let packing: Awaited<ReturnType<typeof tempHome>>;
/**
 * Shared like the packed resources. The first test publishes a release here.
 */
let feed: Awaited<ReturnType<typeof updateFeed>>;
let resources: string;
beforeAll(async () => {
  // These two don't need each other and start together. Packing has to wait for both, because it
  // writes into the one and is given the address of the other.
  [packing, feed] = await Promise.all([tempHome(), updateFeed()]);
  resources = await packDesktop(packing.root, { version: '0.1.0', feed: feed.url });
}, 180_000);
afterAll(async () => {
  // The feed stops before the directory with the packed application is removed.
  await feed[Symbol.asyncDispose]();
  await packing[Symbol.asyncDispose]();
});
/**
 * A function, because `resources` has no value until `beforeAll` is through.
 */
const entry = () => join(resources, 'app/programs/desktop.mjs');

/**
 * Paths only, sorted so that two listings can be compared. A file whose contents changed would not
 * show.
 */
const pathsIn = async (directory: string) => (await readdir(directory, { recursive: true })).toSorted();

/**
 * The check only sets the download going, so the status is asked until it says that 0.2.0 is
 * there. Installing earlier would find nothing to install.
 */
const load = async (desktop: Desktop) => {
  await desktop.evaluate('brivora.updater.checkForUpdates()');
  const ready = { phase: 'downloaded', version: '0.2.0' };
  await eventually(async () => expect(await desktop.evaluate('brivora.updater.getStatus()')).toMatchObject(ready));
};
/** The shell may end before it answers. */
const install = (desktop: Desktop) => void desktop.evaluate('brivora.updater.installAndRestart()').catch(() => undefined);

test.skipIf(process.platform !== 'linux')(
  'an installed application trades, runs what agents run, and goes over to its next release',
  async () => {
    await using home = await tempHome();
    // The installed program is a file of its own in the home, apart from the packed resources: the
    // update replaces this file and leaves the resources alone.
    const { program } = await installedApplication(home.root, { feed: feed.url });
    // Taken before the first start, to show at the end that no run has added or removed anything
    // there.
    const packed = await pathsIn(resources);
    // Every start gets the same user directory, data and cache, so each finds what the one before
    // left. Only the version it reports differs.
    const start = (version = '0.1.0') =>
      startDesktop({
        root: home.path('user'),
        resources,
        entry: entry(),
        hasBrowser: false,
        env: { BRIVORA_HOME: home.path('data'), APPIMAGE: program, APPDIR: dirname(process.execPath), XDG_CACHE_HOME: home.path('cache') },
        system: { version },
      });

    await using desktop = await start();
    await waitForPage(desktop);
    const account = await requestFromPage(desktop, 'POST', '/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' });
    const uta = `/trading/uta/${account.id}`;
    await eventually(async () =>
      expect(await requestFromPage(desktop, 'GET', '/trading/uta')).toMatchObject({ utas: [{ health: { status: 'healthy' } }] }),
    );

    // An agent's terminal: its shell, its commands, and the way back to the system.
    const { workspace } = await requestFromPage(desktop, 'POST', '/workspaces', { tag: 'released', template: 'chat' });
    const { sessionId } = await requestFromPage(desktop, 'POST', `/workspaces/${workspace.id}/sessions/spawn`, { agent: 'shell' });
    const order = `--nerith-id '${account.id}|AAPL' --action BUY --order-type MKT --total-quantity 2 --commit-message 'Buy it'`;
    // The command is typed into the terminal as an agent would do it. `JSON.stringify` makes it a
    // literal for the page's script, with its quotes kept, and the line break at its end is what
    // runs it.
    await desktop.evaluate(`{
    const terminal = brivora.pty.connect({ sessionId: '${sessionId}', cols: 80, rows: 24 });
    brivora.pty.send(terminal, ${JSON.stringify(`nerith-uta order place ${order}\n`)});
  }`);
    // That the commit shows up here proves the whole way from the terminal to the trading service.
    // Its hash is needed for the push below, which names exactly what is approved.
    const pending = await eventually(async () => {
      const status = await requestFromPage(desktop, 'GET', `${uta}/wallet/status`);
      expect(status).toMatchObject({ pendingMessage: 'Buy it' });
      return status;
    });
    // Before the push, so that the market order has 95 to fill at.
    await requestFromPage(desktop, 'POST', `/simulator/uta/${account.id}/mark-price`, { nativeKey: 'AAPL', price: '95' });
    await requestFromPage(desktop, 'POST', `${uta}/wallet/push`, { expectedPendingHash: pending.pendingHash });
    const trades = { trades: [{ side: 'BUY', quantity: '2', price: '95' }] };
    await eventually(async () => expect(await requestFromPage(desktop, 'GET', `${uta}/trade-history`)).toMatchObject(trades));

    // The installer can't take over: the application is still there, and starts anew as it is.
    feed.publish('0.2.0');
    await load(desktop);
    // The download is taken away after it was reported as ready, so the handoff fails only when it
    // tries to move the file.
    await rm(home.path('cache/brivora-updater/pending/Brivora-0.2.0.AppImage'));
    install(desktop);
    // The failed handoff must bring up a new process by itself; the test doesn't start one.
    await using again = await desktop.relaunched();
    expect(await desktop.ended).toEqual({ code: 1, signal: null });
    await waitForPage(again);
    const log = () => readFile(home.path('user/logs/desktop.log'), 'utf8');
    expect(await log()).toContain('[updater] installer handoff failed: Error: Command failed: mv');
    // The old program is still in its place, not half replaced.
    expect(await readFile(program, 'utf8')).toContain('0.1.0');

    // The file was removed above, so it has to be downloaded again before a second try can work.
    await load(again);
    install(again);
    expect(await again.ended).toEqual({ code: 0, signal: null });
    // The new release is started by the installer and not by the test, and may write this only
    // after the old process has ended, hence the waiting.
    await eventually(async () => expect(await readFile(`${program}.started`, 'utf8')).toBe('0.2.0\n'));
    // The old process must have let go of the data, or the new release would find it taken.
    expect(existsSync(home.path('data/state/guardian.lock'))).toBe(false);
    expect(await pathsIn(resources)).toEqual(packed);

    // Plays the first start after the update. The resources are the same; only the reported
    // version has changed, and with it the application can tell that the update is complete.
    await using next = await start('0.2.0');
    await waitForPage(next);
    expect(await log()).toContain('[updater] completed 0.1.0 -> 0.2.0');
    // The window is there before the trading service answers.
    await eventually(async () => expect(await requestFromPage(next, 'GET', `${uta}/trade-history`)).toMatchObject(trades));
    expect(await next.quit()).toEqual({ code: 0, signal: null });
  },
);

// The checks that the application carries along, with its agent program. A model stands in behind both.

/** What each check has come to, by its name. */
const outcomes = ({ output }: Desktop) =>
  Object.fromEntries([...output().matchAll(/electron smoke ([\w ]+) → (.*)/g)].map(([, name, outcome]) => [name, outcome]));

/**
 * The beginning is fixed and the rest is a pattern: `ok('{')` accepts "ok {" with anything after
 * it, and a check that failed doesn't match.
 */
const ok = (details: string) => expect.stringMatching(new RegExp(`^ok ${details}`)) as string;

browserTest('an installed application passes its own checks: terminal, data home, trading mode, a workspace, first steps', async () => {
  await using home = await tempHome();
  const { bin } = await installProgram(await openCache(), 'pi');
  // This changes the shared resources, so it must come after the test above has compared their
  // paths.
  await mkdir(join(resources, 'runtime/vendor'));
  await symlink(resolve(bin, '../..'), join(resources, 'runtime/vendor/pi'));
  const { apiKey, assistantText: text, agentIssueId } = ACCEPTANCE;
  await using model = await modelEndpoint({ apiKey, text, command: `nerith-workspace issue create --id ${agentIssueId} --title Made` });
  const start = (name: string, checks: string[], env: Record<string, string>) => {
    // Each check is turned on by a variable of its own: 'PTY' becomes BRIVORA_DESKTOP_SMOKE_PTY
    // with the value 1.
    const switches = Object.fromEntries(checks.map((check) => [`BRIVORA_DESKTOP_SMOKE_${check}`, '1']));
    return startDesktop({
      root: home.path(name),
      resources,
      entry: entry(),
      env: { BRIVORA_HOME: home.path(name, 'data'), ...switches, ...env },
    });
  };

  // The way through the first steps needs the page for itself, and trading as it was.
  await using newcomer = await start('newcomer', ['ONBOARDING', 'EXIT'], {
    BRIVORA_ONBOARDING_TEST: '1',
    BRIVORA_CREDENTIAL_TEST_MODE: 'mock',
    BRIVORA_ONBOARDING_AI_BASE_URL: `${model.url}/v1`,
  });
  // Runs beside the newcomer, which is possible because each has its own root and data home.
  await using desktop = await start('owner', ['PTY', 'DATA_HOME', 'TRADING_MODE', 'WORKSPACE_ACCEPTANCE'], {
    BRIVORA_WORKSPACE_ACCEPTANCE_AI_BASE_URL: `${model.url}/v1`,
    BRIVORA_SMOKE_RECEIPT_PATH: home.path('receipt.json'),
  });
  // Counts outcomes of any kind, so a failed check ends the waiting as well, and the comparison
  // below then shows its message.
  await vi.waitFor(() => expect(Object.keys(outcomes(desktop))).toHaveLength(4), { timeout: 180_000, interval: 100 });
  expect(outcomes(desktop)).toEqual({
    pty: ok('workspace=\\S+ session=\\S+ inputSource=unknown$'),
    'data home': `ok source=environment lock=brivora-home-env data=${home.path('owner/data')}`,
    'trading mode': 'ok lite -> readonly -> lite',
    'workspace acceptance': ok('{'),
  });
  const { checks } = JSON.parse(await readFile(home.path('receipt.json'), 'utf8')) as WorkspaceAcceptanceReceipt;
  // One single false would add a second member to the set, and a receipt without checks would give
  // an empty one; both fail here.
  expect(new Set(Object.values(checks))).toEqual(new Set([true]));
  // Nobody asks the newcomer to quit: it ends by itself once its check is done. Its output is
  // given along to explain a failure.
  expect(await newcomer.ended, newcomer.output()).toEqual({ code: 0, signal: null });
  expect(outcomes(newcomer)).toEqual({ onboarding: ok('step=broker mode=lite pi=\\S+/vendor/pi/\\S+ runtime=ready/') });
});
