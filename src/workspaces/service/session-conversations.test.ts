import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { headlessService } from '#test/headless-service.ts';
import type { SessionRecord } from '../session-record.ts';
import type { ExecutionOutcome } from '../sessions/execution-driver.ts';

/** Sessions of an agent that lists its conversations, and tells its terminals' ones to nobody. */
async function opened() {
  const home = await tempHome({ 'desk/README.md': '', 'lab/README.md': '' });
  const service = await headlessService(home.root);
  const { adapters, executions, coordinator } = service;
  const listed: { sessionId: string; file: string; mtime: string; sizeBytes: number }[] = [];
  const adapter = adapters.resolve('claude');
  adapter.capabilities = { ...adapter.capabilities, resumeLast: true };
  adapter.listOnDisk = async () => listed;
  const ends = new Map<string, () => void>();
  return Object.assign(service, {
    begin: (sessionId: string, at = Date.now()) =>
      void listed.push({ sessionId, file: '', mtime: new Date(at).toISOString(), sizeBytes: 1 }),
    enter: async (): Promise<SessionRecord> => {
      const { session } = await coordinator.ensure({ wsId: 'desk', agent: 'claude', namePrefix: 'c', surface: 'terminal' });
      const { resumeId, id: recordId } = session;
      const over = Promise.withResolvers<ExecutionOutcome>();
      ends.set(recordId, () => over.resolve({ reason: 'child-exit:0', failed: false }));
      const origin = { kind: 'user', entry: 'session-spawn' } as const;
      const configuration = { credentialSource: 'native' };
      await executions.start(
        { workspaceId: 'desk', resumeId, recordId, agent: 'claude', surface: 'terminal', intent: 'fresh', origin, configuration },
        { start: async () => ({ value: undefined, completed: over.promise }), stop: async () => ends.get(recordId)?.() },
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
  await using it = await opened();
  const { conversations, desk, enter, leave, begin } = it;
  begin('by-hand', Date.now() - 60_000);
  const first = await enter();
  expect(await conversations.learn(desk, first)).toBe('none');
  expect(conversations.resume(first)).toBe('last');
  begin('n-1');
  await leave(first);
  expect(await conversations.learn(desk, first)).toBe('known');
  expect(conversations.resume(first)).toEqual({ sessionId: 'n-1' });

  const [second, third] = [await enter(), await enter()];
  begin('n-2');
  expect(await conversations.learn(desk, second)).toBe('unclear');
  expect([conversations.resume(second), conversations.resume(third)]).toEqual([undefined, undefined]);
  it.rememberConversation(third, 'n-2');
  expect([await conversations.learn(desk, second), await conversations.learn(desk, third)]).toEqual(['none', 'known']);
  expect(conversations.resume(second)).toBeUndefined();
});
