// What happens to an owner's data within a year, on the real processes. After each step everything is there, or he is told what is not.
import { spawnSync } from 'node:child_process';
import { lstatSync } from 'node:fs';
import { chmod, chown, cp, glob, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeJson } from '@corvask/base/json-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { writeOlderHome } from './older-home.ts';
import { startSystem } from './servers.ts';

type Schedule = { tasks: { id: string; nextDueAtMs: number }[] };
type System = Awaited<ReturnType<typeof startSystem>>;

const issue = `---
title: Before the market opens
when: { kind: cron, cron: "0 9 * * *" }
---
Look at the market.
`;

const timeIn = (timeZone: string, at: number) => new Date(at).toLocaleTimeString('en-GB', { timeZone, hour: '2-digit', minute: '2-digit' });

/** Everything of his that the system knows, as its pages get it. */
async function ownersState(system: System, zone = 'Europe/Berlin') {
  const { utas } = (await system.get('/api/trading/config')).body;
  const { workspaces } = (await system.get('/api/workspaces')).body;
  const { workspaces: schedules } = (await system.get('/api/schedule')).body;
  return {
    accounts: utas.map(({ label }: { label: string }) => label),
    bought: await eventually(async () => {
      const { status, body } = await system.get(`/api/trading/uta/${utas[0].id}/trade-history?limit=1000`);
      expect(status).toBe(200);
      return body.trades.map(({ quantity }: { quantity: string }) => Number(quantity)).toReversed();
    }),
    workspaces: workspaces.map(({ id }: { id: string }) => id),
    sessions: workspaces.flatMap(({ sessions }: { sessions: { resumeId: string }[] }) => sessions.map(({ resumeId }) => resumeId)),
    issues: schedules.flatMap(({ tasks }: Schedule) => tasks.map(({ id }) => id)),
    runsAt: schedules.flatMap(({ tasks }: Schedule) => tasks.map(({ nextDueAtMs }) => timeIn(zone, nextDueAtMs))),
    tools: (await system.get('/api/config')).body.tools.disabled,
  };
}

/** His own order of that many shares on paper, which goes out at once. */
async function buy(system: System, quantity: number): Promise<void> {
  const [{ id }] = (await system.get('/api/trading/config')).body.utas;
  await eventually(async () => {
    const { status } = await system.post(`/api/simulator/uta/${id}/mark-price`, { nativeKey: 'AAPL', price: '10' });
    expect(status).toBe(200);
  });
  const order = { nerithId: `${id}|AAPL`, action: 'BUY', orderType: 'MKT', totalQuantity: String(quantity), message: `Buy ${quantity}` };
  expect((await system.post(`/api/trading/uta/${id}/wallet/place-order`, order)).body).toMatchObject({ submitted: [{ status: 'filled' }] });
}

/** Sockets stay behind, and so does what is just being written: it may be gone in the next moment. */
const copy = (from: string, to: string) =>
  cp(from, to, {
    recursive: true,
    filter: (path) => !path.endsWith('.tmp') && ['isFile', 'isDirectory'].some((kind) => lstatSync(path)[kind as 'isFile']()),
  });

/** As if the home had been copied from there while it was open. */
async function openOn(host: string, home: string): Promise<void> {
  for await (const path of glob(join(home, '**/state/*.lock/owner-*.json'))) {
    const owner = JSON.parse(await readFile(path, 'utf8')) as { details: object };
    await writeJson(path, { ...owner, bootId: host, details: { ...owner.details, hostname: host } });
  }
}

