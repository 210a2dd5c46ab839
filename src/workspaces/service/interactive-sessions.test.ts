/*
 * Opens one Session as a chat, as a terminal and for background turns, and checks that these never
 * run in it side by side or lose what its owner said. Each test starts from `rested`, which runs
 * one headless turn to its end and then builds the terminal pool, the chat host and the
 * interactive functions around the same registries, claims and guard. The agent behind a chat is a
 * scripted transport whose turns stay open until they are aborted or disposed of, so a test
 * decides when a chat is at work.
 */
import { systemClock } from '@corvask/base/clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { headlessService, scriptedAdapter } from '#test/headless-service.ts';
import { scriptedChild } from '#test/scripted-cli.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { SessionPool } from '../terminal/session-pool.ts';
import { WebSessionHost } from '../web-session/web-session-host.ts';
import type { WebTransportFactory } from '../web-session/web-transport.ts';
import { WEB_TRANSPORTS } from '../web-session/web-transports.ts';
import { createInteractiveSessions, createTerminalLaunches } from './interactive-sessions.ts';
import { createRuntimeActivity } from './runtime-activity.ts';
import { createRuntimeReplacement } from './session-runtime.ts';

const origin = { kind: 'user', entry: 'web-open' } as const;
const scriptedAgent = scriptedAdapter('claude');
/**
 * The `acp` wire of this adapter leads chats to the transport that `rested` puts under that name.
 */
const adapter: CliAdapter = {
  ...scriptedAgent,
  capabilities: { ...scriptedAgent.capabilities, web: { wire: 'acp', permissionPrompts: false, freshSession: true } },
  sessionRuntime: {
    project(_context, { binding }) {
      // Gives the tests an AI access with which no process can be started: any selection of the
      // model 'none'.
      if (binding.model === 'none') throw new Error('no such model');
      return { env: {}, interactiveArgs: [], headlessArgs: [], webArgs: [] };
    },
  },
  // `cat` waits for input and does not end by itself, so a terminal stays open until something
  // ends it.
  composeCommand: () => ['cat'],
  composeWebCommand: () => ['agent'],
};

/** No process has this id. */
const nobody = 2 ** 30;

/** A Session of the workspace "desk" that rests, with an agent that opens its conversation once `opening` settles. */
async function rested() {
  const home = await tempHome({ 'desk/README.md': '' });
  const service = await headlessService(home.root);
  const { sessionRegistry, resumeRegistry, executions, guard, claims, launch, log } = service;
  // The run leaves 'n-1' as the agent's own id of the conversation, which a chat opened later has
  // to go on with.
  const { resumeId } = await service.dispatch('echo session: n-1');
  // Without this wait the headless run could still hold the Session when a test opens it.
  await service.dispatches.waitUntilSettled();
  const record = sessionRegistry.findByResumeId('desk', resumeId)!;
  const agent = { opening: Promise.resolve() };
  // A prompt sets the phase to working and streams a text, but never finishes the turn. Only
  // `abort` and `dispose` bring the phase back to idle.
  const acp: WebTransportFactory = ({ state }) => ({
    // Read at each start and not once, so a test can put another promise into `agent.opening`
    // before it opens the chat.
    start: () => agent.opening,
    async prompt(message) {
      state.setPhase('working');
      const options = (['allow', 'deny'] as const).map((tone) => ({ id: tone, label: tone, tone }));
      // Only the exact message 'Look' makes the agent ask for permission; the ids of the options
      // are the answers that `respond` is given.
      if (message === 'Look') state.addRequest({ id: 'r', kind: 'permission', title: 'Bash', description: '', options, createdAt: 0 });
      state.setStreaming({ role: 'assistant', content: [{ type: 'text', text: `You said ${message}` }], timestamp: 0 });
    },
    abort: async () => state.setPhase('idle'),
    respond: async () => undefined,
    dispose: () => state.setPhase('idle'), // agents call their turn over when they are ended
  });
  const transports = { ...WEB_TRANSPORTS, acp };
  const needs = {
    config: { command: ['agent'], replayBufferBytes: 1024, bpHighWatermarkBytes: 1024, bpLowWatermarkBytes: 512 },
    adapters: { get: () => adapter, resolve: () => adapter },
    launch,
    sessionRegistry,
    conversationIds: service.conversationIds,
    log,
  };
  const pool = new SessionPool({
    launch: createTerminalLaunches({ ...needs, resolveRuntimeWorkspace: () => service.desk }),
    log,
    clock: systemClock,
  });
  // The child is scripted and its pid belongs to no process, so nothing that goes by the pid can
  // hit a real one.
  const webHost = new WebSessionHost({ log, spawn: () => Object.assign(scriptedChild([]).child, { pid: nobody }), transports });
  const activity: string[] = [];
  const interactive = createInteractiveSessions({
    ...needs,
    home: home.root,
    executions,
    programFit: service.programFit,
    pool,
    webHost,
    resumeRegistry,
    replaceSessionRuntime: createRuntimeReplacement({ launch, resumeRegistry, sessionRegistry, conversationIds: service.conversationIds }),
    claims,
    operationGuard: guard,
    conversations: service.conversations,
    recentMessages: service.recentMessages,
    ownerWords: service.ownerWords,
    // Kept as short strings, so that a test can compare the whole list, including how often a
    // start was recorded.
    recordAgentRuntime: async (type, { surface }) => void activity.push(`${type} ${String(surface)}`),
  });
  // Adds to the service object itself, and where names meet, the later ones here win.
  return Object.assign(service, {
    record,
    activity,
    agent,
    pool,
    webHost,
    ...interactive,
    open: (options = {}) => interactive.openWebSession(service.desk, record, origin, options),
    enter: () =>
      interactive.openTerminal('desk', { recordId: record.id, recordName: record.name, agentId: 'claude', resume: 'last' }, origin),
    // The processes are stopped before their home directory is removed, since they may still use
    // it.
    async [Symbol.asyncDispose]() {
      await executions.stopAll('test-over');
      await home[Symbol.asyncDispose]();
    },
  });
}

