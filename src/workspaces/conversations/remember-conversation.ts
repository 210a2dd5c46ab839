import type { StructuredLogger } from '#src/core/logger.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';

export interface RememberConversationOptions {
  sessionRegistry: Pick<SessionRegistry, 'update'>;
  resumeRegistry: Pick<ResumeRegistry, 'bindAgentSessionId'>;
  log: Pick<StructuredLogger, 'warn'>;
}

/**
 * Keeps the agent's own id of a Session's conversation, for its next start. Lookups find it at once; that a file could not be
 * written is only logged, since the next write carries it.
 */
export const createRememberConversation =
  ({ sessionRegistry, resumeRegistry, log }: RememberConversationOptions) =>
  ({ wsId, id: recordId, resumeId, resumeHint }: SessionRecord, agentSessionId: string): void => {
    resumeRegistry.bindAgentSessionId(resumeId, agentSessionId).catch((err: unknown) => {
      log.warn('native_conversation.identity_not_saved', { wsId, recordId, resumeId, err });
    });
    if (resumeHint?.value === agentSessionId) return;
    sessionRegistry.update(wsId, recordId, { resumeHint: { kind: 'agent-session-id', value: agentSessionId } }).catch((err: unknown) => {
      log.warn('native_conversation.roster_not_saved', { wsId, recordId, err });
    });
  };
