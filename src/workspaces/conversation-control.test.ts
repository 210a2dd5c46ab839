/*
 * Runs the conversation control against agents, a clock and stores that the tests drive by hand.
 * Each test first builds the same set of Sessions and workspaces, adds provenance records where it
 * needs them, then asks a question. It checks two sides: the resolution handed back to the caller,
 * and what reached the agents, as collected in `at.requests`. Turns end and time passes only when
 * a test says so, through `at.end` and `at.clock.advance`, so the order of these calls matters.
 */
import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import type { ProvenanceAction, ProvenanceOrigin } from '../core/provenance.ts';
import type { ConversationTarget } from './conversation.ts';

const issue = { kind: 'issue', workspaceId: 'desk', issueId: 'gold' } as const;

/** Sessions in every state, and the authors of artifacts. */
async function sessionsInEveryState() {
  const at = await manualAgents();
  const { resumeRegistry, provenanceStore } = at;
  // The one Session here that can go on, so every row of the table that expects 'exact' ends at
  // it.
  const ada = await at.session('resume-ada');
  for (const id of ['gone', 'old', 'put-out']) await at.session(`resume-${id}`, id === 'gone' ? 'sold' : 'desk');
  // Registered without ever having run, unlike those made by `at.session`. It is known and its
  // workspace is there, yet it is refused with 'missing-native-session'.
  await resumeRegistry.ensure({ resumeId: 'resume-young', wsId: 'desk', agent: 'claude' });
  for (const presence of ['archived', 'deleted'] as const) {
    await resumeRegistry.setPresence({ resumeId: 'resume-put-out', wsId: 'desk', presence });
  }
  // It has to exist before its workspace is retired, since retiring is what turns it into a
  // 'retired-session'.
  await at.session('resume-moved', 'left');
  await resumeRegistry.retireWorkspace('left', { reason: 'sold' });
  // Nothing is wrong with `resume-gone` itself. It is refused because its workspace 'sold' has
  // departed, which is how the table tells a lost workspace from a lost Session.
  at.lifecycles.set('sold', 'departed').set('burnt', 'purged');
  const recordOrigin = (artifact: object, action: ProvenanceAction, origin: ProvenanceOrigin) =>
    provenanceStore.append({ artifact: artifact as typeof issue, action, origin, at: at.clock.now() });
  // The disposer is written out because a spread takes over an object's own properties only. It
  // hands on to the original, so that `await using` in the tests also ends what `manualAgents`
  // began.
  return { ...at, ada, made: recordOrigin, [Symbol.asyncDispose]: () => at[Symbol.asyncDispose]() };
}

/**
 * An origin as a provenance record would hold it. It can name a Session that no longer goes on,
 * which is how an artifact gets a lost author.
 */
const session = (resumeId: string) => ({ kind: 'session', workspaceId: 'desk', resumeId, agent: 'claude' }) as const;

