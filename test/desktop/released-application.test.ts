// The application as it is installed: everything comes from its packed resources, and nothing is written there.
import { existsSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { packDesktop } from '../../scripts/pack-desktop.ts';
import { startDesktop, type Desktop } from './start-desktop.ts';
import { ask, loaded } from './window-api.ts';
import { installedApplication, updateFeed } from './update-feed.ts';

const pathsIn = async (directory: string) => (await readdir(directory, { recursive: true })).toSorted();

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
    await using feed = await updateFeed();
    const { program } = await installedApplication(home.root, { feed: feed.url });
    const resources = await packDesktop(home.path('pack'), { version: '0.1.0', feed: feed.url });
    const packed = await pathsIn(resources);
    const start = (version = '0.1.0') =>
      startDesktop({
        root: home.path('user'),
        resources,
        entry: join(resources, 'app/programs/desktop.mjs'),
        hasBrowser: false,
        env: { BRIVORA_HOME: home.path('data'), APPIMAGE: program, APPDIR: dirname(process.execPath), XDG_CACHE_HOME: home.path('cache') },
        system: { version },
      });

    await using desktop = await start();
    await loaded(desktop);
    const account = await ask(desktop, 'POST', '/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' });
    const uta = `/trading/uta/${account.id}`;
    await eventually(async () =>
      expect(await ask(desktop, 'GET', '/trading/uta')).toMatchObject({ utas: [{ health: { status: 'healthy' } }] }),
    );

    // An agent's terminal: its shell, its commands, and the way back to the system.
    const { workspace } = await ask(desktop, 'POST', '/workspaces', { tag: 'released', template: 'chat' });
    const { sessionId } = await ask(desktop, 'POST', `/workspaces/${workspace.id}/sessions/spawn`, { agent: 'shell' });
    const order = `--nerith-id '${account.id}|AAPL' --action BUY --order-type MKT --total-quantity 2 --commit-message 'Buy it'`;
    await desktop.evaluate(`{
    const terminal = brivora.pty.connect({ sessionId: '${sessionId}', cols: 80, rows: 24 });
    brivora.pty.send(terminal, ${JSON.stringify(`nerith-uta order place ${order}\n`)});
  }`);
    const pending = await eventually(async () => {
      const status = await ask(desktop, 'GET', `${uta}/wallet/status`);
      expect(status).toMatchObject({ pendingMessage: 'Buy it' });
      return status;
    });
    await ask(desktop, 'POST', `/simulator/uta/${account.id}/mark-price`, { nativeKey: 'AAPL', price: '95' });
    await ask(desktop, 'POST', `${uta}/wallet/push`, { expectedPendingHash: pending.pendingHash });
    const trades = { trades: [{ side: 'BUY', quantity: '2', price: '95' }] };
    await eventually(async () => expect(await ask(desktop, 'GET', `${uta}/trade-history`)).toMatchObject(trades));

    // The installer can't take over: the application is still there, and starts anew as it is.
    feed.publish('0.2.0');
    await load(desktop);
    await rm(home.path('cache/brivora-updater/pending/Brivora-0.2.0.AppImage'));
    install(desktop);
    await using again = await desktop.relaunched();
    expect(await desktop.ended).toEqual({ code: 1, signal: null });
    await loaded(again);
    const log = () => readFile(home.path('user/logs/desktop.log'), 'utf8');
    expect(await log()).toContain('[updater] installer handoff failed: Error: Command failed: mv');
    expect(await readFile(program, 'utf8')).toContain('0.1.0');

    await load(again);
    install(again);
    expect(await again.ended).toEqual({ code: 0, signal: null });
    await eventually(async () => expect(await readFile(`${program}.started`, 'utf8')).toBe('0.2.0\n'));
    expect(existsSync(home.path('data/state/guardian.lock'))).toBe(false);
    expect(await pathsIn(resources)).toEqual(packed);

    await using next = await start('0.2.0');
    await loaded(next);
    expect(await log()).toContain('[updater] completed 0.1.0 -> 0.2.0');
    expect(await ask(next, 'GET', `${uta}/trade-history`)).toMatchObject(trades);
    expect(await next.quit()).toEqual({ code: 0, signal: null });
  },
);
