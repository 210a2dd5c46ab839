import { systemClock } from '@corvask/base/clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { headlessService } from '#test/headless-service.ts';
import type { SessionExecutionRecord } from '../sessions/execution.ts';

const START = 1_000_000;
const stopped = (after: number) => ({
  startedAt: START,
  finishedAt: START + after + 900,
  events: [{ phase: 'stopping' as const, at: START + after }],
});

/** A Session that began with a prompt in a terminal, after an execution that left no record of a conversation. */
async function beginWithPrompt(execution: Partial<SessionExecutionRecord>, asksFirst = false) {
  const home = await tempHome({ 'desk/README.md': '', 'lab/README.md': '' });
  const service = await headlessService(home.root);
  const adapter = service.adapters.resolve('claude');
  const records = new Set<string>();
  adapter.hasConversation = (_cwd, id) => records.has(id);
  adapter.asksFirstQuestions = async () => asksFirst;
  const birth = { wsId: 'desk', agent: 'claude', agentSessionId: 'n-1', namePrefix: 'c', firstPrompt: 'Buy one share' };
  const { session } = await service.coordinator.ensure({ ...birth, surface: 'terminal' });
  const { id: recordId, resumeId } = session;
  const about = { executionId: 'e1', workspaceId: 'desk', recordId, resumeId, agent: 'claude', phase: 'ended', events: [], ...execution };
  await service.firstPrompts.settleIfEnded(about as unknown as SessionExecutionRecord);
  return Object.assign(service, { session, records, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() });
}

test.for<[string, Partial<SessionExecutionRecord>, boolean]>([
  ['was stopped in its first moments', stopped(500), false],
  ['still asked its first questions', stopped(60_000), true],
  ['never ran', { reason: 'startup-failed' }, false],
])('an agent that %s is told the first prompt again', async ([, execution, asksFirst]) => {
  await using it = await beginWithPrompt(execution, asksFirst);
  expect(it.conversations.unreadFirstPrompt(it.session.resumeId)).toBe('Buy one share');
  it.executions.admission.assertAllowed(it.session.resumeId);
});

test('an agent that begins days later reads when it was told so', async () => {
  await using it = await beginWithPrompt(stopped(500));
  using clock = vi.spyOn(systemClock, 'now');
  clock.mockReturnValue(Date.now() + 3 * 86_400_000);
  expect(it.conversations.unreadFirstPrompt(it.session.resumeId)).toMatch(
    / was written on .*, and reaches you only now\.\n\nBuy one share$/,
  );
});

test.for<[string, Partial<SessionExecutionRecord>]>([
  ['worked for a while', stopped(3000)],
  ['ran while the clock was put back', { startedAt: START, finishedAt: START - 50_000, events: [] }],
  ['was at work when the journal was lost', { phase: 'interrupted', reason: 'orphaned-owner' }],
])('the first prompt of an agent that %s and left no record is never said again by itself', async ([, execution]) => {
  await using it = await beginWithPrompt(execution);
  const { conversations, session, executions, records, desk } = it;
  const { admission } = executions;
  expect(conversations.unreadFirstPrompt(session.resumeId)).toBeUndefined();
  expect(() => admission.assertAllowed(session.resumeId)).toThrow('claude may have done what this Session began with');
  const [block] = admission.blocks(session.resumeId);
  await admission.release(session.resumeId, block!.id, { kind: 'user', entry: 'session-control' });
  await conversations.identifyConversation(desk, session);
  admission.assertAllowed(session.resumeId);
  expect([
    conversations.unreadFirstPrompt(session.resumeId),
    conversations.resumeIntentOf(session),
    conversations.agentSessionIdOf(session),
  ]).toEqual([undefined, undefined, undefined]);
  records.add('n-1'); // the owner has put the agent's own directory back
  expect(conversations.resumeIntentOf(session)).toEqual({ agentSessionId: 'n-1' });
});

test('the first prompt of a Session from an earlier release is not said again either', async () => {
  await using it = await beginWithPrompt({ reason: 'startup-failed' });
  const { conversations, session, desk } = it;
  const { id: recordId, resumeId } = session;
  const ended = {
    workspaceId: 'desk',
    recordId,
    resumeId,
    agent: 'claude',
    executionId: 'e0',
    phase: 'ended',
    ...stopped(3000),
  } as unknown as SessionExecutionRecord;
  it.executions.list = async () => [ended];
  await conversations.identifyConversation(desk, session);
  expect(conversations.unreadFirstPrompt(resumeId)).toBeUndefined();
});
