import { systemClock } from '@corvask/base/clock.ts';
import { processStartedAt } from '@corvask/base/process-identity.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { sessionRequest } from '#test/session-request.ts';
import { SessionExecutionManager } from '../sessions/execution-manager.ts';
import { headlessTaskStatus, runHeadlessTask, type HeadlessRunOptions } from './headless-run.ts';
import { parseHeadlessOutputText, type OutputBlock } from './structured-output.ts';

/** An agent whose replies are the lines that it prints. */
function run(script: string, options: Partial<HeadlessRunOptions> = {}) {
  const clock = manualClock();
  const abort = new AbortController();
  const lines: string[] = [];
  const result = runHeadlessTask({
    command: ['sh', '-c', script],
    cwd: '/',
    env: { PATH: process.env['PATH'] },
    decoders: { extractHeadlessOutputEvents: (line) => (lines.push(line), [{ type: 'text', text: line }]) },
    signal: abort.signal,
    clock,
    log: recordedLogger().logger,
    ...options,
  });
  result.catch(() => undefined);
  /** The process ids that the script has written so far. */
  const pids = async (count: number) => {
    await eventually(() => expect(lines.length).toBe(count));
    return lines.map(Number);
  };
  return { clock, abort, result, pids };
}

const running = (pids: number[]) => pids.filter((pid) => processStartedAt(pid) !== undefined);

test('an agent runs to its end, without input and in its workspace', async () => {
  await using home = await tempHome();
  const ready = vi.fn<(pid: number) => void>();
  const { result, pids } = run('cat; echo $$; pwd; echo "$NAME" >&2; exit 3', { cwd: home.root, env: { NAME: 'own' }, ready });
  expect(ready).toHaveBeenCalledOnce();
  const ended = await result;
  expect(Object.entries(ended)).toMatchObject([
    ['command', ['sh', '-c', expect.any(String)]],
    ['cwd', home.root],
    ['processStarted', true],
    ['exitCode', 3],
    ['signal', null],
    ['killed', false],
    ['durationMs', 0],
    ['stdoutTail', expect.stringContaining(home.root)],
    ['stderrTail', 'own\n'],
    ['agentSessionId', null],
    ['isUnread', false],
    ['assistantText', home.root],
    ['structured', { blocks: [{}, {}] }],
  ]);
  expect(ready).toHaveBeenCalledWith((await pids(2))[0]);
});

test('a stop ends the agent with its children, and so does the time limit', async () => {
  const script = 'sleep 60 & echo $!; echo $$; wait';
  const stopped = run(script);
  const late = run(script, { timeoutMs: 60_000 });
  const pids = [...(await stopped.pids(2)), ...(await late.pids(2))];
  expect(running(pids)).toEqual(pids);
  stopped.abort.abort('user-stop');
  await late.clock.advance(60_000);
  const ends = await Promise.all([stopped.result, late.result]);
  expect(running(pids)).toEqual([]);
  expect(ends).toMatchObject([
    { exitCode: null, signal: 'SIGTERM', killed: false, interruptionReason: 'user-stop' },
    { exitCode: null, signal: 'SIGTERM', killed: true },
  ]);
  expect(ends.map(headlessTaskStatus)).toEqual(['interrupted', 'failed']);
});

test('a stop of its Session ends it for good, and the Session is free', async () => {
  await using home = await tempHome();
  const { logger: log } = recordedLogger();
  const project = vi.fn(async () => undefined);
  const sessions = await SessionExecutionManager.open({ path: home.path('executions.json'), home: home.root, project, log });
  const request = sessionRequest({ surface: 'headless', origin: { kind: 'user', entry: 'headless-api' } });
  let agent: ReturnType<typeof run> | undefined;
  const ended = sessions.run(
    request,
    (launch) => (agent = run('sleep 60 & echo $!; echo $$; wait', launch)).result,
    (result) => ({ reason: result.interruptionReason ?? 'ended', failed: headlessTaskStatus(result) !== 'done' }),
  );
  await eventually(() => expect(project).toHaveBeenCalledWith(expect.objectContaining({ phase: 'running' })));
  const pids = (await agent?.pids(2)) ?? [];
  expect(await sessions.stop('amber-fox', 'user-stop')).toBe(true);
  expect(running(pids)).toEqual([]);
  expect(await ended).toMatchObject({ interruptionReason: 'user-stop' });
  expect(sessions.current('amber-fox')).toBeNull();
});

test('an agent whose launcher was killed is ended with it', async () => {
  const { result, pids, clock } = run('sleep 600 & echo $!; kill -9 $$');
  const left = await pids(1);
  await eventually(() => expect(clock.waiting()).toEqual([2000]));
  await clock.advance(2000);
  expect(await result).toMatchObject({ signal: 'SIGKILL', killed: false });
  expect(running(left)).toEqual([]);
});

