import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { pidExists, processStartedAt } from '@corvask/base/process-identity.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { CliStep } from '#test/cli-steps.ts';
import { scriptedChild, scriptedProgram } from '#test/scripted-cli.ts';
import { webConversation } from '#test/web-conversation.ts';
import { WebSessionHost } from './web-session-host.ts';
import type { WebSessionInput, WebTransportFactory } from './web-transport.ts';

/** The simplest protocol: the agent says when it is ready, and which conversation this is. */
const plain: WebTransportFactory = ({ state, channel }) => {
  const ready = Promise.withResolvers<void>();
  ready.promise.catch(() => undefined);
  channel.onMessage(({ conversation, failure, ask }) => {
    if (typeof conversation === 'string') state.setNativeSessionId(conversation);
    if (typeof ask === 'string') {
      const kind = ask === 'question' ? 'question' : 'permission';
      state.addRequest({ id: ask, kind, title: ask, description: '', options: [], allowText: true, createdAt: 0 });
    }
    if (typeof failure === 'string') ready.reject(new Error(failure));
    else ready.resolve();
  });
  return {
    start: () => ready.promise,
    prompt: (message) => channel.send({ message }),
    abort: () => channel.send({ abort: true }),
    respond: (requestId, optionId, text) => channel.send({ requestId, optionId, text }),
    dispose: () => ready.reject(new Error('disposed')),
  };
};
const transports = { acp: plain };
const options = { wire: 'acp', host: { transports } } as const;
const ready: CliStep = { answer: { conversation: 'n1' } };

test('a conversation goes from its start to its end, whatever else the agent prints', async () => {
  const named: string[] = [];
  const host = { transports, onNativeSessionId: (recordId: string, id: string) => named.push(`${recordId} ${id}`) };
  await using conversation = webConversation(
    [{ print: 'Welcome! TOKEN=abcdef\n[1]\n\n7\n' }, { warn: 'careful' }, ready, ready, { expect: { message: 'hello' } }, { exit: 0 }],
    { wire: 'acp', host },
  );
  expect(await conversation.start()).toMatchObject({ recordId: 'row', phase: 'idle', nativeSessionId: 'n1', error: null });
  await expect(conversation.start()).rejects.toThrow('Session already owns a Web process');
  const { stderrTail, revision } = await conversation.until((snapshot) => snapshot.stderrTail !== '');
  expect(stderrTail).toBe('careful');
  await conversation.prompt('hello');
  await expect.poll(() => conversation.host.has('row')).toBe(false);
  await expect(conversation.prompt('more')).rejects.toThrow('Web session is not running: row');
  expect([named, revision > 0]).toEqual([['row n1'], true]);
  expect(conversation.logged()).toMatchObject([
    { msg: 'web_session.non_json_stdout', line: 'Welcome! TOKEN=[REDACTED]' },
    { msg: 'web_session.started', scope: 'web-session', wsId: 'ws', recordId: 'row', wire: 'acp' },
    { msg: 'web_session.exited', code: 0, signal: null, intentional: false },
  ]);
});

test('an agent that prints without end does not fill the log', async () => {
  await using conversation = webConversation([{ print: 'debug\n'.repeat(10_000) }, ready], options);
  expect(await conversation.start()).toMatchObject({ phase: 'idle' });
  const told = conversation.logged().map(({ msg }) => msg);
  expect(told.filter((msg) => msg === 'web_session.non_json_stdout')).toHaveLength(200);
  expect(told).toContain('web_session.further_faults_not_logged');
});

test.for<[reason: string, steps: CliStep[]]>([
  ['agent exited (code=2, signal=null): unknown option', [{ warn: 'unknown option' }, { exit: 2 }]],
  ['agent exited (code=null, signal=SIGSEGV)', [{ exit: 'SIGSEGV' }]],
  ['no login', [{ answer: { failure: 'no login' } }, { exit: 1 }]],
  ['no login', [{ answer: { failure: 'no login' } }]],
])('a start that fails says "%s", and leaves nothing behind', async ([reason, steps]) => {
  const conversation = webConversation(steps, options);
  await expect(conversation.start()).rejects.toThrow(new Error(reason));
  expect(conversation.host.has('row')).toBe(false);
});

test('a typed answer reaches only a question that takes one', async () => {
  await using conversation = webConversation([ready, { answer: { ask: 'question' } }, { answer: { ask: 'tool' } }], options);
  await conversation.start();
  await conversation.until(({ requests }) => requests.length === 2);
  for (const [id, option, text] of [
    ['tool', '', 'x'],
    ['question', 'a', 'x'],
    ['question', '', ' '],
    ['other', '', 'x'],
  ] as const)
    await expect(conversation.respond(id, option, text)).rejects.toThrow('This request does not accept this text answer');
  await conversation.respond('question', '', 'yes');
  await conversation.respond('tool', 'allow');
  await expect
    .poll(() => conversation.received)
    .toEqual([
      { requestId: 'question', optionId: '', text: 'yes' },
      { requestId: 'tool', optionId: 'allow' },
    ]);
});

test('a conversation is unused when it has rested for a day without its owner, and not while it waits for him', async () => {
  const clock = manualClock(0);
  const open = (steps: CliStep[]) => webConversation(steps, { ...options, clock });
  await using resting = open([ready]);
  await using asking = open([ready, { answer: { ask: 'question' } }]);
  await resting.start();
  await asking.start();
  await asking.until(({ requests }) => requests.length === 1);
  const unusedAfter = async (hours: number) => {
    await clock.advance(hours * 3_600_000);
    return [resting, asking].map(({ host }) => host.unused(86_400_000).length);
  };
  expect(await unusedAfter(20)).toEqual([0, 0]);
  resting.host.noteUse('row');
  expect(await unusedAfter(20)).toEqual([0, 0]);
  expect(await unusedAfter(5)).toEqual([1, 0]);
});

