import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { headlessService } from '#test/headless-service.ts';
import { sessionRequest } from '#test/session-request.ts';
import type { SessionRecord } from '../session-record.ts';
import type { ExecutionOutcome } from '../sessions/execution-driver.ts';

/** Sessions of an agent that lists its conversations, but doesn't say which one a terminal is in. */
async function openService() {
  const home = await tempHome({ 'desk/README.md': '', 'lab/README.md': '' });
  const service = await headlessService(home.root);
  const { adapters, executions, coordinator } = service;
  const listed: { agentSessionId: string; file: string; mtime: string; sizeBytes: number }[] = [];
  const adapter = adapters.resolve('claude');
  adapter.capabilities = { ...adapter.capabilities, resumeLast: true };
  adapter.listOnDisk = async () => listed;
  adapter.readBeginning = async (_cwd, { agentSessionId }) => JSON.stringify({ said: agentSessionId });
  const ends = new Map<string, () => void>();
  return Object.assign(service, {
    begin: (agentSessionId: string, at = Date.now()) =>
      void listed.push({ agentSessionId, file: '', mtime: new Date(at).toISOString(), sizeBytes: 1 }),
    enter: async (firstPrompt?: string, onStop: () => void = () => undefined): Promise<SessionRecord> => {
      const { session } = await coordinator.ensure({ wsId: 'desk', agent: 'claude', namePrefix: 'c', surface: 'terminal', firstPrompt });
      const { resumeId, id: recordId } = session;
      const over = Promise.withResolvers<ExecutionOutcome>();
      ends.set(recordId, () => over.resolve({ reason: 'child-exit:0', failed: false }));
      const origin = { kind: 'user', entry: 'session-spawn' } as const;
      const configuration = { credentialSource: 'native' };
      await executions.start(
        { workspaceId: 'desk', resumeId, recordId, agent: 'claude', surface: 'terminal', intent: 'fresh', origin, configuration },
        {
          start: async () => ({ value: undefined, completed: over.promise }),
          stop: async () => {
            onStop();
            ends.get(recordId)?.();
          },
        },
      );
      return session;
    },
    leave: ({ resumeId }: SessionRecord) => executions.stop(resumeId, 'user-pause'),
    async [Symbol.asyncDispose]() {
      await executions.stopAll('test-over');
      await home[Symbol.asyncDispose]();
    },
  });
}

test('a Session goes on with the conversation that only it can have begun, and never with another one', async () => {
  await using it = await openService();
  const { conversations, desk, enter, leave, begin } = it;
  begin('by-hand', Date.now() - 60_000);
  const first = await enter();
  expect(await conversations.identifyConversation(desk, first)).toBe('none');
  expect(conversations.resumeIntentOf(first)).toBe('last');
  begin('n-1');
  await leave(first);
  expect(await conversations.identifyConversation(desk, first)).toBe('known');
  expect(conversations.resumeIntentOf(first)).toEqual({ agentSessionId: 'n-1' });

  const [second, third] = [await enter(), await enter()];
  begin('n-2');
  expect(await conversations.identifyConversation(desk, second)).toBe('unclear');
  expect([conversations.resumeIntentOf(second), conversations.resumeIntentOf(third)]).toEqual([undefined, undefined]);
  it.conversationIds.set(third, 'n-2');
  expect([await conversations.identifyConversation(desk, second), await conversations.identifyConversation(desk, third)]).toEqual([
    'none',
    'known',
  ]);
  expect(conversations.resumeIntentOf(second)).toBeUndefined();
});

test('where several began at once, the first prompts tell whose conversation is whose, and one that was never taken is said again', async () => {
  await using it = await openService();
  const { conversations, desk, enter, leave, begin } = it;
  const [first, second, early] = [await enter('Buy "A"\nnow'), await enter('Sell B'), await enter('Look at C')];
  begin('Sell B');
  begin('Buy "A"\nnow');
  for (const session of [first, second, early]) await leave(session);
  expect(await conversations.identifyConversation(desk, early)).toBe('none');
  expect([conversations.resumeIntentOf(early), conversations.unreadFirstPrompt(early.resumeId)]).toEqual([undefined, 'Look at C']);
  expect([await conversations.identifyConversation(desk, first), await conversations.identifyConversation(desk, second)]).toEqual([
    'known',
    'known',
  ]);
  expect([first, second].map((session) => conversations.resumeIntentOf(session))).toEqual([
    { agentSessionId: 'Buy "A"\nnow' },
    { agentSessionId: 'Sell B' },
  ]);
  expect(conversations.unreadFirstPrompt(first.resumeId)).toBeUndefined();
});