test('a server that an agent leaves behind does not hold up its end, and a stop reaches it until then', async () => {
  const script = 'sleep 60 & echo $!';
  const [left, stopped] = [run(script, { timeoutMs: 1000 }), run(script)];
  const [[server = 0], [other = 0]] = await Promise.all([left.pids(1), stopped.pids(1)]);
  await eventually(() => expect([left.clock.waiting(), stopped.clock.waiting()]).toEqual([[2000], [2000]]));
  await left.clock.advance(2000);
  expect(await left.result).toMatchObject({ exitCode: 0, killed: false, assistantText: String(server) });
  expect(running([server, other])).toEqual([server, other]);
  process.kill(server);
  stopped.abort.abort();
  expect(await stopped.result).toMatchObject({ exitCode: 0, interruptionReason: 'interrupted' });
  expect(running([other])).toEqual([]);
});

test.for<[string, Partial<HeadlessRunOptions>, string, string]>([
  ['a missing program', { command: ['/bin/no-agent', 'go'] }, 'executable_not_found', 'Agent executable "no-agent" was not found.'],
  ['a missing workspace', { cwd: '/no/workspace' }, 'spawn_failed', 'its directory /no/workspace is missing'],
  ['a prompt that is too long', { command: ['sh', 'x'.repeat(3_000_000)] }, 'spawn_failed', 'its prompt is longer than'],
])('%s is a result, not an error', async ([, options, launchErrorCode, message]) => {
  const ready = vi.fn<(pid: number) => void>();
  const onProgress = vi.fn<() => void>();
  const ended = await run('', { ...options, ready, onProgress }).result;
  expect(ended).toMatchObject({ processStarted: false, launchErrorCode, exitCode: -1, stdoutTail: '', assistantText: null });
  expect(ended.error).toContain(message);
  expect(ended.stderrTail).toBe(`${ended.error}\n`);
  expect(ready).not.toHaveBeenCalled();
  expect(onProgress).toHaveBeenCalledOnce();
});

test('a prompt is never handed to the command interpreter of Windows', async () => {
  await using home = await tempHome({ 'agent.cmd': 'something of its own' });
  const command = [home.path('agent.cmd'), 'delete & everything'];
  const options = { command, platform: 'win32', env: { ComSpec: '/bin/false' } } as const;
  expect(await run('', options).result).toMatchObject({ launchErrorCode: 'unsupported_windows_batch_shim' });
  await expect(run('', { ...options, allowShellShim: true }).result).rejects.toThrow('a character that Windows would read as a command');
  expect(await run('', { ...options, command: [command[0]!, 'Hello'], allowShellShim: true }).result).toMatchObject({ exitCode: 1 });
});

test('a run that was called off before it began starts nothing', async () => {
  const ready = vi.fn<(pid: number) => void>();
  await expect(run('', { signal: AbortSignal.abort('user-stop'), ready }).result).rejects.toBe('user-stop');
  await expect(run('', { command: [], ready }).result).rejects.toThrow('headless: empty command');
  expect(ready).not.toHaveBeenCalled();
});

test('an agent whose start cannot be noted does not run on', async () => {
  let started = 0;
  const ready = (pid: number) => {
    started = pid;
    throw new Error('no room');
  };
  await expect(run('sleep 60', { ready }).result).rejects.toThrow('no room');
  expect(running([started])).toEqual([]);
});

test.for([
  ['answers in words that are not its own', 'echo {}; exit 1', true],
  ['only warns', 'echo {}; echo "Warning: new session" >&2; exit 1', true],
  ['says what has failed', 'echo {}; echo "Error: ENOSPC: no space left on device" >&2; exit 1', false],
  ['says that it has no login', 'echo {}; echo "Please run /login" >&2; exit 1', false],
  ['is killed', 'echo {}; kill -9 $$', undefined],
] as const)('whether the version of an agent is the trouble that %s', async ([, script, isUnread]) => {
  const misfitOf = vi.fn<NonNullable<HeadlessRunOptions['misfitOf']>>(async () => undefined);
  const { result } = run(script, { misfitOf, decoders: {}, clock: systemClock });
  expect(headlessTaskStatus(await result)).toBe('failed');
  expect(misfitOf.mock.calls[0]?.[0].isUnread).toBe(isUnread);
});

const textBlock: OutputBlock = { type: 'text', text: 'Done' };
const errorBlock: OutputBlock = { type: 'error', message: 'No' };
const toolBlock: OutputBlock = { type: 'tool', id: 'a', name: 'a', status: 'failed' };

test.for<[string, object, OutputBlock[]]>([
  ['done', {}, []],
  ['done', {}, [errorBlock, textBlock, toolBlock]],
  ['failed', {}, [textBlock, errorBlock, toolBlock]],
  ['failed', { exitCode: null }, [textBlock]],
  ['failed', { isUnread: true }, []],
  ['failed', { killed: true }, [textBlock]],
  ['interrupted', { killed: true, interruptionReason: 'user-stop' }, []],
])('%s with %j after %j', ([status, more, blocks]) => {
  const structured = { ...parseHeadlessOutputText({ text: '' }), blocks };
  expect(headlessTaskStatus({ killed: false, exitCode: 0, isUnread: false, structured, ...more })).toBe(status);
});