test('a row stays taken until the end of its process is known, and the next conversation counts on', async () => {
  const clock = manualClock(0);
  const { logger, taken } = recordedLogger();
  let stuck = true;
  const spawn = () => ({
    ...scriptedChild([ready]).child,
    terminateTree: async () => {
      if (stuck) throw new Error('still running');
    },
  });
  const failing: WebTransportFactory = (context) => ({ ...plain(context), start: async () => Promise.reject(new Error('no login')) });
  const host = new WebSessionHost({ log: logger, clock, spawn, transports: { acp: plain, 'pi-rpc': failing } });
  const input: WebSessionInput = {
    recordId: 'row',
    wsId: 'ws',
    resumeId: 'r',
    agent: 'agent',
    wire: 'acp',
    command: [],
    cwd: '/',
    env: {},
  };
  await expect(host.start({ ...input, wire: 'pi-rpc' })).rejects.toThrow('no login');
  expect(taken().at(-1)).toMatchObject({ msg: 'web_session.startup_cleanup_failed' });
  await expect(host.stop('row')).rejects.toThrow('still running');
  expect(host.get('row')?.recordId).toBe('row');
  const before = host.get('row')?.revision ?? 0;
  stuck = false;
  expect([await host.stop('row'), await host.stop('row')]).toEqual([true, false]);
  expect((await host.start(input)).revision).toBeGreaterThan(before);
  await expect(host.start({ ...input, recordId: 'other', wire: 'codex-app-server' })).rejects.toThrow(
    'no Web transport for wire codex-app-server',
  );
  await host.stop('row');
  expect(host.has('row')).toBe(false);
});

test('a process that takes no notice ends with all that it started, also while it starts', async () => {
  await using home = await tempHome();
  const { logger } = recordedLogger();
  const host = new WebSessionHost({ log: logger, transports });
  const unruly = (['close-input', 'ignore-sigterm', 'leave-child'] as const).map((act) => ({ act }));
  const { command } = await scriptedProgram(home.path('steps.json'), [...unruly, { warn: 'up' }, { wait: 60_000 }]);
  const launched = Promise.withResolvers<{ pid: number | undefined; completed: Promise<unknown> }>();
  const input = {
    recordId: 'row',
    wsId: 'ws',
    resumeId: 'r',
    agent: 'agent',
    wire: 'acp',
    command,
    cwd: home.root,
    env: process.env,
  } as const;
  const starting = host.start({ ...input, command: [...command] }, launched.resolve);
  starting.catch(() => undefined);
  const { pid = 0, completed } = await launched.promise;
  await expect.poll(() => host.get('row')?.stderrTail).toBe('up');
  await host.prompt('row', 'x').catch(() => undefined); // its input is closed, which costs this process nothing
  expect(await Promise.all([host.stop('row'), host.stop('row')])).toEqual([true, true]);
  await expect(starting).rejects.toThrow('Web session process exited during startup');
  expect(await completed).toEqual({ reason: 'child-exit:null:SIGKILL', failed: false });
  expect([host.has('row'), pidExists(pid)]).toEqual([false, false]);
  await expect(host.start({ ...input, command: [home.path('none')] })).rejects.toThrow('Agent executable "none" was not found.');
  await expect(host.start({ ...input, command: [] })).rejects.toThrow('Web session command is empty');
});

test('what a killed agent leaves at work is ended before its row is free', async () => {
  await using home = await tempHome();
  const host = new WebSessionHost({ log: recordedLogger().logger, transports });
  const steps: CliStep[] = [ready, { expect: { message: 'go' } }, { act: 'leave-child' }, { exit: 'SIGKILL' }];
  const { command, received } = await scriptedProgram(home.path('steps.json'), steps);
  const launched = Promise.withResolvers<{ completed: Promise<unknown> }>();
  const input = { recordId: 'row', wsId: 'ws', resumeId: 'r', agent: 'agent', wire: 'acp', cwd: home.root, env: process.env } as const;
  await host.start({ ...input, command: [...command] }, launched.resolve);
  await host.prompt('row', 'go');
  const { completed } = await launched.promise;
  expect(await completed).toEqual({ reason: 'child-exit:null:SIGKILL', failed: true });
  const left = (await received()).at(-1)?.['left'];
  expect([typeof left, processStartedAt(Number(left))]).toEqual(['number', undefined]);
  await expect.poll(() => host.has('row')).toBe(false);
});

test('an agent that can no longer answer is ended, and why is told', async () => {
  await using home = await tempHome();
  const { logger, taken } = recordedLogger();
  const host = new WebSessionHost({ log: logger, transports });
  const { command } = await scriptedProgram(home.path('steps.json'), [ready, { act: 'close-output' }, { wait: 60_000 }]);
  const input = { recordId: 'row', wsId: 'ws', resumeId: 'r', agent: 'agent', wire: 'acp', cwd: home.root, env: process.env } as const;
  await host.start({ ...input, command: [...command] });
  await expect.poll(() => host.has('row')).toBe(false);
  expect(taken().at(-1)).toMatchObject({ msg: 'web_session.exited', error: 'agent has closed its connection' });
});
