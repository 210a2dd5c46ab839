/*
 * Plays terminals against a `TranscriptWatcher` with a fake agent, on a clock that moves when a
 * test advances it. `watched` builds the world: `begin` adds a conversation to the agent's list,
 * stamped with the clock's time, and `open` registers a terminal. The watcher's answers go into
 * the maps `owners` and `conversations`, from which it also reads, so an assignment affects the
 * next one. A test sets the scene first and then advances the clock far enough for the polls to
 * run. The last test uses none of this: it checks how often `NativeSessionTitleResolver` reads
 * titles.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { SessionRegistry } from '../session-registry.ts';
import { NativeSessionTitleResolver } from '../sessions/native-session-titles.ts';
import type { ResumeIdentityRecord } from '../sessions/resume-registry.ts';
import { createConversationIds } from './conversation-ids.ts';
import { TranscriptWatcher, type WatchedTerminal } from './transcript-watcher.ts';

/** An agent whose conversations `begin`, and terminals of it. */
async function watched(told = false) {
  const { logger: log } = recordedLogger();
  const clock = manualClock();
  const listed: { agentSessionId: string; file: string; mtime: string; sizeBytes: number }[] = [];
  /** Conversations of Sessions, by id. */
  const owners = new Map<string, string>();
  /** The last one of each Session. */
  const conversations = new Map<string, string>();
  const live = new Map<number, string>();
  const adapter = {
    id: 'codex',
    capabilities: { transcriptDiscovery: 'subprocess' },
    // A copy, so that a conversation begun later doesn't slip into a list that was already handed
    // out.
    listOnDisk: async () => [...listed],
    // The id doubles as the opening words: a conversation begun as 'Sell' matches a terminal
    // started with the prompt 'Sell'.
    readBeginning: async (_cwd: string, { agentSessionId }: { agentSessionId: string }) => agentSessionId,
    ...(told && { readLiveSession: async (pid: number) => live.get(pid) }),
  } as unknown as CliAdapter;
  /** Sessions at work that have not named their conversation. */
  const unnamed = new Set<string>();
  const watcher = new TranscriptWatcher({
    resumeIdsAwaitingConversation: () => [...unnamed],
    hasUnknownConversation: (resumeId) => resumeId === 'killed',
    agentSessionIdOf: (recordId) => conversations.get(recordId),
    // An id without an owner falls back to the asking row, so it counts as free for every
    // terminal.
    belongsToOther: (agentSessionId, recordId) => (owners.get(agentSessionId) ?? recordId) !== recordId,
    onAgentSessionId(recordId, agentSessionId) {
      owners.set(agentSessionId, recordId);
      conversations.set(recordId, agentSessionId);
    },
    log,
    clock,
  });
  let terminals = 0;
  async function open(recordId: string, { known, prompt }: { known?: string; prompt?: string } = {}) {
    // Must come before `register`, which reads the known conversation once, when it creates the
    // watch.
    if (known !== undefined) conversations.set(recordId, known);
    terminals += 1;
    const terminal = {
      wsId: 'w',
      recordId,
      cwd: '/w',
      pid: terminals,
      startedAt: clock.now(),
      lastInputAt: undefined,
    };
    // The watcher keeps this very object. A test that later sets `lastInputAt` on it thereby
    // presses a key.
    await watcher.register(terminal, adapter, prompt);
    return terminal as { -readonly [Key in keyof WatchedTerminal]: WatchedTerminal[Key] };
  }
  return {
    clock,
    watcher,
    adapter,
    owners,
    unnamed,
    live,
    open,
    begin: (agentSessionId: string) =>
      void listed.push({ agentSessionId, file: '', mtime: new Date(clock.now()).toISOString(), sizeBytes: 1 }),
    known: (recordId: string) => conversations.get(recordId),
  };
}

test('a new conversation belongs to the terminal that was typed into, however late', async () => {
  const world = await watched();
  const { clock, open, begin, known } = world;
  begin('old');
  // A conversation counts as earlier only if its time lies before the terminal's start. With equal
  // times, 'old' would pass for a new one.
  await clock.advance(1);
  const [first, second] = [await open('a'), await open('b')];
  // Ten minutes are far beyond the 90 seconds in which a new terminal is polled without input, so
  // from here on only the key press makes the directory due.
  await clock.advance(600_000);
  second.lastInputAt = clock.now();
  begin('n2');
  // Polls come every 1500 ms and a conversation must have been seen for 2000 ms. Seen at 1500, it
  // is too young at 3000 and is assigned at 4500.
  await clock.advance(6000);
  expect([known('a'), known('b')]).toEqual([undefined, 'n2']);
  first.lastInputAt = clock.now();
  begin('n1');
  await clock.advance(6000);
  expect([known('a'), known('b')]).toEqual(['n1', 'n2']);
});

