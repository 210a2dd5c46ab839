import { chmod } from 'node:fs/promises';
import { writeJson } from '@corvask/base/json-file.ts';
import { pidsStartedForHome } from '@corvask/base/started-for-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { runningProcesses } from '@corvask/testing/machine-tools.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { hostileAgent } from './hostile-agent.ts';
import { startSystem } from './servers.ts';

test.runIf(process.platform === 'linux')(
  'a runtime that was killed is started again without its agents, and the rest goes on',
  async () => {
    await using home = await tempHome({ 'workspaces/workspaces/desk/README.md': '', 'bin/claude': hostileAgent });
    await chmod(home.path('bin/claude'), 0o755);
    const workspace = { id: 'desk', tag: 'desk', dir: home.path('workspaces/workspaces/desk'), createdAt: new Date(0).toISOString() };
    await writeJson(home.path('workspaces/workspaces.json'), { version: 1, workspaces: [workspace] });
    await using system = await startSystem(home.root, { PATH: `${home.path('bin')}:${process.env['PATH']}`, BRIVORA_TRADING_MODE: 'pro' });
    const { id } = (await system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' })).body;
    const wallet = `/api/trading/uta/${id}/wallet`;
    await eventually(async () => expect((await system.get(`/api/trading/uta/${id}/account`)).status).toBe(200));
    const order = { nerithId: `${id}|AAPL`, action: 'BUY', orderType: 'MKT', totalQuantity: '2' };
    await system.post(`${wallet}/stage-place-order`, order);
    await system.post(`${wallet}/commit`, { message: 'Waits for the owner' });

    expect((await system.post('/api/workspaces/desk/headless', { prompt: 'stay', agent: 'claude' })).status).toBe(202);
    const agents = () => pidsStartedForHome(home.root, (session) => session !== undefined);
    await eventually(async () => expect(await agents()).not.toEqual([]));
    const children = () => runningProcesses().filter(({ parent }) => parent === system.pid);
    const runtime = () => children().find(({ command }) => command.includes('nerith.mjs'))?.pid ?? 0;
    const killed = runtime();
    process.kill(killed, 'SIGKILL');
    await eventually(async () =>
      expect((await system.get(`${wallet}/status`)).body).toMatchObject({ pendingMessage: 'Waits for the owner' }),
    );
    expect([runtime() === killed, await agents()]).toEqual([false, []]);
    const told = [{ text: expect.stringMatching(/^Brivora ended unexpectedly on .* and was started again\. What agents were doing/) }];
    await eventually(async () => expect((await system.get('/api/notices')).body).toMatchObject({ notices: told }));
  },
);
