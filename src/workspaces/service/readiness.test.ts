import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { readQuickChatPreferences } from '#src/core/preferences.ts';
import { headlessService, scriptedAdapter } from '#test/headless-service.ts';
import { nativeLogin } from '../launch/session-runtime-binding.ts';
import { createAgentDetection } from './agent-availability.ts';
import { createAgentReadiness } from './readiness.ts';

/** Agents that are shell scripts, each installed under its own name. */
async function tried(scripts: Record<string, string>) {
  const home = await tempHome({ 'desk/README.md': '', 'lab/README.md': '' });
  const service = await headlessService(home.root);
  const adapters = Object.entries(scripts).map(([id, script]) => ({
    ...scriptedAdapter(id),
    binary: 'sh',
    composeHeadlessCommand: () => ['sh', '-c', script],
  }));
  const resolveOrCreate = vi.fn(async () => ({ ok: true as const, workspace: service.desk }));
  const env = { PATH: process.env['PATH'] };
  const readiness = createAgentReadiness({
    ...service,
    home: home.root,
    adapters: { list: () => adapters },
    detection: createAgentDetection({ adapters: { list: () => adapters }, env }),
    resolveOrCreateChatWorkspace: resolveOrCreate,
  });
  return { home, service, readiness, resolveOrCreate, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('each agent is asked once in the chat workspace, which is found or made once for all', async () => {
  await using it = await tried({ claude: 'echo session: trial; pwd', pi: 'echo "Please log in" >&2; exit 1', codex: '', omp: 'kill $$' });
  const { readiness, service, resolveOrCreate, home } = it;
  const begun = readiness.beginAgentRuntimeReadinessProbe();
  expect(begun.snapshot.agents['claude']).toMatchObject({ status: 'checking' });
  const { agents } = await readiness.probeAgentRuntimeReadiness();
  expect(Object.values(agents).map(({ agent, status }) => [agent, status])).toEqual([
    ['claude', 'ready'],
    ['pi', 'auth_required'],
    ['codex', 'output_unrecognized'],
    ['omp', 'failed'],
  ]);
  expect(resolveOrCreate).toHaveBeenCalledOnce();
  expect((await readQuickChatPreferences(home.path('data/preferences.json'))).recentChatWorkspaceId).toBe('desk');
  const tries = (await service.executions.list(undefined, 100)).map(({ intent, phase }) => `${intent} ${phase}`);
  expect(tries.toSorted()).toEqual(['probe ended', 'probe ended', 'probe failed', 'probe failed']);
  expect(service.sessionRegistry.count()).toBe(0);
  expect(service.trialConversations).toEqual(['trial']);
});

test('a trial that takes too long is recorded as one', async () => {
  await using it = await tried({});
  const { desk: workspace, adapters, headlessRuns, executions } = it.service;
  const origin = { kind: 'system', entry: 'runtime-readiness' } as const;
  const runtime = { binding: nativeLogin, ai: null };
  await headlessRuns.runTrial({ workspace, adapter: adapters.resolve('claude'), runtime, prompt: 'sleep 60', timeoutMs: 200, origin });
  expect(await executions.list(undefined, 100)).toMatchObject([{ intent: 'probe', reason: 'probe-timeout' }]);
});

test.for<[Record<string, string>, object]>([
  [{}, { shell: { installed: true, path: null }, claude: { installed: true, path: expect.stringMatching(/\/sh$/) as string } }],
  [
    { BRIVORA_ONBOARDING_TEST: '1', BRIVORA_AGENT_RUNTIME_INSTALLS: 'none' },
    { shell: { installed: true }, claude: { installed: false } },
  ],
])('with %j these agents are there: %j', ([env, expected]) => {
  const adapters = [{ ...scriptedAdapter('claude'), binary: 'sh' }, scriptedAdapter('shell')];
  const detection = createAgentDetection({ adapters: { list: () => adapters }, env: { PATH: process.env['PATH'], ...env } });
  expect(detection.detectAgents()).toMatchObject(expected);
});