test('one process at a time runs in a Session, wherever its owner talks to it', async () => {
  await using service = await rested();
  const { record, pool, webHost, executions, claims, guard } = service;
  // In order: a terminal, a chat, a claim on the Session, an operation in the workspace. The last
  // two are held just while something is being opened, so they are expected empty after every
  // step.
  const occupancy = () => [pool.get(record.id) !== undefined, webHost.has(record.id), claims.has(record.resumeId), guard.current('desk')];
  await service.enter();
  expect(occupancy()).toEqual([true, false, false, null]);
  // The native id is that of the headless run, so the chat goes on with the same conversation.
  expect(await service.open()).toMatchObject({ phase: 'idle', nativeSessionId: 'n-1' });
  expect(occupancy()).toEqual([false, true, false, null]);
  // A second opening finds the chat in place and keeps it, which is why the list below has a
  // single 'webpi' row.
  await service.open();
  await service.enter();
  expect(occupancy()).toEqual([true, false, false, null]);
  const known = await executions.list(record.resumeId, 100);
  // The rows come oldest first. Each reason names what ended that process, and the last has none
  // because the terminal still runs.
  expect(known.map(({ surface, reason }) => [surface, reason])).toEqual([
    ['headless', 'child-exit:0'],
    ['terminal', 'switch to Web'],
    ['webpi', 'switch to terminal'],
    ['terminal', undefined],
  ]);
  expect(service.activity).toEqual(['runtime.started webpi']); // once for the chat that was opened twice
});

test('a chat begins with the first prompt of its Session where no agent has taken that', async () => {
  await using service = await rested();
  const terminal = { wsId: 'desk', agent: 'claude', namePrefix: 'c', surface: 'terminal', firstPrompt: 'Look at BTC' } as const;
  // Makes a second Session with a first prompt but starts no agent in it, so the prompt is still
  // untaken when the chat opens.
  const { session } = await service.coordinator.ensure(terminal);
  // The scripted agent gets to 'working' only through a prompt, so this phase shows that opening
  // the chat has sent one.
  expect(await service.openWebSession(service.desk, session, origin)).toMatchObject({ phase: 'working' });
});

