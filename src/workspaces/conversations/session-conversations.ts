// Which conversation of its agent belongs to a Session. The agent keeps what was said, under an id of its own, and a Session that goes
// on with the wrong one follows orders that were meant for another. The first of these rules that gives an answer holds:
//
// 1. The id that we chose. Some agents take an id for a new conversation: `launch-resume.ts` makes it.
// 2. The id that the agent names. Chats and runs tell it in their output, some terminals by their process id: `transcript-watcher.ts`.
//    Both ways end in `conversation-ids.ts`.
// 3. The conversation that begins with the Session's first prompt, where several Sessions could have begun it: `candidates-with-prompt.ts`.
// 4. The one that began while only this Session could have begun it. While terminals are open, `transcript-watcher.ts` looks for it, and
//    also goes by the key presses; once the Session has ended, `identifyConversation` below looks by the times of its executions.
// 5. Else the owner is asked, before the Session begins another conversation: `askOwner` below.
//
// Two questions depend on the answer: whether the agent has had the prompt that a Session began with (`first-prompt.ts`), and whether it
// still has the conversation at all (`lost-conversation.ts`).
//
// To go on here: where two Sessions remain possible, ask the owner sooner. Don't add another way to reckon with times, clocks or first
// words: each one that is here has exceptions, and a wrong guess costs more than a question. An agent that can name its conversation
// needs no more than `readLiveSession` and `extractHeadlessSessionId` in its adapter.
import { CLOCK_PLAY_MS } from '@corvask/base/clock.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { ResumeIntent } from '../cli-adapter.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';
import { isFinished, type SessionExecutionRecord } from '../sessions/execution.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';
import type { LostConversation } from '../sessions/session-admission.ts';
import { candidatesWithPrompt } from './candidates-with-prompt.ts';
import type { ConversationIds } from './conversation-ids.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { FirstPrompts } from './first-prompt.ts';

export interface SessionConversationsOptions {
  adapters: Pick<AdapterRegistry, 'get'>;
  executions: Pick<SessionExecutionManager, 'list' | 'activeSince' | 'live' | 'stop'>;
  sessionRegistry: Pick<SessionRegistry, 'findById'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'findByAgentSessionId' | 'isOnlySessionOfAgent'>;
  firstPrompts: Pick<FirstPrompts, 'unreadFirstPrompt' | 'stateOf' | 'settleIfEnded'>;
  /** The Sessions whose conversation is unclear, by resume id, with what the owner is asked before they begin another one. */
  unclearSessions: Map<string, LostConversation>;
  conversationIds: ConversationIds;
  /** Whether a conversation was begun to try an agent out: it belongs to no Session. */
  isTrialConversation: (agentSessionId: string) => boolean;
  /** Whether the terminal of that row has had neither a prompt nor input. */
  isUnusedTerminal: (recordId: string) => boolean;
}

export type SessionConversations = ReturnType<typeof createSessionConversations>;

const ranAt =
  (time: number) =>
  ({ requestedAt, startedAt = requestedAt, finishedAt = Date.now() }: SessionExecutionRecord): boolean =>
    time >= startedAt && time <= finishedAt;
/** Like `ranAt`, but allows for corrections of the machine's clock. */
const mayHaveRunAt =
  (time: number) =>
  ({ requestedAt, startedAt = requestedAt, finishedAt = Date.now() }: SessionExecutionRecord): boolean =>
    time >= Math.min(startedAt, finishedAt) - CLOCK_PLAY_MS && time <= Math.max(startedAt, finishedAt) + CLOCK_PLAY_MS;

