import type { StructuredLogger } from '#src/core/logger.ts';
import { preferencesPath, readQuickChatPreferences, rememberRecentChatWorkspace } from '#src/core/preferences.ts';
import { isAgentRuntime, type AdapterRegistry } from '../adapter-registry.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { TrialRun } from '../headless/readiness-row.ts';
import { RUNTIME_READINESS_PROMPT, RUNTIME_READINESS_TIMEOUT_MS, RuntimeReadiness } from '../headless/runtime-readiness.ts';
import type { TemplateWorkspaceResolver } from '../lifecycle/default-workspaces.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { AgentDetection } from './agent-availability.ts';
import type { HeadlessRuns } from './headless-runs.ts';
import { workspaceRuntime } from './workspace-runtime.ts';

export interface AgentReadinessOptions {
  home: string;
  adapters: Pick<AdapterRegistry, 'list'>;
  detection: Pick<AgentDetection, 'detectAgent'>;
  headlessRuns: Pick<HeadlessRuns, 'runTrial'>;
  /** Where the owner chats, and where the agents are tried as he would use them. */
  resolveOrCreateChatWorkspace: TemplateWorkspaceResolver['resolveOrCreate'];
  /** Told of each conversation that is begun for a trial; no Session goes on with it. */
  onTrialConversation: (agentSessionId: string) => void;
  log: StructuredLogger;
}

export type AgentReadiness = ReturnType<typeof createAgentReadiness>;

/** Whether the agents answer. Each is asked for a greeting, with the access that the owner's chat would give it. */
export function createAgentReadiness(options: AgentReadinessOptions) {
  const { home, adapters, detection, headlessRuns, resolveOrCreateChatWorkspace, log } = options;
  let resolving: Promise<WorkspaceMeta> | undefined;

  async function resolveRuntimeReadinessWorkspace(): Promise<WorkspaceMeta> {
    const preferences = preferencesPath(home);
    const { recentChatWorkspaceId } = await readQuickChatPreferences(preferences);
    const resolved = await resolveOrCreateChatWorkspace(recentChatWorkspaceId);
    if (!resolved.ok) throw new Error(`Chat workspace unavailable: ${resolved.message}`);
    const { workspace } = resolved;
    if (workspace.id !== recentChatWorkspaceId) {
      await rememberRecentChatWorkspace(workspace.id, preferences).catch((error: unknown) =>
        log.warn('agent_runtime_readiness.preference_write_failed', { error }),
      );
    }
    return workspace;
  }

  async function runRuntimeReadinessProbeAttempt(adapter: CliAdapter): Promise<{ run: TrialRun; fromVault: boolean }> {
    resolving ??= resolveRuntimeReadinessWorkspace().finally(() => (resolving = undefined)); // one for all that are tried at once
    const workspace = await resolving;
    const runtime = await workspaceRuntime({ home, workspace, adapter, mode: 'interactive' });
    const run = await headlessRuns.runTrial({
      workspace,
      adapter,
      runtime,
      prompt: RUNTIME_READINESS_PROMPT,
      timeoutMs: RUNTIME_READINESS_TIMEOUT_MS,
      origin: { kind: 'system', entry: 'runtime-readiness' },
      onSessionId: options.onTrialConversation,
    });
    return { run, fromVault: runtime.binding.credential.source === 'vault' };
  }

  const readiness = new RuntimeReadiness({
    adapters: () => adapters.list().filter(isAgentRuntime),
    detect: (adapter) => detection.detectAgent(adapter),
    attempt: runRuntimeReadinessProbeAttempt,
  });

  return {
    getAgentRuntimeReadiness: () => readiness.snapshotRuntimeReadiness(),

    /** Starts a trial of one agent or all, without waiting for the results. */
    beginAgentRuntimeReadinessProbe(agent?: string) {
      const { agents } = readiness.probe(agent);
      return { agents, snapshot: readiness.snapshotRuntimeReadiness() };
    },

    async probeAgentRuntimeReadiness(agent?: string) {
      await readiness.probe(agent).done;
      return readiness.snapshotRuntimeReadiness();
    },
  };
}
