// The first prompt of a Session that began in a terminal: whether its agent has had it. Said twice, "buy one share" buys two.
import { systemClock } from '@corvask/base/clock.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { ProgramFit } from '../launch/program-fit.ts';
import { datedWords } from '../late-words.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRegistry } from '../session-registry.ts';
import { isFinished, PROMPT_SHOWN, REFUSED_TO_START, type SessionExecutionRecord } from '../sessions/execution.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';

export interface FirstPromptOptions {
  resolveRuntimeWorkspace: (id: string) => Pick<WorkspaceMeta, 'dir'> | undefined;
  adapters: Pick<AdapterRegistry, 'get'>;
  sessionRegistry: Pick<SessionRegistry, 'findByResumeId' | 'update'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  programFit: Pick<ProgramFit, 'adviceOn'>;
}

/** An agent that is stopped so soon after its start has not read its prompt, unless it shows it. */
const FIRST_MOMENTS_MS = 1000;
/** The owner waits for the end of the Session meanwhile. */
const ADVICE_MS = 3000;

/** "not known": the agent may have had the prompt, and has no record of it. Then only its owner can tell. */
export type FirstPromptState = { read: 'no'; prompt: string } | { read: 'yes' } | { read: 'not known'; problem: string };

export type FirstPrompts = ReturnType<typeof createFirstPrompts>;

export function createFirstPrompts(options: FirstPromptOptions) {
  const { resolveRuntimeWorkspace, adapters, sessionRegistry, resumeRegistry, programFit } = options;

  /** For each execution that is over, once: what its agent still asked when it ended can't be seen later. */
  const judgements = new Map<string, Promise<void>>();

  /** Whether the agent has the conversation. Some agents are given an id for it beforehand. */
  function hasBegun(resumeId: string): boolean {
    const { wsId = '', agent = '', agentSessionId: id } = resumeRegistry.get(resumeId) ?? {};
    const directory = resolveRuntimeWorkspace(wsId)?.dir;
    return id !== undefined && (directory === undefined || adapters.get(agent)?.hasConversation?.(directory, id) !== false);
  }

  /** Whether the agent may have read its prompt in an execution that is over. */
  async function mayHaveRead(execution: SessionExecutionRecord): Promise<boolean> {
    const { workspaceId, agent, activity, startedAt, finishedAt = 0, events } = execution;
    if (startedAt === undefined) return execution.reason === 'orphaned-owner'; // all else that wasn't started has no process
    if (activity === REFUSED_TO_START) return false;
    const stoppedAt = events.find(({ phase }) => phase === 'stopping')?.at ?? finishedAt;
    const ran = stoppedAt - startedAt;
    if (ran >= 0 && ran < FIRST_MOMENTS_MS && activity !== PROMPT_SHOWN) return false;
    const directory = resolveRuntimeWorkspace(workspaceId)?.dir;
    const asksFirst =
      directory !== undefined &&
      (await adapters
        .get(agent)
        ?.asksFirstQuestions?.(directory, startedAt)
        .catch(() => false));
    return !asksFirst;
  }

  /** Without a first prompt, or once the agent's record has it, there is nothing to say. */
  function stateOf(resumeId: string): FirstPromptState {
    const { wsId = '' } = resumeRegistry.get(resumeId) ?? {};
    const { firstPrompt, firstPromptProblem: problem, createdAt = '' } = sessionRegistry.findByResumeId(wsId, resumeId) ?? {};
    if (firstPrompt === undefined || hasBegun(resumeId)) return { read: 'yes' };
    if (problem !== undefined) return { read: 'not known', problem };
    return { read: 'no', prompt: datedWords(firstPrompt, Date.parse(createdAt), systemClock.now()) };
  }

  /** Without a record, notes whether the agent may have had the prompt in this execution. */
  async function noteUnclearPrompt(execution: SessionExecutionRecord): Promise<void> {
    const { workspaceId, recordId, resumeId, agent } = execution;
    if (stateOf(resumeId).read !== 'no' || !(await mayHaveRead(execution))) return;
    const adapter = adapters.get(agent);
    const firstPromptProblem =
      `${adapter?.displayName ?? agent} may have done what this Session began with, and has no record of it. Look what has been done, and ` +
      'allow the Session to begin anew. Nothing is said there by itself.';
    // Kept at once: another start must not say it again while the program is asked for its version.
    await sessionRegistry.update(workspaceId, recordId, { firstPromptProblem });
    const advice = adapter && (await resultIfWithin(programFit.adviceOn(adapter), ADVICE_MS, systemClock));
    if (advice !== undefined)
      await sessionRegistry.update(workspaceId, recordId, { firstPromptProblem: `${firstPromptProblem} ${advice}` });
  }

  return {
    stateOf,

    /** The first prompt of a Session whose agent cannot have had it. */
    unreadFirstPrompt(resumeId: string): string | undefined {
      const state = stateOf(resumeId);
      return state.read === 'no' ? state.prompt : undefined;
    },

    /** To be called at each change of an execution. Once it has ended, settles whether the agent has had the first prompt. */
    async settleIfEnded(execution: SessionExecutionRecord): Promise<void> {
      const { executionId, workspaceId, recordId, resumeId } = execution;
      if (!isFinished(execution) || sessionRegistry.findByResumeId(workspaceId, resumeId)?.firstPrompt === undefined) return;
      if (hasBegun(resumeId)) {
        judgements.delete(executionId);
        await sessionRegistry.update(workspaceId, recordId, { firstPrompt: undefined, firstPromptProblem: undefined });
        return;
      }
      const judgement = judgements.get(executionId) ?? noteUnclearPrompt(execution);
      judgements.set(executionId, judgement);
      try {
        await judgement;
      } catch (error) {
        judgements.delete(executionId); // it was not written, and is tried again with the next start
        throw error;
      }
    },
  };
}
