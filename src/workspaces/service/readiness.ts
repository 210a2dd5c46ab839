import type { StructuredLogger } from '#src/core/logger.ts';
import { preferencesPath, readQuickChatPreferences, rememberRecentChatWorkspace } from '#src/core/preferences.ts';
import { isAgentRuntime, prepareAgentRuntimeWorkspace, type AdapterRegistry } from '../adapter-registry.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { WorkspaceServiceConfig } from '../config.ts';
import { runHeadlessTask } from '../headless/headless-run.ts';
import type { TrialRun } from '../headless/readiness-row.ts';
import { RUNTIME_READINESS_PROMPT, RUNTIME_READINESS_TIMEOUT_MS, RuntimeReadiness } from '../headless/runtime-readiness.ts';
import type { ProgramFit } from '../launch/program-fit.ts';
import type { WorkspaceResolver } from '../lifecycle/default-workspaces.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';
import type { AgentDetection } from './agent-availability.ts';
import { headlessOutcome, probeExecution } from './headless-runs.ts';
import type { AgentLaunch } from './launch.ts';
import { workspaceRuntime } from './workspace-runtime.ts';

export interface AgentReadinessOptions {
  home: string;
  config: Pick<WorkspaceServiceConfig, 'command' | 'launcherRepoRoot'>;
  adapters: Pick<AdapterRegistry, 'list'>;
  detection: Pick<AgentDetection, 'detectAgent'>;
  launch: Pick<AgentLaunch, 'composeSpawnInputs'>;
  programFit: Pick<ProgramFit, 'misfitOf'>;
  executions: Pick<SessionExecutionManager, 'run'>;
  /** Where the owner chats, and where the agents are tried as he would use them. */
  resolveOrCreateChatWorkspace: WorkspaceResolver['resolveOrCreate'];
  /** Told of each conversation that is begun for a trial; no Session goes on with it. */
  onTrialConversation: (agentSessionId: string) => void;
  log: StructuredLogger;
}

export type AgentReadiness = ReturnType<typeof createAgentReadiness>;

/** Whether the agents answer. Each is asked for a greeting, with the access that the owner's chat would give it. */
export function createAgentReadiness(options: AgentReadinessOptions) {
  const { home, config, adapters, detection, launch, executions, resolveOrCreateChatWorkspace, log } = options;
  let resolving: Promise<WorkspaceMeta> | undefined;

  async function resolveWorkspace(): Promise<WorkspaceMeta> {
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

  async function attempt(adapter: CliAdapter): Promise<{ run: TrialRun; fromVault: boolean } | undefined> {
    resolving ??= resolveWorkspace().finally(() => (resolving = undefined)); // one for all that are tried at once
    const workspace = await resolving;
    const { id: wsId, dir } = workspace;
    await prepareAgentRuntimeWorkspace(adapter, { wsId, cwd: dir, launcherRepoRoot: config.launcherRepoRoot });
    const runtime = await workspaceRuntime({ home, workspace, adapter, mode: 'interactive' });
    const { cwd, env, sessionRuntimeProjection: sessionRuntime } = launch.composeSpawnInputs({ workspace, adapter, runtime });
    const context = { cwd, env, ...(sessionRuntime && { sessionRuntime }) };
    const command = adapter.composeHeadlessCommand?.(config.command, context, RUNTIME_READINESS_PROMPT) ?? [];
    if (command.length === 0) return undefined;
    const run = await executions.run(
      probeExecution({ workspace, adapter, origin: { kind: 'system', entry: 'runtime-readiness' }, runtime }),
      (execution) =>
        runHeadlessTask({
          ...execution,
          command,
          cwd,
          env: { ...env, ...adapter.trialEnv },
          input: adapter.readsPrompt && RUNTIME_READINESS_PROMPT,
          timeoutMs: RUNTIME_READINESS_TIMEOUT_MS,
          allowShellShim: true, // what it asks is always the same
          decoders: adapter,
          misfitOf: (failure) => options.programFit.misfitOf(adapter, failure),
          onSessionId: options.onTrialConversation,
          log: log.child({ scope: 'runtime-readiness', agent: adapter.id }),
        }),
      (result) => headlessOutcome(result, 'probe-timeout'),
    );
    return { run, fromVault: runtime.binding.credential.source === 'vault' };
  }

  const readiness = new RuntimeReadiness({
    adapters: () => adapters.list().filter(isAgentRuntime),
    detect: (adapter) => detection.detectAgent(adapter),
    attempt,
  });

  return {
    getAgentRuntimeReadiness: () => readiness.snapshot(),

    /** Starts a trial of one agent or all, without waiting for the results. */
    beginAgentRuntimeReadinessProbe(agent?: string) {
      const { agents } = readiness.probe(agent);
      return { agents, snapshot: readiness.snapshot() };
    },

    async probeAgentRuntimeReadiness(agent?: string) {
      await readiness.probe(agent).done;
      return readiness.snapshot();
    },
  };
}