// The reason is left out where the mode is 'exact', as such a resolution has none. Issue 'gold'
// has a Session as its author, 'silver' a human, 'lead' a deleted Session, and 'tin' has no record
// at all.
test.for<[target: ConversationTarget, mode: string, reason?: string]>([
  [{ kind: 'resume', resumeId: 'resume-ada' }, 'exact'],
  [{ kind: 'resume', resumeId: 'resume-nobody' }, 'unavailable', 'missing-session'],
  [{ kind: 'resume', resumeId: 'resume-moved' }, 'unavailable', 'retired-session'],
  [{ kind: 'resume', resumeId: 'resume-put-out' }, 'unavailable', 'deleted-session'],
  [{ kind: 'resume', resumeId: 'resume-gone' }, 'unavailable', 'departed-workspace'],
  [{ kind: 'resume', resumeId: 'resume-young' }, 'unavailable', 'missing-native-session'],
  [{ kind: 'workspace', workspaceId: 'lab' }, 'reconstructed', 'explicit-workspace'],
  [{ kind: 'workspace', workspaceId: 'burnt' }, 'unavailable', 'purged-workspace'],
  [{ kind: 'workspace', workspaceId: 'never' }, 'unavailable', 'deleted-workspace'],
  [{ kind: 'harness', harness: 'chat' }, 'reconstructed', 'harness-default'],
  [{ kind: 'harness', harness: 'verdane' }, 'unavailable', 'verdane-not-initialized'],
  [{ kind: 'harness', harness: 'prediction' }, 'unavailable', 'prediction-not-initialized'],
  [issue, 'exact'],
  [{ ...issue, issueId: 'silver' }, 'reconstructed', 'non-session-origin'],
  [{ ...issue, issueId: 'tin' }, 'reconstructed', 'missing-origin'],
  [{ ...issue, issueId: 'lead' }, 'unavailable', 'deleted-session'],
  [{ kind: 'inbox', inboxEntryId: 'e1' }, 'unavailable', 'missing-workspace'],
  [{ kind: 'inbox', inboxEntryId: 'e1', workspaceId: 'lab' }, 'reconstructed', 'missing-origin'],
  [{ kind: 'report', workspaceId: 'desk', path: 'a.md' }, 'exact'],
  [{ kind: 'report', workspaceId: 'desk', path: 'a.md', revision: 'sha256:2' }, 'reconstructed', 'missing-origin'],
  [{ kind: 'trade-decision', accountId: 'paper', decisionId: 'd1' }, 'exact'],
])('%o is answered: %s %s', async ([target, mode, reason]) => {
  await using at = await sessionsInEveryState();
  await at.made(issue, 'created', at.ada);
  await at.made({ ...issue, issueId: 'silver' }, 'created', { kind: 'human' });
  await at.made({ ...issue, issueId: 'lead' }, 'created', session('resume-put-out'));
  // The record bears revision 'sha256:1'. A question about 'a.md' without a revision finds it,
  // while one about 'sha256:2' does not and goes to a new Session with 'missing-origin'.
  await at.made({ kind: 'report', workspaceId: 'desk', path: 'a.md', revision: 'sha256:1' }, 'sent', at.ada);
  await at.made({ kind: 'trade-decision', accountId: 'paper', decisionId: 'd1' }, 'decided', at.ada);
  const asked = await at.conversation.ask({ prompt: 'Why?', target });
  expect(asked).toMatchObject({
    status: mode === 'unavailable' ? 'unavailable' : 'dispatched',
    resolution: { mode, ...(reason && { reason }) },
  });
  // An exact answer goes to the author's own Session. A reconstructed one carries no `resumeId`
  // here, since a new Session is to be started, and an unavailable one must not reach any agent.
  expect(at.requests.map(({ resumeId }) => resumeId)).toEqual(mode === 'unavailable' ? [] : [mode === 'exact' ? 'resume-ada' : undefined]);
});

test('a question that nobody can answer is on record with who was meant and who asked', async () => {
  await using at = await sessionsInEveryState();
  const lost = session('resume-put-out');
  await at.made(issue, 'created', lost);
  // The author is on record though deleted, so the journal entry names its workspace, Session and
  // agent, and not those of Ada, who asks.
  await at.conversation.ask({ prompt: 'Why?', target: issue, source: at.ada });
  // Nothing is known of Session 'x', so there is no workspace of its own to enter. That of the
  // asking workspace, 'lab', is entered instead, and the Session and agent stay empty.
  await at.conversation.ask({
    prompt: 'Why?',
    target: { kind: 'resume', resumeId: 'x' },
    source: { kind: 'workspace', workspaceId: 'lab' },
  });
  // A refused question leaves no task behind, only the journal entries below.
  expect((await at.load()).headlessTasks.list({ limit: 100 })).toEqual([]);
  expect(at.activityJournal.read().map(({ type, payload }) => [type, payload])).toEqual([
    [
      'runtime.rejected',
      {
        workspaceId: 'desk',
        resumeId: 'resume-put-out',
        agent: 'claude',
        reason: 'deleted-session',
        cause: { kind: 'conversation', from: at.ada },
      },
    ],
    [
      'runtime.rejected',
      {
        workspaceId: 'lab',
        resumeId: '',
        agent: '',
        reason: 'missing-session',
        cause: { kind: 'conversation', from: { kind: 'workspace', workspaceId: 'lab' } },
      },
    ],
  ]);
});

