import { once } from 'node:events';
import { readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { sessionRequest } from '#test/session-request.ts';
import type { ExecutionDriver, ExecutionLaunch, ExecutionOutcome } from './execution-driver.ts';
import { SessionExecutionManager } from './execution-manager.ts';
import type { ExecutionOrigin, SessionExecutionRecord, SessionExecutionRequest } from './execution.ts';
import { sessionProcessStop, SessionTerminationError } from './process-stop.ts';

const owner: ExecutionOrigin = { kind: 'user', entry: 'session-interrupt' };

/** A driver whose steps a test takes by hand. */
function handDriver() {
  const started = Promise.withResolvers<void>();
  const completed = Promise.withResolvers<ExecutionOutcome>();
  const stops: string[] = [];
  let launch: ExecutionLaunch | undefined;
  const driver: ExecutionDriver<string> = {
    async start(given) {
      launch = given;
      await started.promise;
      return { value: 'up', completed: completed.promise };
    },
    async stop(reason) {
      stops.push(reason);
    },
  };
  return { driver, started, completed, stops, launch: () => launch };
}

async function openManager(files: Record<string, unknown> = {}, recorded: (record: SessionExecutionRecord) => unknown = () => undefined) {
  const home = await tempHome(files);
  const clock = manualClock();
  const { logger, taken } = recordedLogger();
  const projected: string[] = [];
  const open = () =>
    SessionExecutionManager.open({
      path: home.path('state/session-executions.json'),
      home: home.root,
      project: async (record) => {
        projected.push(`${record.recordId} ${record.phase}`);
        await recorded(record);
      },
      log: logger,
      clock,
    });
  const manager = await open();
  const storedExecutions = async () =>
    (JSON.parse(await readFile(home.path('state/session-executions.json'), 'utf8')) as { records: SessionExecutionRecord[] }).records;
  return {
    home,
    clock,
    taken,
    projected,
    open,
    manager,
    storedExecutions,
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

/** Starts with a driver that needs no hand. */
async function running(manager: SessionExecutionManager, changes?: Partial<SessionExecutionRequest>) {
  const hand = handDriver();
  hand.started.resolve();
  await manager.start(sessionRequest(changes), hand.driver);
  return hand;
}

test('an execution goes from start to end, in the journal, the roster and the failure count', async () => {
  await using at = await openManager();
  const { manager, storedExecutions } = at;
  expect(await manager.stop('amber-fox', 'user-stop')).toBe(false);
  for (const failed of [true, true, false, true, true]) {
    const { completed, driver, started } = handDriver();
    started.resolve();
    expect(await manager.start(sessionRequest(), driver)).toBe('up');
    expect(manager.current('amber-fox')).toMatchObject({ phase: 'running' });
    completed.resolve({ reason: `child-exit:${Number(failed)}`, failed });
    await eventually(() => expect(manager.current('amber-fox')).toBeNull());
  }
  await eventually(async () =>
    expect((await storedExecutions()).map(({ phase }) => phase)).toEqual(['failed', 'failed', 'ended', 'failed', 'failed']),
  );
  expect((await storedExecutions())[2]).toMatchObject({
    reason: 'child-exit:0',
    events: [{ phase: 'starting' }, { phase: 'running' }, { phase: 'ended' }],
  });
  expect(at.projected.slice(0, 3)).toEqual(['r1 starting', 'r1 running', 'r1 failed']);

  (await running(manager)).completed.reject(new Error('broken pipe'));
  await eventually(() => expect(() => manager.admission.assertAllowed('amber-fox')).toThrow('Three consecutive executions failed'));
  await expect(manager.start(sessionRequest(), handDriver().driver)).rejects.toMatchObject({ code: 'session_blocked', retryAt: undefined });
  expect((await stat(at.home.path('state/session-executions.json'))).mode & 0o777).toBe(0o600);
  await eventually(async () =>
    expect(await readFile(at.home.path('state/session-executions.json'), 'utf8')).toBe(
      JSON.stringify({ version: 1, records: await storedExecutions() }, null, 2),
    ),
  );
});

test('of two starts at once one is refused, and other Sessions are free', async () => {
  await using at = await openManager();
  const { manager } = at;
  const first = running(manager);
  await expect(running(manager)).rejects.toMatchObject({ code: 'session_busy' });
  await running(manager, { resumeId: 'blue-owl', recordId: 'r2' });
  await first;
});

test.for(['before the launch', 'during the launch', 'with a process that comes up all the same'] as const)(
  'a stop %s ends the start',
  async (when) => {
    await using at = await openManager();
    const { manager, storedExecutions } = at;
    const hand = handDriver();
    const start = manager.start(sessionRequest(), hand.driver);
    const refused = expect(start).rejects.toMatchObject({ code: 'startup_interrupted' });
    if (when !== 'before the launch') await eventually(() => expect(hand.launch()).toBeDefined());
    const stopped = manager.stop('amber-fox', 'user-stop');
    await refused;
    // What the driver still does would hit the next execution.
    if (when !== 'before the launch') await expect(running(manager)).rejects.toMatchObject({ code: 'session_busy' });
    if (when === 'during the launch') hand.started.reject(new Error('killed'));
    else hand.started.resolve();
    expect(await stopped).toBe(true);
    expect(hand.stops).toEqual(
      Array.from({ length: { before: 0, during: 1, with: 2 }[when.split(' ')[0] as 'before'] }, () => 'user-stop'),
    );
    expect(await storedExecutions()).toMatchObject([{ phase: 'ended', reason: 'user-stop' }]);
    await running(manager);
  },
);

test('a start that fails is cleaned up; while that is impossible, the Session stays occupied', async () => {
  await using at = await openManager();
  const { manager, storedExecutions } = at;
  const failing = (stop: () => Promise<void>) =>
    manager.start(sessionRequest(), { start: () => Promise.reject(new Error('no such program')), stop });
  await expect(failing(async () => undefined)).rejects.toThrow('no such program');
  await expect(failing(() => Promise.reject(new Error('not permitted')))).rejects.toThrow('no such program');
  expect(await storedExecutions()).toMatchObject([
    { phase: 'failed', reason: 'startup-failed' },
    { phase: 'stopping', reason: 'startup-cleanup-failed', stopError: 'Error: not permitted' },
  ]);
  await expect(running(manager)).rejects.toMatchObject({ code: 'session_busy' });
});

test('an unconfirmed stop keeps the Session occupied, and a second one works', async () => {
  await using at = await openManager();
  const { manager, clock, storedExecutions } = at;
  const hand = await running(manager);
  let hangs = true;
  hand.driver.stop = () => (hangs ? new Promise(() => undefined) : Promise.resolve());
  const [first, joined] = [manager.stop('amber-fox', 'user-stop'), manager.stop('amber-fox', 'switch to Web')];
  const outcomes = Promise.allSettled([first, joined]);
  await eventually(() => expect(clock.waiting()).toContain(15_000));
  await clock.advance(15_000);
  expect(await outcomes).toMatchObject([{ reason: { code: 'exit_unconfirmed' } }, { reason: { code: 'exit_unconfirmed' } }]);
  hand.completed.resolve({ reason: 'child-exit:0', failed: false }); // without a word on whether its children are gone too
  await expect(running(manager)).rejects.toMatchObject({ code: 'session_busy' });
  expect((await storedExecutions())[0]).toMatchObject({ phase: 'stopping', stopError: expect.stringContaining('unconfirmed') });
  hangs = false;
  expect(await manager.stop('amber-fox', 'user-stop')).toBe(true);
  const [record] = await storedExecutions();
  expect(record).toMatchObject({ phase: 'ended', reason: 'user-stop' });
  expect(record).not.toHaveProperty('stopError');
});

test('an interrupt by the owner cools the Session down and drops who waits for it', async () => {
  await using at = await openManager();
  const { manager, clock } = at;
  await running(manager);
  const { executionId } = manager.current('amber-fox')!;
  const waiting = manager.takeovers.acquire(sessionRequest(), { kind: 'issue', entry: 'issue-schedule' }, 60);
  const canceled = expect(waiting).rejects.toMatchObject({ code: 'takeover_interrupted' });
  await expect(manager.interrupt('blue-owl', executionId, owner)).rejects.toMatchObject({ code: 'execution_not_found' });
  expect(await manager.interrupt('amber-fox', executionId, owner)).toBe(true);
  await canceled;
  expect(await manager.interrupt('amber-fox', executionId, owner)).toBe(false);
  expect(await manager.list('amber-fox', 100)).toMatchObject([
    { phase: 'interrupted', reason: 'user-interrupted', interruption: { actor: owner } },
  ]);
  await expect(running(manager)).rejects.toMatchObject({ code: 'session_blocked', retryAt: clock.now() + 600_000 });
  await clock.advance(600_000);
  await running(manager);
  await expect(manager.interrupt('amber-fox', executionId, owner)).resolves.toBe(false);
});

test('with a directory that cannot be written nothing starts, what runs can be stopped, and later all goes on', async () => {
  await using at = await openManager();
  const { manager, home, storedExecutions } = at;
  const hand = await running(manager);
  await rename(home.path('state'), home.path('away'));
  await writeFile(home.path('state'), '');
  for (let attempt = 0; attempt < 3; attempt += 1) {
    await expect(running(manager, { resumeId: 'blue-owl', recordId: 'r2' })).rejects.toMatchObject({ code: 'journal_unavailable' });
  }
  await expect(manager.stopToReplace('amber-fox', 'switch')).rejects.toThrow('Could not write');
  expect(manager.current('amber-fox')).toMatchObject({ phase: 'running' });
  await expect(manager.stop('amber-fox', 'user-stop')).rejects.toMatchObject({ code: 'stop_not_recorded' });
  expect(hand.stops).toEqual(['user-stop']);
  expect(manager.current('amber-fox')).toBeNull();
  expect(at.projected.at(-1)).toBe('r1 ended');
  await rm(home.path('state'));
  await rename(home.path('away'), home.path('state'));
  await running(manager, { resumeId: 'blue-owl', recordId: 'r2' });
  expect((await storedExecutions()).map(({ phase }) => phase)).toEqual(['ended', 'failed', 'failed', 'failed', 'running']);
});

test('a one-shot run gives its result once its end is recorded', async () => {
  await using at = await openManager();
  const { manager, storedExecutions } = at;
  const run = (result: () => Promise<string>, isReady: boolean) =>
    manager.run(
      sessionRequest({ surface: 'headless' }),
      ({ ready }) => {
        if (isReady) ready(undefined);
        return result();
      },
      (text) => ({ reason: text, failed: false, cause: text }),
    );
  expect(await run(async () => 'child-exit:0', true)).toBe('child-exit:0');
  expect(await storedExecutions()).toMatchObject([{ phase: 'ended', reason: 'child-exit:0' }]);
  // It is missing for three days, and then installed again.
  for (let day = 0; day < 3; day += 1)
    await expect(run(async () => 'no program', false)).rejects.toThrow('Process did not start: no program');
  manager.admission.assertAllowed('amber-fox');

  const retry = vi.fn(async () => undefined);
  await expect(run(() => Promise.reject(new SessionTerminationError('two children left', retry)), true)).rejects.toThrow(
    'two children left',
  );
  await eventually(() => expect(manager.current('amber-fox')).toMatchObject({ phase: 'stopping', stopError: 'two children left' }));
  expect(await manager.stop('amber-fox', 'user-stop')).toBe(true);
  expect(retry).toHaveBeenCalledOnce();
});

test('a runtime that ends stops everything and starts nothing more', async () => {
  await using at = await openManager();
  const { manager } = at;
  const first = await running(manager);
  const slow = handDriver();
  const starting = expect(manager.start(sessionRequest({ resumeId: 'blue-owl', recordId: 'r2' }), slow.driver)).rejects.toThrow(
    'interrupted',
  );
  const stopped = manager.stopAll('plugin-shutdown');
  await starting;
  slow.started.resolve();
  await stopped;
  expect(first.stops).toEqual(['plugin-shutdown']);
  expect((await manager.list(undefined, 100)).map(({ phase }) => phase)).toEqual(['ended', 'ended']);
  await expect(running(manager)).rejects.toMatchObject({ code: 'shutting_down' });
});

test('a process that is stopped while its start is being recorded still has its result', async () => {
  const recording = Promise.withResolvers<void>();
  await using at = await openManager({}, ({ phase }) => (phase === 'running' ? recording.promise : undefined));
  const ended = at.manager.run(
    sessionRequest({ surface: 'headless' }),
    async ({ ready, signal }) => {
      ready(undefined);
      await once(signal, 'abort');
      return String(signal.reason);
    },
    (reason) => ({ reason, failed: false }),
  );
  await eventually(() => expect(at.projected).toContain('r1 running'));
  const stopped = at.manager.stop('amber-fox', 'user-stop');
  recording.resolve();
  expect([await ended, at.manager.current('amber-fox'), await stopped]).toEqual(['user-stop', null, true]);
});

test.skipIf(process.platform === 'win32')('an agent that takes its time is killed before the runtime itself would be', async () => {
  await using at = await openManager();
  const { manager, clock } = at;
  const run = manager.run(
    sessionRequest({ surface: 'headless' }),
    async ({ ready, signal }) => {
      const child = spawnChild('sh', ['-c', 'trap "" TERM; echo up; while :; do sleep 0.05; done'], { detached: true });
      await once(child.stdout, 'data');
      ready(child.pid);
      await once(signal, 'abort');
      await sessionProcessStop(child.pid!, 600_000)();
      return String(signal.reason);
    },
    (reason) => ({ reason, failed: false, interrupted: true }),
  );
  await eventually(() => expect(at.projected).toContain('r1 running'));
  const stopped = manager.stopAll('plugin-shutdown');
  await clock.advance(2000);
  await stopped;
  expect(await run).toBe('plugin-shutdown');
});

test('what an earlier runtime left is closed at the next start', async () => {
  await using at = await openManager();
  await expect(stat(at.home.path('state/session-executions.json'))).rejects.toThrow();
  await running(at.manager);
  at.projected.length = 0;
  const next = await at.open();
  const row = { id: 'r2', wsId: 'w1', resumeId: 'blue-owl', agent: 'pi', state: 'running' as const };
  await next.recoverOrphans([row, { ...row, id: 'r3', state: 'paused' }]);
  expect(await next.list(undefined, 100)).toMatchObject([
    { phase: 'interrupted', reason: 'owner-restarted' },
    { recordId: 'r2', surface: 'terminal', phase: 'interrupted', reason: 'orphaned-owner' },
  ]);
  expect(at.projected).toEqual(['r1 interrupted', 'r2 interrupted']);
});

test('old executions leave the file that every step writes, and are still listed', async () => {
  await using at = await openManager();
  await running(at.manager);
  const [record] = await at.storedExecutions();
  const finished = (index: number) => ({
    ...record!,
    executionId: `e${index}`,
    requestedAt: index,
    phase: 'ended',
    resumeId: index % 2 ? 'odd' : 'even',
  });
  const path = at.home.path('state/session-executions.json');
  await writeFile(path, JSON.stringify({ version: 1, records: [record, ...Array.from({ length: 240 }, (_, index) => finished(index))] }));
  const next = await at.open();
  expect((await at.storedExecutions()).length).toBe(20);
  expect((await next.list(undefined, 100)).length).toBe(100);
  expect((await next.list('odd', Infinity)).map(({ requestedAt }) => requestedAt)).toEqual(
    Array.from({ length: 120 }, (_, index) => index * 2 + 1),
  );
  expect(await next.list('odd', 1)).toMatchObject([{ requestedAt: 239 }]);
  expect(await next.interrupt('odd', 'e1', owner)).toBe(false);
  // As after a crash between the two writes.
  await writeFile(path, JSON.stringify({ version: 1, records: [finished(0)] }));
  expect((await (await at.open()).list('even', Infinity)).map(({ requestedAt }) => requestedAt).slice(0, 3)).toEqual([0, 2, 4]);
});

test('never do two agents run in one Session, whatever comes together', async () => {
  await using at = await openManager();
  const { manager } = at;
  let seed = 7;
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
  const pause = () => delay(random(6));
  /** What runs in each Session. Like the host of Web conversations, it is stopped by Session. */
  const agents = new Map<string, { by: number; end: (outcome: ExecutionOutcome) => void }>();
  const faults: string[] = [];
  let drivers = 0;
  const launches: string[] = [];
  const driver = (resumeId: string): ExecutionDriver => {
    drivers += 1;
    const by = drivers;
    return {
      async start() {
        launches.push(resumeId);
        await pause();
        if (random(6) === 0) throw new Error('no such program');
        if (agents.has(resumeId)) faults.push(`${by} started beside ${agents.get(resumeId)!.by}`);
        const { promise: completed, resolve } = Promise.withResolvers<ExecutionOutcome>();
        agents.set(resumeId, { by, end: resolve });
        await pause();
        return { value: undefined, completed };
      },
      async stop() {
        await pause();
        const agent = agents.get(resumeId);
        if (agent !== undefined && agent.by !== by) faults.push(`${by} stopped ${agent.by}`);
        agents.delete(resumeId);
        agent?.end({ reason: 'child-exit:0', failed: false });
      },
    };
  };
  const act = async (resumeId: string) => {
    const action = random(12);
    if (action < 9) {
      await manager.start(sessionRequest({ resumeId, recordId: resumeId }), driver(resumeId));
    } else if (action < 11) {
      await manager.stop(resumeId, 'user-stop');
    } else {
      const agent = agents.get(resumeId);
      agents.delete(resumeId);
      agent?.end({ reason: 'child-exit:0', failed: false });
    }
  };
  await Promise.all(
    ['amber-fox', 'blue-owl'].flatMap((resumeId) =>
      Array.from({ length: 6 }, async () => {
        while (launches.length < 30) {
          await act(resumeId).catch((error: unknown) => {
            if (!/busy|interrupted|no such program|Three/.test(String(error))) faults.push(String(error));
          });
          for (const { id } of manager.admission.blocks(resumeId)) await manager.admission.release(resumeId, id, owner);
          await pause();
        }
      }),
    ),
  );
  await manager.stopAll('plugin-shutdown');
  expect(faults).toEqual([]);
  expect(agents.size).toBe(0);
  expect((await at.storedExecutions()).filter(({ phase }) => phase !== 'ended' && phase !== 'failed')).toEqual([]);
});
