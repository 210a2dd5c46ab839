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
 * Gives a Session that does not run another AI access, and takes its conversation along. Whoever calls it keeps the Session from
 * being started meanwhile.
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
    const nativeId = resumeRegistry.get(resumeId)?.agentSessionId ?? record?.resumeHint?.value;
    let adopted = nativeId;
    // Also tells whether the agent can start with it at all.
    const { cwd, env, sessionRuntimeProjection: sessionRuntime } = launch.composeSpawnInputs({ workspace, adapter, runtime });
    if (nativeId !== undefined && adapter.adoptSession !== undefined) {
      adopted = await adapter.adoptSession({ cwd, env, ...(sessionRuntime && { sessionRuntime }) }, nativeId);
    }
    await resumeRegistry.replaceRuntimeBinding({ wsId, resumeId, agent: adapter.id }, runtime.binding);
    if (adopted === undefined || adopted === nativeId) return;
    await resumeRegistry.bindAgentSessionId(resumeId, adopted);
    if (record === undefined) return;
    const resumeHint = { kind: 'agent-session-id', value: adopted } as const;
    await sessionRegistry.update(wsId, record.id, { resumeHint }).catch((err: unknown) => {
      log.warn('session_runtime.resume_hint_update_failed', { wsId, resumeId, err }); // the identity goes before it
    });
  };