test('what an agent was writing when its chat ended can be read afterwards, and that it was at work', async () => {
  await using service = await rested();
  const { record, executions, recentMessages } = service;
  await service.open();
  await service.prompt(record.id, 'Hello');
  // Ends the chat in the middle of its turn, without an abort, so the text has only been streamed
  // and never completed.
  await executions.stop(record.resumeId, 'user-pause');
  expect(await recentMessages.read(record)).toMatchObject([{ role: 'assistant', content: [{ text: 'You said Hello' }] }]);
  // Disposing of the transport sets its phase to idle, so 'working' can be recorded only if the
  // activity is taken from before that.
  expect(await executions.list(record.resumeId, 1)).toMatchObject([{ phase: 'ended', activity: 'working' }]);
});

// Allowing what the agent asked for does not count as telling it something; denying does.
test.for([
  ['allow', false],
  ['deny', true],
] as const)('whether an owner has told his agent something who answers a request for permission: %s', async ([answer, expected]) => {
  await using service = await rested();
  const { record, ownerWords } = service;
  const hasTalkedSince = (time: number) => ownerWords.hasTalkedSince(record.resumeId, time);
  await service.open();
  // One millisecond back, so that a prompt within the same millisecond still counts as later.
  const asked = Date.now() - 1;
  await service.prompt(record.id, 'Look');
  expect(hasTalkedSince(asked)).toBe(true);
  // Lies after the prompt and before the answer, so that only the answer can count. With a prompt
  // at 1000 and the timer firing at 1005, it is 1004, and the answer comes at 1005 or later.
  const answered = await new Promise<number>((done) => setTimeout(() => done(Date.now() - 1), 5));
  await service.respond(record.id, 'r', answer);
  expect(hasTalkedSince(answered)).toBe(expected);
});

// A shutdown in mid-turn leaves the owner's words as unheard, since the agent may not have got to
// them. An abort settles the turn, and nothing is left to tell.
test.for<[end: string, act: (service: Rested) => Promise<unknown>, told: string[]]>([
  ['the system ends, and maybe its agent has not read it', ({ executions }) => executions.stopAll('shutdown'), ['No, keep it']],
  ['its agent is through with it', ({ abort, record }) => abort(record.id), []],
])('of what the owner has typed in a chat, the next purchase is told: %s', async ([, act, told]) => {
  await using service = await rested();
  const { record, ownerWords } = service;
  await service.open();
  await service.prompt(record.id, 'No, keep it');
  await act(service);
  expect(ownerWords.unheardBy(record.resumeId).map(({ text }) => text)).toEqual(told);
});

type Rested = Awaited<ReturnType<typeof rested>>;

// Each case brings the Session into use, lets a background turn queue for it, and then has the
// owner do something that leaves the chat or terminal idle for a moment.
test.for<[what: string, begin: (service: Rested) => Promise<unknown>, act: (service: Rested) => Promise<unknown>]>([
  [
    'stops its agent',
    async ({ open, prompt, record }) => {
      await open();
      await prompt(record.id, 'Buy two');
    },
    ({ abort, record }) => abort(record.id),
  ],
  ['opens it in place of a terminal', ({ enter }) => enter(), ({ open }) => open()],
])('a background turn that has waited long does not take a chat from its owner the moment that he %s', async ([, begin, act]) => {
  await using service = await rested();
  const { takeovers } = service.executions;
  const { id: recordId, resumeId } = service.record;
  await begin(service);
  // Not awaited, since the request is meant to stay open; the catch keeps its rejection, when the
  // service is torn down, from failing the test.
  takeovers.acquire({ workspaceId: 'desk', recordId, resumeId }, { kind: 'schedule', entry: 'issue' }, 1).catch(() => undefined);
  // The act must come only once the request waits for the Session to be idle, or the test would
  // pass without a turn that was ready to take over.
  await expect.poll(() => takeovers.list().at(-1)?.state, { timeout: 5000 }).toBe('waiting-idle');
  await act(service);
  // Back to 'pending' means that the owner's act has made the request wait anew instead of handing
  // it the Session.
  expect(takeovers.list().at(-1)?.state).toBe('pending');
});

