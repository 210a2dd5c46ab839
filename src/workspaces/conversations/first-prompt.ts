// The first prompt of a Session that began in a terminal. When the Session is paused in its first seconds, the agent may have ended
// before it read the prompt: then the next start sends it.
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRegistry } from '../session-registry.ts';
import { isFinished, type SessionExecutionRecord } from '../sessions/execution.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';

export interface FirstPromptOptions {
  resolveRuntimeWorkspace: (id: string) => Pick<WorkspaceMeta, 'dir'> | undefined;
  adapters: Pick<AdapterRegistry, 'get'>;
  sessionRegistry: Pick<SessionRegistry, 'findByResumeId' | 'update'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
}

/** After so long an agent has read its prompt, even when it is set to keep no conversations and none is found. */
const PROMPT_READ_MS = 300_000;

export type FirstPrompts = ReturnType<typeof createFirstPrompts>;

export function createFirstPrompts({ resolveRuntimeWorkspace, adapters, sessionRegistry, resumeRegistry }: FirstPromptOptions) {
  /** Whether the agent has the conversation. Some agents are given an id for it beforehand. */
  function hasBegun(resumeId: string): boolean {
    const { wsId = '', agent = '', agentSessionId: id } = resumeRegistry.get(resumeId) ?? {};
    const directory = resolveRuntimeWorkspace(wsId)?.dir;
    return id !== undefined && (directory === undefined || adapters.get(agent)?.hasConversation?.(directory, id) !== false);
  }

  return {
    /** The first prompt of a Session whose agent has not begun the conversation. */
    pendingFirstPrompt(resumeId: string): string | undefined {
      const { wsId = '' } = resumeRegistry.get(resumeId) ?? {};
      const prompt = sessionRegistry.findByResumeId(wsId, resumeId)?.firstPrompt;
      return prompt === undefined || hasBegun(resumeId) ? undefined : prompt;
    },

    /** To be told of each step of an execution. Once the agent had the prompt, it is never said again, whatever becomes of the conversation. */
    async follow(execution: SessionExecutionRecord): Promise<void> {
      const { workspaceId, recordId, resumeId, startedAt = Infinity, finishedAt = 0 } = execution;
      if (!isFinished(execution) || sessionRegistry.findByResumeId(workspaceId, resumeId)?.firstPrompt === undefined) return;
      if (hasBegun(resumeId) || finishedAt - startedAt > PROMPT_READ_MS)
        await sessionRegistry.update(workspaceId, recordId, { firstPrompt: undefined });
    },
  };
}
