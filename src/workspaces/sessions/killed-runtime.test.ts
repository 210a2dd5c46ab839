import { once } from 'node:events';
import { cp, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { processStartedAt } from '@corvask/base/process-identity.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { sessionRequest } from '#test/session-request.ts';
import { SessionExecutionManager } from './execution-manager.ts';

const owner = fileURLToPath(import.meta.resolve('#test/execution-owner.ts'));

const open = (root: string) =>
  SessionExecutionManager.open({
    path: join(root, 'state/session-executions.json'),
    home: root,
    project: async () => undefined,
    log: recordedLogger().logger,
  });

test.skipIf(process.platform !== 'linux')(
  'the owner’s interrupt also ends what an agent has started apart from itself, a pause does not',
  async () => {
    await using home = await tempHome();
    const manager = await open(home.root);
    const env = { ...process.env, BRIVORA_HOME: home.root, BRIVORA_RESUME_ID: 'amber-fox' };
    const child = spawnChild('sleep', ['600'], { detached: true, stdio: 'ignore', env });
    const start = () =>
      manager.start(sessionRequest(), {
        start: async () => ({ value: undefined, completed: new Promise(() => undefined) }),
        stop: async () => undefined,
      });
    await start();
    await manager.stop('amber-fox', 'user-pause');
    expect(processStartedAt(child.pid ?? 0)).toBeDefined();
    await start();
    const { executionId = '' } = manager.current('amber-fox') ?? {};
    expect(await manager.interrupt('amber-fox', executionId, { kind: 'user', entry: 'session-interrupt' })).toBe(true);
    expect(processStartedAt(child.pid ?? 0)).toBeUndefined();
  },
);

test.skipIf(process.platform !== 'linux').for(['before the process is noted', 'while it runs', 'together with the launcher of its agent'])(
  'an agent whose runtime was killed %s is ended before the next one can start',
  async (moment) => {
    await using home = await tempHome();
    const notes = home.path('notes');
    const runtime = spawnChild(process.execPath, [owner, home.root, notes, moment], { stdio: 'inherit' });
    expect(await once(runtime, 'exit')).toEqual([null, 'SIGKILL']);
    const pids = await eventually(async () => {
      const noted = (await readFile(notes, 'utf8')).trim().split(' ').map(Number);
      expect(noted.length).toBe(2);
      return noted;
    });
    const running = () => pids.filter((pid) => processStartedAt(pid) !== undefined);
    expect(running()).toContain(pids[1]);
    await cp(home.path('state'), home.path('copy/state'), { recursive: true });
    await open(home.path('copy'));
    expect(running()).toContain(pids[1]);
    const manager = await open(home.root);
    expect(running()).toEqual([]);
    expect(await manager.list('amber-fox', 100)).toMatchObject([{ phase: 'interrupted', reason: 'owner-restarted' }]);
  },
);