test('a conversation that opens slowly keeps only its own Session, and its workspace counts as worked in', async () => {
  await using service = await rested();
  const { record, agent, webHost, guard } = service;
  const activityOf = createRuntimeActivity({ ...service, servesPages: () => false });
  const opened = Promise.withResolvers<void>();
  // Has to be set before the chat is opened, since the transport reads it at its start.
  agent.opening = opened.promise;
  const opening = service.open();
  await expect.poll(() => webHost.has(record.id)).toBe(true);
  // The chat is in the host while its agent is still opening, yet the workspace is free, so other
  // Sessions can start meanwhile.
  expect(guard.current('desk')).toBeNull();
  expect(activityOf('desk')).toMatchObject({ busy: true, sessions: [{ resumeId: record.resumeId, surface: 'webpi' }] });
  // Another workspace is not counted as busy because of it.
  expect(activityOf('lab').busy).toBe(false);
  // A second opening is refused at once and does not queue behind the first.
  await expect(service.open()).rejects.toMatchObject({ code: 'busy', message: 'this conversation already has a running turn' });
  opened.resolve();
  expect(await opening).toMatchObject({ phase: 'idle' });
});

test('a conversation waits for other starts in its workspace, and for nothing that changes it', async () => {
  await using service = await rested();
  const { guard, claims, record } = service;
  // Stands for another start under way. It is released only after the opening has begun, which
  // therefore has to wait for it and not fail.
  const start = guard.acquire('desk', 'headless-run');
  const opening = service.open();
  start?.release();
  expect(await opening).toMatchObject({ phase: 'idle' });
  // An operation that changes the workspace is different: the opening is refused and names it.
  const move = guard.acquire('desk', 'offboarding');
  await expect(service.open()).rejects.toThrow('workspace is busy with offboarding');
  // The refused opening leaves no claim behind, which would otherwise block the next attempt.
  expect(claims.has(record.resumeId)).toBe(false);
  move?.release();
});

test('a Session that is handed to a background turn is not opened meanwhile', async () => {
  await using service = await rested();
  const { executions, record, claims } = service;
  const { id: recordId, resumeId } = record;
  // The Session rests, so the takeover is granted here, and the Session stays handed over until
  // `giveBack` is called.
  const giveBack = await executions.takeovers.acquire(
    { workspaceId: 'desk', recordId, resumeId },
    { kind: 'schedule', entry: 'issue' },
    60,
  );
  // Chat and terminal are both refused during the handoff, and neither leaves a claim.
  for (const start of [service.open, service.enter]) {
    await expect(start()).rejects.toMatchObject({ code: 'busy', message: 'Session handoff is in progress' });
  }
  expect(claims.has(resumeId)).toBe(false);
  await giveBack();
  expect(await service.open()).toMatchObject({ phase: 'idle' });
});

test('another AI access waits for the answer that is being written, and is used from then on', async () => {
  await using service = await rested();
  const { record, executions, resumeRegistry } = service;
  const choice = { runtimeSelection: { credentialSource: 'native', model: 'other' } };
  await service.open();
  // This turn stays open until the abort below, so the new access meets a chat that is at work.
  await service.prompt(record.id, 'Hello');
  await expect(service.open(choice)).rejects.toMatchObject({ code: 'busy' });
  // The refusal comes before the choice is stored; otherwise the running chat and the registry
  // would disagree about the access.
  expect(resumeRegistry.get(record.resumeId)?.runtimeBinding?.model).toBeUndefined();
  await service.webHost.abort(record.id);
  // One that the agent cannot start with leaves everything as it is.
  await expect(service.open({ runtimeSelection: { model: 'none' } })).rejects.toThrow('no such model');
  // The chat that was there still runs and the stored model is unchanged, so the access has to be
  // tried before the old process is ended.
  expect([service.webHost.has(record.id), resumeRegistry.get(record.resumeId)?.runtimeBinding?.model]).toEqual([true, undefined]);
  await service.open(choice);
  // The idle chat is replaced by a process with the new model, and its execution says why it was
  // started.
  expect(executions.current(record.resumeId)).toMatchObject({ intent: 'reconfigure', configuration: { model: 'other' } });
  // The choice is also stored with the Session, so later turns use it without being told again.
  expect(resumeRegistry.get(record.resumeId)?.runtimeBinding?.model).toBe('other');
});
