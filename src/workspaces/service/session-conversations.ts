// Which conversation of its agent a Session goes on with. Some agents don't let it be chosen and name it late, so that a Session may
// end before anybody knows it.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { ResumeIntent } from '../cli-adapter.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';
import type { SessionExecutionRecord } from '../sessions/execution.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';

export interface SessionConversationsOptions {
  adapters: Pick<AdapterRegistry, 'get'>;
  executions: Pick<SessionExecutionManager, 'list' | 'live'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'findByAgentSessionId' | 'isOnly'>;
  /** Keeps the agent's own id of a Session's conversation. */
  rememberConversation: (record: SessionRecord, nativeId: string) => void;
  /** Whether a conversation belongs to no Session, such as that of a trial. */
  isLoose: (nativeId: string) => boolean;
  /** Whether nobody has said anything yet in the terminal of that row. */
  isUnused: (recordId: string) => boolean;
  clock?: Pick<Clock, 'now'> | undefined;
}

export type SessionConversations = ReturnType<typeof createSessionConversations>;

export function createSessionConversations(options: SessionConversationsOptions) {
  const { adapters, executions, resumeRegistry, rememberConversation, isLoose, isUnused, clock = systemClock } = options;

  const isUnnamed = (resumeId: string): boolean => resumeRegistry.get(resumeId)?.agentSessionId === undefined;
  const ranAt =
    (time: number) =>
    ({ requestedAt, startedAt = requestedAt, finishedAt = clock.now() }: SessionExecutionRecord): boolean =>
      time >= startedAt && time <= finishedAt;

  return {
    isUnused,

    /** Those who are at work there, but not in a terminal, in a conversation that they have yet to name. */
    unnamed: (wsId: string, agent: string): string[] =>
      executions
        .live()
        .filter((live) => live.workspaceId === wsId && live.agent === agent && live.surface !== 'terminal' && isUnnamed(live.resumeId))
        .map(({ resumeId }) => resumeId),

    /** Whether a Session has ended without naming its conversation. */
    isNameless: (resumeId: string): boolean => resumeRegistry.get(resumeId) !== undefined && isUnnamed(resumeId),

    /** Looks once more for a conversation that is not known: the one that began while only this Session can have begun it. */
    async learn({ dir }: Pick<WorkspaceMeta, 'dir'>, record: SessionRecord): Promise<'known' | 'none' | 'unclear'> {
      const { wsId, resumeId, agent, resumeHint } = record;
      if (resumeHint !== undefined || !isUnnamed(resumeId)) return 'known';
      const adapter = adapters.get(agent);
      const listed = await adapter?.listOnDisk?.(dir);
      if (listed === undefined) return 'none';
      const own = await executions.list(resumeId);
      const others = (await executions.list()).filter(
        (other) =>
          other.workspaceId === wsId &&
          other.agent === agent &&
          other.resumeId !== resumeId &&
          isUnnamed(other.resumeId) &&
          !isUnused(other.recordId),
      );
      const begun = listed
        .map(({ sessionId, mtime }) => ({ sessionId, time: Date.parse(mtime) }))
        .filter(({ sessionId, time }) => own.some(ranAt(time)) && !isLoose(sessionId) && !resumeRegistry.findByAgentSessionId(sessionId))
        .toSorted((a, b) => a.time - b.time);
      if (begun.some(({ time }) => others.some(ranAt(time)))) return 'unclear';
      const last = begun.at(-1);
      if (last === undefined) return 'none';
      rememberConversation(record, last.sessionId);
      return 'known';
    },

    /** How a Session goes on; undefined for a fresh start. The last conversation of the directory is its own when no other can own it. */
    resume({ resumeId, agent, resumeHint }: Pick<SessionRecord, 'resumeId' | 'agent' | 'resumeHint'>): ResumeIntent | undefined {
      const { resumeById, resumeLast } = adapters.get(agent)?.capabilities ?? {};
      const sessionId = resumeRegistry.get(resumeId)?.agentSessionId ?? resumeHint?.value;
      if (resumeById && sessionId) return { sessionId };
      return resumeLast && resumeRegistry.isOnly(resumeId) ? 'last' : undefined;
    },
  };
}