test('terminals that were started with a prompt get theirs in the order of their starts', async () => {
  const world = await watched();
  const { clock, open, begin, known } = world;
  await open('a');
  await open('b');
  begin('n1');
  await clock.advance(1);
  begin('n2');
  // Neither terminal has a prompt or input, so the order decides, from the newest conversation
  // back: 'n2' is the second of two and goes to the second terminal, then 'n1' to the one that
  // remains.
  await clock.advance(6000);
  expect([known('a'), known('b')]).toEqual(['n1', 'n2']);
});

test('terminals get the conversations that begin with their prompts, whichever began first', async () => {
  const world = await watched();
  const { clock, open, begin, known } = world;
  await open('a', { prompt: 'Buy' });
  await open('b', { prompt: 'Sell' });
  // By order alone, 'a' would get this one. The prompts are compared first: 'Buy' goes to 'a',
  // which leaves 'b' as the only candidate for 'Sell'.
  begin('Sell');
  await clock.advance(1);
  begin('Buy');
  await clock.advance(6000);
  expect([known('a'), known('b')]).toEqual(['Buy', 'Sell']);
});

test('no terminal gets the conversation of a background run, a probe or another Session', async () => {
  const world = await watched();
  const { clock, owners, open, begin, known } = world;
  await open('resumed', { known: 'n0' });
  await open('idle');
  begin('run');
  begin('probe');
  // Long enough for one poll, too short for the 2000 ms after which a terminal may get them.
  await clock.advance(1600); // they are seen before their Sessions have reported them
  owners.set('run', 'background');
  owners.set('probe', 'trial');
  await clock.advance(10_000);
  expect([known('resumed'), known('idle')]).toEqual(['n0', undefined]);
  begin('mine');
  // Both terminals could have begun 'mine', but 'resumed' already has a conversation, so the one
  // still without goes first.
  await clock.advance(6000);
  expect([known('resumed'), known('idle')]).toEqual(['n0', 'mine']);
});

test('while a background run has not named its conversation, no terminal gets one', async () => {
  const world = await watched();
  const { clock, owners, unnamed, open, begin, known } = world;
  const terminal = await open('a');
  await open('idle');
  unnamed.add('slow');
  begin('run');
  terminal.lastInputAt = clock.now();
  begin('mine');
  // The 90 seconds pass in this time. The two unsettled conversations keep the directory due, so
  // it is still polled when the run names its own.
  await clock.advance(120_000);
  expect([known('a'), known('idle')]).toEqual([undefined, undefined]);
  owners.set('run', 'slow');
  unnamed.clear();
  await clock.advance(3000);
  expect([known('a'), known('idle')]).toEqual(['mine', undefined]);
  unnamed.add('killed');
  begin('unfinished');
  await clock.advance(3000);
  unnamed.clear();
  await clock.advance(6000);
  expect(known('idle')).toBeUndefined();
});

test('a terminal gets nothing that was there before it, however long its agent takes to list that', async () => {
  const world = await watched();
  const { clock, adapter, open, begin, known } = world;
  begin('old');
  await clock.advance(1);
  await open('first');
  const list = adapter.listOnDisk!.bind(adapter);
  const [asked, listed] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  adapter.listOnDisk = async (cwd) => {
    // Only the first call is slow, the one from `register`. The polls that follow get their answer
    // at once.
    adapter.listOnDisk = list;
    asked.resolve();
    await listed.promise;
    return list(cwd);
  };
  // Not awaited: `register` ends only when the list arrives, and the test holds that back until
  // `listed` is resolved.
  const opening = open('second', { prompt: 'Go' });
  await asked.promise;
  await clock.advance(1);
  begin('new');
  await clock.advance(10_000);
  // One terminal still waiting for its list of old conversations holds up the whole directory, so
  // 'first' gets nothing either.
  expect([known('first'), known('second')]).toEqual([undefined, undefined]);
  // The list is made only now and contains 'new' as well. Its time is later than the start of
  // 'second', so it isn't taken for an earlier one.
  listed.resolve();
  await opening;
  await clock.advance(10_000);
  expect([known('first'), known('second')]).toEqual([undefined, 'new']);
});