test("an owner's data survives his year", async () => {
  await using disk = await tempHome();
  const [home, restored] = [disk.path('alice/.brivora'), disk.path('bob/home')];
  const mine = { accounts: ['Paper'], workspaces: ['w1'], sessions: ['r1'], issues: ['open'], tools: ['news'], runsAt: ['09:00'] };
  const bought = [1];

  // He updates a home of an older release, trades, and makes a backup while he does.
  await writeOlderHome(home);
  await writeFile(join(home, 'workspaces/workspaces/w1/.nerith/issues/open.md'), issue);
  {
    await using system = await startSystem(home, { TZ: 'Europe/Berlin' });
    await system.put('/api/config/trading', { mode: 'pro' });
    await system.put('/api/config/tools', { disabled: ['news'] });
    await system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' });
    await buy(system, 1);
    expect(await ownersState(system)).toEqual({ ...mine, bought });
    const backup = copy(home, restored);
    for (let quantity = 2; quantity <= 20; quantity += 1) await buy(system, quantity);
    await backup;
  }
  await rm(home, { recursive: true }); // his disk breaks

  // Another computer, another path: it asks once, and goes on without a gap.
  await openOn('laptop', restored);
  await expect(startSystem(restored)).rejects.toThrow('It was open on "laptop"');
  {
    await using system = await startSystem(restored, { BRIVORA_TAKEOVER: '1', TZ: 'America/New_York' });
    const found = await ownersState(system, 'America/New_York');
    while (bought.length < found.bought.length) bought.push(bought.length + 1);
    expect(found).toEqual({ ...mine, bought });
    await buy(system, 100);
    bought.push(100);
  }

  // He goes back to the first one, where a program that keeps both alike has left another version of his Issue.
  await copy(restored, home);
  await copy(
    join(home, 'workspaces/workspaces/w1/.nerith/issues/open.md'),
    join(home, 'workspaces/workspaces/w1/.nerith/issues/open (1).md'),
  );
  {
    await using system = await startSystem(home, { TZ: 'Europe/Berlin' });
    expect(await ownersState(system)).toEqual({ ...mine, bought });
  }

  // The key is lost, and found again while the system runs.
  await rename(join(home, 'sealing.key'), disk.path('found.key'));
  {
    await using system = await startSystem(home, { TZ: 'Europe/Berlin' });
    const { utas, setAside } = (await system.get('/api/trading/config')).body;
    expect([utas, setAside]).toEqual([[], [expect.stringContaining('accounts.json.sealed-unreadable-')]]);
    await rename(disk.path('found.key'), join(home, 'sealing.key'));
    expect(await ownersState(system)).toEqual({ ...mine, bought });
  }

  // He tidies up, as docs/owner.md allows.
  const needless = ['logs', 'data/_backup', 'data/cache', 'workspaces/state/headless-logs', '**/*.{index,index-shm,index-wal}'];
  for await (const path of glob(needless, { cwd: home })) await rm(join(home, path), { recursive: true });
  await using system = await startSystem(home, { TZ: 'Europe/Berlin' });
  expect(await ownersState(system)).toEqual({ ...mine, bought });
  await buy(system, 200);
  expect((await ownersState(system)).bought).toEqual([...bought, 200]);
  expect((await system.get('/api/notices')).body.notices).toEqual([]);
});

test.runIf(process.getuid?.() === 0)('an older home starts under another user, who may not enter its old place', async ({ skip }) => {
  await using disk = await tempHome();
  const [old, home, bob] = [disk.path('alice/.brivora'), disk.path('bob'), 65_534];
  await writeOlderHome(old);
  await copy(old, home);
  for (const path of ['', ...(await readdir(home, { recursive: true }))]) await chown(join(home, path), bob, bob);
  await chmod(disk.path('alice'), 0o700);
  await chmod(disk.root, 0o755);
  const needed = [join(import.meta.dirname, '../packages/supervisor/src/start.ts'), home];
  const look = ['-e', 'process.argv.slice(1).forEach((path) => fs.accessSync(path))', ...needed];
  if (spawnSync(process.execPath, look, { uid: bob, gid: bob }).status !== 0) skip('another user may not read this checkout');

  await using system = await startSystem(home, {}, { user: bob });
  const [workspace] = (await system.get('/api/workspaces')).body.workspaces;
  expect(workspace).toMatchObject({ id: 'w1', defaultAgent: 'codex', sessions: [{ resumeId: 'r1' }] });
  expect((await system.get('/api/trading/config')).status).toBe(200);
  expect((await system.get('/api/notices')).body.notices).toEqual([]);
});

test('damaged settings keep nobody from his system, and he is told what was set aside', async () => {
  const names = ['_meta', 'accounts', 'agent', 'ai-provider-manager', 'market-data', 'mcp', 'ports', 'tools', 'trading', 'web-subchannels'];
  await using home = await tempHome(Object.fromEntries(names.map((name) => [`data/config/${name}.json`, '{"cut'])));
  await using system = await startSystem(home.root);
  const told = (await system.get('/api/notices')).body.notices.map(({ text }: { text: string }) => /config\/([\w-]+)/.exec(text)?.[1]);
  expect(told.toSorted()).toEqual([...names, 'trading'].toSorted()); // and that no orders go out
});