test('whoever reconstructs an artifact answers for it from then on, as soon as he can go on', async () => {
  await using at = await sessionsInEveryState();
  const ask = async () => {
    // Moves the clock on, so that each reconstruction is recorded at a time of its own.
    await at.clock.advance(1);
    return at.conversation.ask({ prompt: 'Why?', target: issue, source: at.ada, reconstruct: true });
  };
  // The issue has no author on record, so a new Session is started and entered as its
  // reconstructor. The result already names that Session as the origin.
  const first = await ask();
  expect(first).toMatchObject({ resolution: { reason: 'missing-origin', origin: { workspaceId: 'desk', agent: 'claude' } } });
  expect(at.requests[0]).toMatchObject({
    prompt: expect.stringMatching(
      /^You are a fresh worker .*\nTarget: {"kind":"issue","workspaceId":"desk","issueId":"gold"}\n.*\n\nQuestion: Why\?$/s,
    ),
    origin: { kind: 'session', entry: 'conversation-ask', workspaceId: 'desk', resumeId: 'resume-ada' },
    conversation: { originalPrompt: 'Why?', promptMode: 'reconstruction', source: at.ada },
    createdBy: { kind: 'conversation', caller: { kind: 'agent', resumeId: 'resume-ada', workspaceId: 'desk' }, reason: 'missing-origin' },
  });
  // The first reconstructor is found on record but cannot go on yet, as its turn has not ended. A
  // second new Session is started, and its later record takes the place of the first.
  const second = await ask();
  expect(second).toMatchObject({ resolution: { reason: 'unavailable-reconstruction' } });
  if (second.status !== 'dispatched') throw new Error('not asked');
  // Once its turn is over, the second Session can be continued. The next question therefore goes
  // to it, with the reason 'prior-reconstruction'.
  await at.end(second.taskId);
  // An agent can be chosen for a new Session only. This error comes before anything is sent, so it
  // adds no request to those checked below.
  await expect(at.conversation.ask({ prompt: 'Why?', target: issue, agent: 'pi' })).rejects.toThrow('agent cannot override');
  expect(await ask()).toMatchObject({ resumeId: second.resumeId, resolution: { reason: 'prior-reconstruction' } });
  expect(at.requests.at(-1)?.prompt).toMatch(/^You are continuing as the reconstruction analyst/);
  // The Session exists by now, so nothing is said of how it came to be.
  expect(at.requests.at(-1)?.createdBy).toBeUndefined();
});

test.for([
  ['nobody', 'unknown agent runtime: nobody'],
  ['shell', 'unknown agent runtime: shell'],
  ['mute', 'agent runtime has no headless mode: mute'],
])('the agent %s cannot be asked', async ([agent, message]) => {
  await using at = await sessionsInEveryState();
  await expect(at.conversation.ask({ prompt: 'Why?', target: { kind: 'workspace', workspaceId: 'lab' }, agent })).rejects.toThrow(message);
  // The runtime is checked before the dispatch, so an unsuitable one leaves no request behind.
  expect(at.requests).toEqual([]);
});

test('a Session is told of before it is asked, and may then be left alone', async () => {
  await using at = await sessionsInEveryState();
  const asked = at.conversation.ask({
    prompt: 'Why?',
    target: { kind: 'resume', resumeId: 'resume-ada' },
    // The error calls the question off and reaches the caller unchanged.
    beforeAsking: (resumeId) => Promise.reject(new Error(`not ${resumeId}`)),
  });
  await expect(asked).rejects.toThrow('not resume-ada');
  expect(at.requests).toEqual([]);
});

test('a turn is read as it stands, and waited for until it ends, the time is up or nobody waits any longer', async () => {
  await using at = await sessionsInEveryState();
  const { conversation } = at;
  const asked = await conversation.ask({ prompt: 'Why?', target: { kind: 'resume', resumeId: 'resume-ada' } });
  if (asked.status !== 'dispatched') throw new Error('not asked');
  const { taskId } = asked;
  const gone = new AbortController();
  // All three waits begin before the clock moves: one without a limit, one with 1000 ms and one
  // with a signal. Each ends for a different reason, though they wait for the same turn.
  const [patient, hurried, left] = [{}, { timeoutMs: 1000 }, { signal: gone.signal }].map((limit) =>
    conversation.awaitConversationTask(taskId, limit),
  );
  await at.clock.advance(1000);
  // Running out of time is not an error: the turn is returned as it stands, still running and
  // without output.
  expect(await hurried).toMatchObject({ taskId, status: 'running', structured: null });
  gone.abort();
  expect(await left).toMatchObject({ status: 'running' });
  await at.end(taskId, { text: 'Half', status: 'failed', exitCode: 1 });
  expect(await patient).toMatchObject({ status: 'failed', exitCode: 1, structured: { assistantText: 'Half' } });
  // The log is written after the turn has failed, which shows that `read` goes to the file anew on
  // each call.
  await writeFile(at.home.path('logs', `${taskId}.stderr.log`), 'no credit left');
  expect(await conversation.read(taskId)).toMatchObject({ error: 'no credit left', stderrTail: 'no credit left', stderrTruncated: false });
  expect(await conversation.awaitConversationTask('run-unknown')).toBeNull();
});