test('a first prompt that was taken is not said again after the clock was put back, and one by hand is nobody’s', async () => {
  await using it = await openService();
  const { conversations, desk, enter, leave, begin } = it;
  const [first, second] = [await enter('Buy A'), await enter('Sell B')];
  begin('Buy A', Date.now() - 60_000);
  begin('by-hand', Date.now() - 60_000);
  for (const session of [first, second]) await leave(session);
  expect([await conversations.identifyConversation(desk, first), await conversations.identifyConversation(desk, second)]).toEqual([
    'known',
    'none',
  ]);
  expect([conversations.resumeIntentOf(first), conversations.unreadFirstPrompt(first.resumeId)]).toEqual([
    { agentSessionId: 'Buy A' },
    undefined,
  ]);
  expect(conversations.unreadFirstPrompt(second.resumeId)).toBe('Sell B');
});

test('a first prompt that an agent takes while it is ended for a chat is not said again there', async () => {
  await using it = await openService();
  const { conversations, desk, enter, begin } = it;
  const session = await enter('Buy A', () => begin('Buy A'));
  expect([await conversations.identifyConversation(desk, session), conversations.unreadFirstPrompt(session.resumeId)]).toEqual([
    'none',
    'Buy A',
  ]);
  await conversations.settleFirstPrompt(desk, session, 'switch to Web');
  expect([conversations.resumeIntentOf(session), conversations.unreadFirstPrompt(session.resumeId)]).toEqual([
    { agentSessionId: 'Buy A' },
    undefined,
  ]);
});

test('a Session that may have a conversation begins another one only when its owner allows it', async () => {
  await using it = await openService();
  const { conversations, desk, enter, leave, begin, executions, adapters } = it;
  const { admission } = executions;
  const [first, second] = [await enter('Go'), await enter('Go')];
  begin('Go');
  expect(await conversations.identifyConversation(desk, first)).toBe('unclear');
  admission.assertAllowed(first.resumeId); // at work, it may tell by itself
  await leave(first);
  expect(await conversations.identifyConversation(desk, first)).toBe('unclear');
  expect(() => admission.assertAllowed(first.resumeId)).toThrow('Others worked with claude at the same time');
  const [block] = admission.blocks(first.resumeId);
  await admission.release(first.resumeId, block!.id, { kind: 'user', entry: 'session-control' });
  expect(await conversations.identifyConversation(desk, first)).toBe('unclear');
  admission.assertAllowed(first.resumeId);
  expect([conversations.resumeIntentOf(first), conversations.unreadFirstPrompt(first.resumeId)]).toEqual([undefined, undefined]);

  await leave(second);
  expect(await conversations.identifyConversation(desk, second)).toBe('unclear');
  expect(() => admission.assertAllowed(second.resumeId)).toThrow('Others worked with claude at the same time'); // the answer was for the first
  adapters.resolve('claude').listOnDisk = () => Promise.reject(new Error('no answer'));
  expect(await conversations.identifyConversation(desk, second)).toBe('unclear');
  expect(() => admission.assertAllowed(second.resumeId)).toThrow('claude gave no answer');
});

test('a Session doesn’t go on with another one’s conversation, however much has run elsewhere since', async () => {
  await using it = await openService();
  const { conversations, desk, enter, leave, begin, executions } = it;
  const [first, second] = [await enter(), await enter()];
  begin('of the second');
  await leave(first);
  await leave(second);
  expect(await conversations.identifyConversation(desk, first)).toBe('unclear');
  const over = Promise.resolve({ reason: 'child-exit:0', failed: false });
  for (let run = 0; run < 120; run += 1) {
    const ids = { workspaceId: 'lab', resumeId: `resume-${run}`, recordId: `row-${run}`, agent: 'claude' };
    await executions.run(
      sessionRequest({ ...ids, surface: 'headless', origin: { kind: 'schedule', entry: 'issue' } }),
      async ({ ready }) => (ready(undefined), over),
      (outcome) => outcome,
    );
  }
  expect(await conversations.identifyConversation(desk, first)).toBe('unclear');
});