test('a terminal gets nothing that was there before it, also when its agent answers again only after minutes', async () => {
  const world = await watched();
  const { clock, adapter, open, begin, known } = world;
  begin('old');
  await clock.advance(1);
  const list = adapter.listOnDisk!.bind(adapter);
  const asked = Promise.withResolvers<void>();
  adapter.listOnDisk = async () => {
    asked.resolve();
    throw new Error('no answer');
  };
  const opening = open('a');
  await asked.promise;
  await clock.advance(300_000);
  adapter.listOnDisk = list;
  // The pause between attempts grows to a tenth of the time waited, about 30 seconds after 300, so
  // the next attempt falls within this minute.
  await clock.advance(60_000);
  (await opening).lastInputAt = clock.now();
  await clock.advance(6000);
  expect(known('a')).toBeUndefined();
  begin('new');
  await clock.advance(6000);
  expect(known('a')).toBe('new');
});

test('an agent that tells it by the process is followed from one conversation to the next', async () => {
  const world = await watched(true);
  const { clock, watcher, owners, live, open, known } = world;
  const terminal = await open('a', { known: 'n1' });
  live.set(terminal.pid, 'n1');
  // After an hour without input the process is no longer asked. The key press below makes it due
  // again.
  await clock.advance(3_600_000);
  live.set(terminal.pid, 'n2');
  terminal.lastInputAt = clock.now();
  await clock.advance(3000);
  expect(known('a')).toBe('n2');
  owners.set('n3', 'another');
  live.set(terminal.pid, 'n3');
  // The key press is still less than 10 seconds old, so 'n3' is really read, and refused because
  // it has another owner.
  await clock.advance(3000);
  expect(known('a')).toBe('n2');
  watcher.unregister(terminal);
  // The pending timer must fire once more: it finds no directory left and doesn't set itself
  // again.
  await clock.advance(3000);
  expect(clock.waiting()).toEqual([]);
});

test('titles are read now and then, and no more once the Session rests', async () => {
  await using home = await tempHome();
  const { logger: log } = recordedLogger();
  const clock = manualClock();
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const at = new Date(clock.now()).toISOString();
  const row = { wsId: 'w', agent: 'codex', createdAt: at, lastActiveAt: at } as const;
  await sessionRegistry.create({
    ...row,
    id: 'r',
    resumeId: 'live',
    name: 'x1',
    state: 'running',
    resumeHint: { kind: 'agent-session-id', value: 'hint' },
  });
  await sessionRegistry.create({ ...row, id: 's', resumeId: 'resting', name: 'x2', state: 'paused' });
  const reads: string[] = [];
  let title: string | undefined;
  const adapter = {
    readSessionTitle: async (_cwd: string, agentSessionId: string) => {
      // Recorded before the failure, so unsuccessful reads count too.
      reads.push(agentSessionId);
      if (agentSessionId === 'broken') throw new Error('unreadable');
      return title;
    },
  } as unknown as CliAdapter;
  const resumeRegistry = {
    // The running Session has no entry here, so its id can come only from the `resumeHint` of its
    // row.
    get: (resumeId: string) => (resumeId === 'resting' ? ({ agentSessionId: 'broken' } as ResumeIdentityRecord) : undefined),
    bindAgentSessionId: async () => undefined,
  };
  const conversationIds = createConversationIds({ sessionRegistry, resumeRegistry, log });
  const titles = new NativeSessionTitleResolver({ sessionRegistry, conversationIds, adapters: { get: () => adapter }, log, clock });
  const refreshed = async (ms: number) => {
    await clock.advance(ms);
    // Two calls at once: the lists expected below name each id once, so the second call must not
    // read again.
    await Promise.all([titles.refreshWorkspace({ id: 'w', dir: '/w' }), titles.refreshWorkspace({ id: 'w', dir: '/w' })]);
    return reads.splice(0).toSorted();
  };
  expect(await refreshed(0)).toEqual(['broken', 'hint']);
  expect(await refreshed(29_000)).toEqual([]);
  title = ` ${'t'.repeat(250)}`;
  expect(await refreshed(1000)).toEqual(['broken', 'hint']);
  expect(sessionRegistry.get('w', 'r')?.title).toBe('t'.repeat(200));
  // The steps add up to 0, 29, 30, 329 and 359 seconds. The title found at 30 is not read again at
  // 329, but it is at 359.
  expect(await refreshed(299_000)).toEqual(['broken']);
  expect(await refreshed(30_000)).toEqual(['hint']);
});
