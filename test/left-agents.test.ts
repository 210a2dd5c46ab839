import { chmod } from 'node:fs/promises';
import { writeJson } from '@corvask/base/json-file.ts';
import { pidsStartedForHome } from '@corvask/base/started-for-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { runningProcesses } from '@corvask/testing/machine-tools.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { hostileAgent } from './hostile-agent.ts';
import { startSystem } from './servers.ts';

test.runIf(process.platform === 'linux')('agents end with a runtime that was killed', async () => {
  await using home = await tempHome({ 'workspaces/workspaces/desk/README.md': '', 'bin/claude': hostileAgent });
  await chmod(home.path('bin/claude'), 0o755);
  const workspace = { id: 'desk', tag: 'desk', dir: home.path('workspaces/workspaces/desk'), createdAt: new Date(0).toISOString() };
  await writeJson(home.path('workspaces/workspaces.json'), { version: 1, workspaces: [workspace] });
  const env = { PATH: `${home.path('bin')}:${process.env['PATH']}`, BRIVORA_TRADING_MODE: 'lite' };
  await using system = await startSystem(home.root, env);
  expect((await system.post('/api/workspaces/desk/headless', { prompt: 'stay', agent: 'claude' })).status).toBe(202);
  const agents = () => pidsStartedForHome(home.root, (session) => session !== undefined);
  await eventually(async () => expect(await agents()).not.toEqual([]));
  const runtime = runningProcesses().find(({ parent, command }) => parent === system.pid && command.includes('nerith.mjs'));
  process.kill(runtime!.pid, 'SIGKILL');
  await system.ended;
  expect(await agents()).toEqual([]);
});
