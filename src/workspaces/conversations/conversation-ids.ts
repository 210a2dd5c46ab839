import type { StructuredLogger } from '#src/core/logger.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';

interface ConversationIdOptions {
  sessionRegistry: Pick<SessionRegistry, 'findByResumeId' | 'update'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'bindAgentSessionId'>;
  log: Pick<StructuredLogger, 'warn'>;
}

export type ConversationIds = ReturnType<typeof createConversationIds>;

/**
 * Which conversation of its agent each Session is in, by the agent's own id. Both halves of a Session have it, so that one that is lost
 * can be made again from the other.
 */
export const createConversationIds = ({ sessionRegistry, resumeRegistry, log }: ConversationIdOptions) => ({
  /** Undefined until it is known. */
  of: ({ resumeId, resumeHint }: Pick<SessionRecord, 'resumeId' | 'resumeHint'>): string | undefined =>
    resumeRegistry.get(resumeId)?.agentSessionId ?? resumeHint?.value,

  /** Lookups find it at once. That a file could not be written is only logged, since the next write carries it. */
  set({ wsId, resumeId }: Pick<SessionRecord, 'wsId' | 'resumeId'>, agentSessionId: string): void {
    const logFailure = (err: unknown) => log.warn('native_conversation.not_saved', { wsId, resumeId, err });
    resumeRegistry.bindAgentSessionId(resumeId, agentSessionId).catch(logFailure);
    const record = sessionRegistry.findByResumeId(wsId, resumeId);
    if (record === undefined || record.resumeHint?.value === agentSessionId) return;
    sessionRegistry.update(wsId, record.id, { resumeHint: { kind: 'agent-session-id', value: agentSessionId } }).catch(logFailure);
  },
});
