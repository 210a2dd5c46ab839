import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { createConversationIds } from '../conversations/conversation-ids.ts';
import { SessionRegistry } from '../session-registry.ts';
import { ResumeRegistry } from '../sessions/resume-registry.ts';
import { WorkspaceSessionRuntimeStore } from '../sessions/session-dossiers.ts';
import type { SpawnInputs } from './launch.ts';
import { createRuntimeReplacement } from './session-runtime.ts';

test('a conversation that is bound to its access goes along to another one, or nothing changes', async () => {
  await using home = await tempHome();
  const { logger: log } = recordedLogger();
  const dossiers = new WorkspaceSessionRuntimeStore(() => [{ root: home.root, directory: 'dossiers' }]);
  const resumeRegistry = await ResumeRegistry.load({ path: home.path('identities.json'), dossiers, log });
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const session = { wsId: 'w', resumeId: 'resume-ada', agent: 'codex' };
  await resumeRegistry.ensure({ ...session, agentSessionId: 'old' });
  const at = new Date(0).toISOString();
  // The roster needs a record of the same Session, since the last check reads the new conversation
  // id from there.
  await sessionRegistry.create({ ...session, id: 'r', name: 'x1', createdAt: at, lastActiveAt: at, state: 'paused' });
  const runtime = { binding: { version: 1, credential: { source: 'native' }, model: 'm' }, ai: null } as const;
  const replace = createRuntimeReplacement({
    launch: { composeSpawnInputs: () => ({ cwd: home.root, env: {} }) as SpawnInputs },
    resumeRegistry,
    sessionRegistry,
    conversationIds: createConversationIds({ sessionRegistry, resumeRegistry, log }),
  });
  // Each call picks how the adoption ends; workspace, Session and runtime stay the same.
  const change = (adoptSession: () => Promise<string>) =>
    replace({ id: 'w', tag: 'w', dir: home.root }, { id: 'codex', adoptSession } as unknown as CliAdapter, 'resume-ada', runtime);
  await expect(change(async () => Promise.reject(new Error('Codex is not there')))).rejects.toThrow('Codex is not there');
  // The adoption comes before the binding is written, so its failure must leave both the old id
  // and the missing binding.
  expect(resumeRegistry.get('resume-ada')).toMatchObject({ agentSessionId: 'old' });
  expect(resumeRegistry.get('resume-ada')?.runtimeBinding).toBeUndefined();
  await change(async () => 'old-copy');
  expect(resumeRegistry.get('resume-ada')).toMatchObject({ agentSessionId: 'old-copy', runtimeBinding: { model: 'm' } });
  // The new id has to reach the roster's record as well as the identity.
  expect(sessionRegistry.get('w', 'r')?.resumeHint?.value).toBe('old-copy');
});
