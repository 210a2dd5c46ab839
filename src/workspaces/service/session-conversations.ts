// Which conversation of its agent a Session goes on with. Some agents don't let it be chosen and name it late, so that a Session may
// end before anybody knows it.
import { CLOCK_PLAY_MS, systemClock, type Clock } from '@corvask/base/clock.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { ResumeIntent } from '../cli-adapter.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';
import { isFinished, type SessionExecutionRecord } from '../sessions/execution.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';
import type { LostConversation } from '../sessions/session-admission.ts';
import { whoBegan } from '../sessions/who-began.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { FirstPrompts } from './first-prompt.ts';

export interface SessionConversationsOptions {
  adapters: Pick<AdapterRegistry, 'get'>;
  executions: Pick<SessionExecutionManager, 'list' | 'live' | 'stop'>;
  sessionRegistry: Pick<SessionRegistry, 'findById'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'findByAgentSessionId' | 'isOnly'>;
  firstPrompts: Pick<FirstPrompts, 'unsaid'>;
  /** What its owner is to be asked before a Session begins another conversation, by resume id. */
  questions: Map<string, LostConversation>;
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
  const { adapters, executions, sessionRegistry, resumeRegistry, firstPrompts, questions } = options;
  const { rememberConversation, isLoose, isUnused, clock = systemClock } = options;

  const isUnnamed = (resumeId: string): boolean => resumeRegistry.get(resumeId)?.agentSessionId === undefined;
  const ranAt =
    (time: number) =>
    ({ requestedAt, startedAt = requestedAt, finishedAt = clock.now() }: SessionExecutionRecord): boolean =>
      time >= startedAt && time <= finishedAt;
  /** As far as the machine's clock may have been put right meanwhile. */
  const mayHaveRunAt =
    (time: number) =>
    ({ requestedAt, startedAt = requestedAt, finishedAt = clock.now() }: SessionExecutionRecord): boolean =>
      time >= Math.min(startedAt, finishedAt) - CLOCK_PLAY_MS && time <= Math.max(startedAt, finishedAt) + CLOCK_PLAY_MS;

  const unsaid = (resumeId: string): string | undefined => (questions.has(resumeId) ? undefined : firstPrompts.unsaid(resumeId));

  /**
   * Looks once more for a conversation that is not known: the one that began while only this Session can have begun it, or that begins
   * with its first prompt. Where that stays unclear and the Session rests, its owner is asked before it begins another one.
   */
  async function learn({ dir }: Pick<WorkspaceMeta, 'dir'>, record: SessionRecord): Promise<'known' | 'none' | 'unclear'> {
    const { wsId, id: recordId, resumeId, agent, resumeHint } = record;
    questions.delete(resumeId);
    if (resumeHint !== undefined || !isUnnamed(resumeId)) return 'known';
    const adapter = adapters.get(agent);
    if (adapter?.listOnDisk === undefined) return 'none';
    const own = await executions.list(resumeId);
    const others = (await executions.list()).filter(
      (other) =>
        other.workspaceId === wsId &&
        other.agent === agent &&
        other.resumeId !== resumeId &&
        isUnnamed(other.resumeId) &&
        !isUnused(other.recordId),
    );
    const ask = (id: string, problem: string) => {
      const reason = `${problem} Allow the Session to begin anew; ${adapter.displayName}'s own list still has what was said.`;
      if (own.every(isFinished)) questions.set(resumeId, { id, reason });
      return 'unclear' as const;
    };
    const listed = await adapter.listOnDisk(dir).catch(() => undefined);
    if (listed === undefined)
      return ask(recordId, `${adapter.displayName} gave no answer when it was asked for the conversation of this Session.`);
    const begun = listed
      .map((session) => ({ session, time: Date.parse(session.mtime) }))
      .filter(
        ({ session: { sessionId: id }, time }) => own.some(mayHaveRunAt(time)) && !isLoose(id) && !resumeRegistry.findByAgentSessionId(id),
      )
      .toSorted((a, b) => a.time - b.time);
    let last: string | undefined;
    let unclear: string | undefined;
    for (const { session, time } of begun) {
      const ranThen = [...own, ...others].filter(ranAt(time));
      const isTimed = ranThen.length > 0;
      const ran = isTimed ? ranThen : [...own, ...others].filter(mayHaveRunAt(time));
      const candidates = [...new Set(ran.map((each) => each.recordId))];
      if (!candidates.includes(recordId)) continue;
      const firstPrompt = (id: string) => sessionRegistry.findById(id)?.firstPrompt;
      const owners = isTimed && candidates.length === 1 ? candidates : await whoBegan(adapter, dir, session, candidates, firstPrompt);
      if (owners.length === 0 && !isTimed) continue; // begun by hand, a while before or after
      if (owners.length !== 1) unclear = session.sessionId;
      else if (owners[0] === recordId) last = session.sessionId;
    }
    if (last !== undefined) rememberConversation(record, last);
    else if (unclear !== undefined) {
      const problem = `Others worked with ${adapter.displayName} at the same time, and it does not tell which conversation is this Session's.`;
      return ask(unclear, problem);
    }
    return last === undefined ? 'none' : 'known';
  }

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

    learn,

    /**
     * To be called before a Session is started in another place than where it runs. As long as an agent is there, it may take the first
     * prompt at any moment, which would then be said twice: it ends before anybody looks.
     */
    async settleFirstPrompt(workspace: Pick<WorkspaceMeta, 'dir'>, record: SessionRecord, reason: string): Promise<void> {
      if (unsaid(record.resumeId) !== undefined && (await executions.stop(record.resumeId, reason))) await learn(workspace, record);
    },

    /** The first prompt of a Session, as long as its agent cannot have had it. */
    unsaid,

    /**
     * How a Session goes on; undefined for a fresh start. The last conversation of the directory is its own when it has begun one and no
     * other can own it.
     */
    resume({ resumeId, agent, resumeHint }: Pick<SessionRecord, 'resumeId' | 'agent' | 'resumeHint'>): ResumeIntent | undefined {
      if (unsaid(resumeId) !== undefined) return undefined;
      const { resumeById, resumeLast } = adapters.get(agent)?.capabilities ?? {};
      const sessionId = resumeRegistry.get(resumeId)?.agentSessionId ?? resumeHint?.value;
      if (resumeById && sessionId) return { sessionId };
      return resumeLast && resumeRegistry.isOnly(resumeId) ? 'last' : undefined;
    },
  };
}
