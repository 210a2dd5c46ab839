import type { CliAdapter } from '../cli-adapter.ts';
import type { ConversationIds } from '../conversations/conversation-ids.ts';
import type { ResolvedSessionRuntime } from '../launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';
import type { AgentLaunch } from './launch.ts';

export interface RuntimeReplacementOptions {
  launch: Pick<AgentLaunch, 'composeSpawnInputs'>;
  resumeRegistry: Pick<ResumeRegistry, 'replaceRuntimeBinding'>;
  sessionRegistry: Pick<SessionRegistry, 'findByResumeId'>;
  conversationIds: ConversationIds;
}

export type ReplaceSessionRuntime = ReturnType<typeof createRuntimeReplacement>;

/**
 * Gives a Session that does not run another AI access, and takes its conversation along. The caller has to hold the claim on the
 * Session, so that it isn't started meanwhile.
 */
export const createRuntimeReplacement =
  ({ launch, resumeRegistry, sessionRegistry, conversationIds }: RuntimeReplacementOptions) =>
  async (
    workspace: Pick<WorkspaceMeta, 'id' | 'tag' | 'dir'>,
    adapter: CliAdapter,
    resumeId: string,
    runtime: ResolvedSessionRuntime,
  ): Promise<void> => {
    const { id: wsId } = workspace;
    const agentSessionId = conversationIds.of({ resumeId, ...sessionRegistry.findByResumeId(wsId, resumeId) });
    let adopted = agentSessionId;
    // Throws when the agent can't start with the new access.
    const { cwd, env, sessionRuntimeProjection: sessionRuntime } = launch.composeSpawnInputs({ workspace, adapter, runtime });
    if (agentSessionId !== undefined && adapter.adoptSession !== undefined) {
      adopted = await adapter.adoptSession({ cwd, env, ...(sessionRuntime && { sessionRuntime }) }, agentSessionId);
    }
    await resumeRegistry.replaceRuntimeBinding({ wsId, resumeId, agent: adapter.id }, runtime.binding);
    if (adopted !== undefined && adopted !== agentSessionId) conversationIds.set({ wsId, resumeId }, adopted);
  };
