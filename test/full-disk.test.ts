// The owner's way out while the disk of his data is full, with all real processes. Whatever is freed is filled again at once.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { accountServiceLock, connectorServiceLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { chatWorld } from '@corvask/testing/chat-platform.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { Telegram } from '@corvask/testing/telegram.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import { startSystem } from './servers.ts';

const owner = '1001';

/** A small disk at this path, with these files. Only programs that are started with `before` have it there. */
async function smallDisk(path: string, files: string) {
  const make = `mount -t tmpfs -o size=100m tmpfs ${path} && cp -a ${files}/. ${path} && echo ready && exec sleep inf`;
  const holder = spawn('unshare', ['--mount', 'sh', '-c', make]);
  await once(holder.stdout, 'data');
  const seen = `/proc/${holder.pid}/root${path}`;
  let fillers = 0;
  return {
    seen,
    before: `exec nsenter --mount=/proc/${holder.pid}/ns/mnt "$@"; true`,
    fill() {
      const file = openSync(join(seen, `filler-${(fillers += 1)}`), 'w');
      for (const size of [1 << 20, 4096, 1]) {
        const piece = Buffer.alloc(size, 'x');
        try {
          for (;;) writeSync(file, piece);
        } catch {
          // There is no room for more pieces of this size.
        }
      }
      closeSync(file);
    },
    async [Symbol.asyncDispose]() {
      holder.kill('SIGKILL');
      await once(holder, 'exit');
    },
  };
}

/** Kills the holder of a lock, and settles once another process has it. */
const restarted = async (lock: string) => {
  const pid = (await lockHolder(lock))?.pid ?? 0;
  process.kill(pid, 'SIGKILL');
  await eventually(async () => expect((await lockHolder(lock))?.pid ?? pid).not.toBe(pid));
};

test.runIf(process.getuid?.() === 0)('on a full disk he sells on page and phone, whichever process is started anew', async () => {
  await using telegram = await new Telegram().open();
  await using world = await chatWorld(telegram);
  const settings = { botToken: '123456789:AAHnot-a_real/token', ownerUserId: owner, chatId: owner };
  await using files = await tempHome({
    'data/config/connector-service.json': { enabled: true },
    'data/config/connectors.json': { adapters: { telegram: { enabled: true, settings } } },
    'data/config/news.json': { enabled: false },
  });
  const venue = await installFileVenue(files.root); // its books stay there
  await writeUTAsConfig(() => [venue.account('mine')], files.root);
  const held = ['AAPL', 'MSFT', 'NVDA', 'TSLA', 'GLD', 'SPY', 'QQQ', 'VTI'];
  venue.setPositions(Object.fromEntries(held.map((symbol) => [symbol, { quantity: '10', avgCost: '90' }])));
  await using home = await tempHome();
  await using disk = await smallDisk(home.root, files.root);

  const uta = '/api/trading/uta/mine';
  const shown = () => telegram.chatWith(owner).at(-1)?.text ?? '';
  const start = () => startSystem(home.root, { ...world.env, TMPDIR: files.root }, { before: disk.before });
  type System = Awaited<ReturnType<typeof start>>;
  const sellTwo = async (system: System) => {
    await eventually(async () => expect((await system.get(`${uta}/account`)).status).toBe(200));
    const [first = '', second = ''] = held.splice(0, 2);
    const sale = { nerithId: `mine|${first}`, message: 'Out' };
    expect((await system.post(`${uta}/wallet/close-position`, sale)).body).toMatchObject({ submitted: [{ status: 'filled' }] });
    await system.post(`${uta}/wallet/stage-close-position`, { nerithId: `mine|${second}` });
    await system.post(`${uta}/wallet/commit`, { message: `Out of ${second}` });
    await telegram.say(owner, '/uta');
    await expect.poll(shown).toMatch(/^UTA · 1 waiting/);
    for (const label of ['1 · mine', 'Approve', 'Push']) await telegram.pressLabel(owner, label);
    await expect.poll(shown).toMatch(/Last: Pushed mine · \w+ · 1 submitted/);
    expect(Object.keys(venue.book().positions).toSorted()).toEqual(held.toSorted());
  };

  await using first = await start();
  await eventually(async () => expect((await first.get(`${uta}/account`)).status).toBe(200));
  disk.fill();
  expect((await first.get('/api/notices')).body).toMatchObject({ isDiskFull: true });
  await sellTwo(first);
  disk.fill();
  expect(await telegram.say(owner, 'How are you?')).toEqual([expect.stringMatching(/^The disk is full/)]);
  await restarted(accountServiceLock(disk.seen));
  await sellTwo(first);
  disk.fill();
  await restarted(connectorServiceLock(disk.seen));
  await sellTwo(first);
  await first.kill();
  disk.fill();
  await using again = await start();
  await sellTwo(again);
});

test.runIf(process.getuid?.() === 0)('what he forbids on a full disk is forbidden, also after a restart', async () => {
  await using files = await tempHome({ 'data/config/news.json': { enabled: false } });
  const venue = await installFileVenue(files.root);
  await writeUTAsConfig(() => [venue.account('mine')], files.root);
  await using home = await tempHome();
  await using disk = await smallDisk(home.root, files.root);
  const start = () => startSystem(home.root, { TMPDIR: files.root }, { before: disk.before });
  const permissions = async (system: Awaited<ReturnType<typeof start>>) => {
    const { agent, trading } = (await system.get('/api/config')).body;
    return [trading.mode, agent.allowAiTrading, (await system.get('/api/trading/config')).body.utas[0].readOnly];
  };
  {
    await using system = await start();
    const order = { nerithId: 'mine|BTC', action: 'BUY', orderType: 'MKT', totalQuantity: '1', message: 'Buy' };
    await eventually(async () => expect((await system.get('/api/trading/uta/mine/account')).status).toBe(200));
    await system.post('/api/trading/uta/mine/wallet/place-order', order); // from the first trade on, some room is kept
    await system.put('/api/config/agent', { allowAiTrading: true });
    expect(await permissions(system)).toEqual([undefined, true, false]);
    const [account] = (await system.get('/api/trading/config')).body.utas;
    for (const [path, forbidden] of [
      ['/api/config/agent', { allowAiTrading: false }],
      ['/api/trading/config/uta/mine', { ...account, readOnly: true }],
      ['/api/config/trading', { mode: 'readonly' }],
    ] as const) {
      disk.fill();
      expect((await system.put(path, forbidden)).status, path).toBe(200);
    }
    expect(await permissions(system)).toEqual(['readonly', false, true]);
  }
  await using system = await start();
  expect(await permissions(system)).toEqual(['readonly', false, true]);
});
