import type { SessionExecutionRequest } from '#src/workspaces/sessions/execution.ts';

/** For tests: the owner opens a new Session in a terminal, unless they say otherwise. */
export const sessionRequest = (changes: Partial<SessionExecutionRequest> = {}): SessionExecutionRequest => ({
  workspaceId: 'w1',
  resumeId: 'amber-fox',
  recordId: 'r1',
  agent: 'pi',
  surface: 'terminal',
  intent: 'fresh',
  origin: { kind: 'user', entry: 'session-spawn' },
  configuration: { credentialSource: 'native' },
  ...changes,
});
