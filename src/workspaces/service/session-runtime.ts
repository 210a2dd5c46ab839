import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { ResolvedSessionRuntime } from '../launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';
import type { AgentLaunch } from './launch.ts';

export interface RuntimeReplacementOptions {
  launch: Pick<AgentLaunch, 'composeSpawnInputs'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'replaceRuntimeBinding' | 'bindAgentSessionId'>;
  sessionRegistry: Pick<SessionRegistry, 'findByResumeId' | 'update'>;
  log: Pick<StructuredLogger, 'warn'>;
}

export type ReplaceSessionRuntime = ReturnType<typeof createRuntimeReplacement>;

/**
 * Gives a Session that does not run another AI access, and takes its conversation along. The caller has to hold the claim on the
 * Session, so that it isn't started meanwhile.
 */
export const createRuntimeReplacement =
  ({ launch, resumeRegistry, sessionRegistry, log }: RuntimeReplacementOptions) =>
  async (
    workspace: Pick<WorkspaceMeta, 'id' | 'tag' | 'dir'>,
    adapter: CliAdapter,
    resumeId: string,
    runtime: ResolvedSessionRuntime,
  ): Promise<void> => {
    const { id: wsId } = workspace;
    const record = sessionRegistry.findByResumeId(wsId, resumeId);
    const agentSessionId = resumeRegistry.get(resumeId)?.agentSessionId ?? record?.resumeHint?.value;
    let adopted = agentSessionId;
    // Throws when the agent can't start with the new access.
    const { cwd, env, sessionRuntimeProjection: sessionRuntime } = launch.composeSpawnInputs({ workspace, adapter, runtime });
    if (agentSessionId !== undefined && adapter.adoptSession !== undefined) {
      adopted = await adapter.adoptSession({ cwd, env, ...(sessionRuntime && { sessionRuntime }) }, agentSessionId);
    }
    await resumeRegistry.replaceRuntimeBinding({ wsId, resumeId, agent: adapter.id }, runtime.binding);
    if (adopted === undefined || adopted === agentSessionId) return;
    await resumeRegistry.bindAgentSessionId(resumeId, adopted);
    if (record === undefined) return;
    const resumeHint = { kind: 'agent-session-id', value: adopted } as const;
    await sessionRegistry.update(wsId, record.id, { resumeHint }).catch((err: unknown) => {
      log.warn('session_runtime.resume_hint_update_failed', { wsId, resumeId, err }); // the id in the identity counts before this one
    });
  };