export function createSessionConversations(options: SessionConversationsOptions) {
  const { adapters, executions, sessionRegistry, resumeRegistry, firstPrompts, unclearSessions } = options;
  const { conversationIds, isTrialConversation, isUnusedTerminal } = options;

  const lacksAgentSessionId = (resumeId: string): boolean => resumeRegistry.get(resumeId)?.agentSessionId === undefined;

  const unreadFirstPrompt = (resumeId: string): string | undefined =>
    unclearSessions.has(resumeId) ? undefined : firstPrompts.unreadFirstPrompt(resumeId);

  /**
   * Looks once more for a conversation that is not known: the one that began while only this Session can have begun it, or that begins
   * with its first prompt. Where that stays unclear and the Session rests, its owner is asked before it begins another one.
   */
  async function identifyConversation({ dir }: Pick<WorkspaceMeta, 'dir'>, record: SessionRecord): Promise<'known' | 'none' | 'unclear'> {
    const { wsId, id: recordId, resumeId, agent } = record;
    unclearSessions.delete(resumeId);
    // A crash, or an earlier release, may have left its executions without a word on the first prompt.
    if (firstPrompts.stateOf(resumeId).read === 'no')
      for (const execution of await executions.list(resumeId, Infinity)) await firstPrompts.settleIfEnded(execution);
    if (conversationIds.of(record) !== undefined) return 'known';
    const adapter = adapters.get(agent);
    if (adapter?.listOnDisk === undefined) return 'none';
    const ownExecutions = await executions.list(resumeId, Infinity);
    const askOwner = (id: string, problem: string) => {
      const reason = `${problem} Allow the Session to begin anew; ${adapter.displayName}'s own list still has what was said.`;
      if (ownExecutions.every(isFinished)) unclearSessions.set(resumeId, { id, reason });
      return 'unclear' as const;
    };
    const listed = await adapter.listOnDisk(dir).catch(() => undefined);
    if (listed === undefined)
      return askOwner(recordId, `${adapter.displayName} gave no answer when it was asked for the conversation of this Session.`);
    const possibleConversations = listed
      .map((session) => ({ session, time: Date.parse(session.mtime) }))
      .filter(
        ({ session: { agentSessionId: id }, time }) =>
          ownExecutions.some(mayHaveRunAt(time)) && !isTrialConversation(id) && !resumeRegistry.findByAgentSessionId(id),
      )
      .toSorted((a, b) => a.time - b.time);
    if (possibleConversations.length === 0) return 'none';
    const otherExecutions = executions
      .activeSince(wsId, possibleConversations[0]!.time - CLOCK_PLAY_MS)
      .filter(
        (other) =>
          other.agent === agent && other.resumeId !== resumeId && lacksAgentSessionId(other.resumeId) && !isUnusedTerminal(other.recordId),
      );
    let last: string | undefined;
    let unclear: string | undefined;
    for (const { session, time } of possibleConversations) {
      const ranThen = [...ownExecutions, ...otherExecutions].filter(ranAt(time));
      const isTimed = ranThen.length > 0;
      const ran = isTimed ? ranThen : [...ownExecutions, ...otherExecutions].filter(mayHaveRunAt(time));
      const candidates = [...new Set(ran.map((each) => each.recordId))];
      if (!candidates.includes(recordId)) continue;
      const firstPrompt = (id: string) => sessionRegistry.findById(id)?.firstPrompt;
      const owners =
        isTimed && candidates.length === 1 ? candidates : await candidatesWithPrompt(adapter, dir, session, candidates, firstPrompt);
      if (owners.length === 0 && !isTimed) continue; // begun by hand outside any Session, shortly before or after
      if (owners.length !== 1) unclear = session.agentSessionId;
      else if (owners[0] === recordId) last = session.agentSessionId;
    }
    if (last !== undefined) conversationIds.set(record, last);
    else if (unclear !== undefined) {
      const problem = `Others worked with ${adapter.displayName} at the same time, and it does not tell which conversation is this Session's.`;
      return askOwner(unclear, problem);
    }
    return last === undefined ? 'none' : 'known';
  }

  return {
    isUnusedTerminal,

    /** The Sessions of an agent that run there as a chat or in the background and whose conversation id isn't known yet. */
    resumeIdsAwaitingConversation: (wsId: string, agent: string): string[] =>
      executions
        .live()
        .filter(
          (live) => live.workspaceId === wsId && live.agent === agent && live.surface !== 'terminal' && lacksAgentSessionId(live.resumeId),
        )
        .map(({ resumeId }) => resumeId),

    /** Whether the conversation id of an existing Session is unknown. */
    hasUnknownConversation: (resumeId: string): boolean => resumeRegistry.get(resumeId) !== undefined && lacksAgentSessionId(resumeId),

    identifyConversation,

    /**
     * To be called before a Session moves between terminal and chat. While its agent runs, it may read the first prompt at any moment,
     * and the prompt would then be sent twice. So the agent is ended first.
     */
    async settleFirstPrompt(workspace: Pick<WorkspaceMeta, 'dir'>, record: SessionRecord, reason: string): Promise<void> {
      if (unreadFirstPrompt(record.resumeId) !== undefined && (await executions.stop(record.resumeId, reason)))
        await identifyConversation(workspace, record);
    },

    /** The first prompt of a Session, as long as its agent cannot have had it. */
    unreadFirstPrompt,

    /** The agent's own id of the conversation that a chat goes on with; undefined where that is lost, and another one begins. */
    agentSessionIdOf: (record: Pick<SessionRecord, 'resumeId' | 'resumeHint'>): string | undefined =>
      firstPrompts.stateOf(record.resumeId).read === 'not known' ? undefined : conversationIds.of(record),

    /**
     * How a Session goes on; undefined for a fresh start. The last conversation of the directory is its own when it has begun one and no
     * other can own it.
     */
    resumeIntentOf(record: Pick<SessionRecord, 'resumeId' | 'agent' | 'resumeHint'>): ResumeIntent | undefined {
      const { resumeId, agent } = record;
      if (firstPrompts.stateOf(resumeId).read !== 'yes') return undefined;
      const { resumeById, resumeLast } = adapters.get(agent)?.capabilities ?? {};
      const agentSessionId = conversationIds.of(record);
      if (resumeById && agentSessionId) return { agentSessionId };
      return resumeLast && resumeRegistry.isOnlySessionOfAgent(resumeId) ? 'last' : undefined;
    },
  };
}
