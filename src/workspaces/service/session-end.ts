// How the owner ends what runs in a Session: until he goes on with it, or for good.
import type { StructuredLogger } from '#src/core/logger.ts';
import type { RecordActivity } from '../activity-journal.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';
import type { ResumeClaims } from '../sessions/resume-claims.ts';
import { sessionInUseError, type SessionUse } from '../sessions/session-start-error.ts';
import type { ScrollbackStore } from '../terminal/scrollback-store.ts';
import type { RecentMessages } from './recent-messages.ts';
import type { SessionPresenceService } from './session-presence.ts';
import { subjectOf } from './session-start.ts';

export interface SessionEndNeeds extends SessionUse {
  executions: Pick<SessionExecutionManager, 'current' | 'stop'>;
  claims: Pick<ResumeClaims, 'claim' | 'release'>;
  /** The terminals that run, by the id of a Session's record. */
  pool: { get(recordId: string): { dumpReplayBuffer(): Uint8Array } | undefined };
  sessionRegistry: Pick<SessionRegistry, 'update'>;
  scrollbackStore: Pick<ScrollbackStore, 'dump' | 'remove'>;
  recentMessages: Pick<RecentMessages, 'remove'>;
  deleteSessionPresence: SessionPresenceService['deleteSessionPresence'];
  recordAgentRuntime: RecordActivity;
  log: Pick<StructuredLogger, 'info' | 'warn'>;
}

export type SessionEnd = ReturnType<typeof createSessionEnd>;

export function createSessionEnd(needs: SessionEndNeeds) {
  const { executions, claims, sessionRegistry, scrollbackStore, recentMessages, recordAgentRuntime, log } = needs;

  return {
    /** Ends what runs in the Session, which can be resumed afterwards. Gives whether something ran. */
    async pauseSession(record: SessionRecord, via: 'pause' | 'stop'): Promise<boolean> {
      const { id: recordId, wsId, resumeId, agent } = record;
      const { surface = 'headless' } = executions.current(resumeId) ?? {};
      using held = new DisposableStack();
      if (claims.claim(resumeId)) held.defer(() => claims.release(resumeId));
      // While a Session is being opened, its start holds it. A silent agent can draw that out for minutes.
      else if (surface === 'headless') throw sessionInUseError(needs, record);
      const output = agent === 'shell' ? needs.pool.get(recordId)?.dumpReplayBuffer() : undefined;
      const scrollbackFile = output?.length
        ? await scrollbackStore.dump(wsId, recordId, output).catch((err: unknown) => {
            log.warn('scrollback.dump_failed', { wsId, sessionId: recordId, err });
            return undefined;
          })
        : undefined;
      const wasRunning = await executions.stop(resumeId, `user-${via}`);
      const lastActiveAt = new Date().toISOString();
      await sessionRegistry.update(wsId, recordId, { lastActiveAt, ...(scrollbackFile && { scrollbackFile }) }).catch((err: unknown) => {
        log.warn('session_registry.pause_update_failed', { wsId, sessionId: recordId, err });
      });
      log.info('workspace.session_paused', { wsId, sessionId: recordId, wasRunning, via, scrollback: scrollbackFile ?? null });
      if (wasRunning) void recordAgentRuntime('runtime.stopped', { ...subjectOf(record), surface, status: 'paused' });
      return wasRunning;
    },

    /** Ends the Session for good; its history stays. Gives whether something ran. */
    async deleteSession(record: SessionRecord): Promise<boolean> {
      const { id: recordId, wsId, resumeId, scrollbackFile } = record;
      const surface = executions.current(resumeId)?.surface;
      // Claimed without a gap: a background turn that waits for the Session would start as soon as that is free.
      using held = new DisposableStack();
      if (claims.claim(resumeId)) held.defer(() => claims.release(resumeId));
      const wasRunning = await executions.stop(resumeId, 'user-session-delete');
      if (scrollbackFile !== undefined) await scrollbackStore.remove(scrollbackFile);
      held.dispose();
      await needs.deleteSessionPresence({ wsId, resumeId });
      await recentMessages.remove(record);
      log.info('workspace.session_deleted', { wsId, sessionId: recordId, wasRunning });
      if (wasRunning) void recordAgentRuntime('runtime.stopped', { ...subjectOf(record), surface, status: 'interrupted' });
      return wasRunning;
    },
  };
}
