// Where every launch of an agent gets its directory, its environment and its command line from.
import { basename } from 'node:path';
import type { CallerProofs } from '#src/core/caller-proof.ts';
import { readIssueDefaultAgent, readWorkspaceDefaultAgent } from '#src/core/credential-vault.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { cliBinPath } from '#src/core/paths.ts';
import { isAgentRuntime, type AdapterRegistry } from '../adapter-registry.ts';
import type { AdapterLaunchContext, CliAdapter, ResumeIntent, SessionRuntimeProjection } from '../cli-adapter.ts';
import type { WorkspaceServiceConfig } from '../config.ts';
import { sessionSignature } from '../issues/issue-assignee.ts';
import { buildSpawnEnv } from '../launch/agent-environment.ts';
import { withoutInheritedCredentials } from '../launch/inherited-credentials.ts';
import { resolveLaunchCommand, type ResolvedLaunchCommand } from '../launch/launch-command.ts';
import { assertModelChosen, type ResolvedSessionRuntime } from '../launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { readWorkspaceRuntimeSettings, resolveWorkspaceRuntimeAgent, type WorkspaceRuntimeMode } from '../sessions/runtime-settings.ts';
import { launchEnvironmentDisclosure, type EnvironmentDisclosure } from './environment-disclosure.ts';

export interface LaunchOptions {
  home: string;
  appHome: string;
  projectId: string;
  /** The runtime's own environment. */
  env: NodeJS.ProcessEnv;
  config: Pick<WorkspaceServiceConfig, 'command' | 'launcherRepoRoot'>;
  tools: { toolBaseUrl: string; toolSocketPath?: string | undefined; mcpBaseUrl?: string | undefined };
  proofs: Pick<CallerProofs, 'environment'>;
  adapters: AdapterRegistry;
  log: Pick<StructuredLogger, 'warn'>;
}

export interface LaunchRequest {
  workspace: Pick<WorkspaceMeta, 'id' | 'tag' | 'dir'>;
  adapter: CliAdapter;
  resume?: ResumeIntent | undefined;
  /** Only for a fresh terminal. */
  initialPrompt?: string | undefined;
  /** As whom the agent calls its tools: a run by its task, a terminal or Web conversation by its Session record. */
  caller?: { kind: 'run' | 'session'; id: string; resumeId?: string | undefined } | undefined;
  runtime?: ResolvedSessionRuntime | undefined;
}

export interface SpawnInputs {
  command: string[];
  resolvedCommand: string[];
  launchMode: ResolvedLaunchCommand['mode'];
  cwd: string;
  env: Record<string, string>;
  environment: EnvironmentDisclosure[];
  /** Where the program writes its transcripts, if it does. */
  transcriptDir: string | undefined;
  sessionRuntimeProjection?: SessionRuntimeProjection;
}

export type AgentLaunch = ReturnType<typeof createAgentLaunch>;

/** How a launch goes on with an earlier conversation, as logs and plans name it. */
export const resumeModeOf = (resume: ResumeIntent | undefined) => (resume === undefined ? 'fresh' : resume === 'last' ? 'last' : 'by-id');

export function createAgentLaunch(options: LaunchOptions) {
  const { home, appHome, projectId, config, tools, proofs, adapters, log } = options;

  const workspaceVariables = ({ id, tag }: LaunchRequest['workspace']): Record<string, string> => {
    const email = `${id}@workspaces.brivora.local`;
    return {
      VD_WS_ID: id,
      BRIVORA_HOME: home,
      BRIVORA_PROJECT_ID: projectId,
      VD_LAUNCHER_REPO_ROOT: config.launcherRepoRoot,
      BRIVORA_TOOL_URL: tools.toolBaseUrl,
      ...(tools.toolSocketPath && { BRIVORA_TOOL_SOCKET: tools.toolSocketPath }),
      ...(tools.mcpBaseUrl && { BRIVORA_MCP_URL: tools.mcpBaseUrl }),
      BRIVORA_WORKSPACE_CLI_BIN_PATH: cliBinPath(appHome),
      // What runs the commands: the machine's own Node may be too old, or missing.
      BRIVORA_NODE: process.execPath,
      // What the agent commits, in whatever repository, is the workspace's.
      GIT_AUTHOR_NAME: tag,
      GIT_AUTHOR_EMAIL: email,
      GIT_COMMITTER_NAME: tag,
      GIT_COMMITTER_EMAIL: email,
    };
  };

  const callerVariables = ({ kind, id, resumeId }: NonNullable<LaunchRequest['caller']>): Record<string, string> => ({
    ...proofs.environment(kind, id),
    ...(resumeId && { BRIVORA_RESUME_ID: resumeId, BRIVORA_SIGNATURE: sessionSignature(resumeId) }),
  });

  /** For a launch that follows. Starts nothing. Throws a sentence when the agent cannot run with the Session's choice. */
  function composeSpawnInputs(request: LaunchRequest): SpawnInputs {
    const { workspace, adapter, resume } = request;
    if (typeof resume === 'object') adapter.bringConversation?.(workspace.dir, resume.agentSessionId);
    return spawnInputsOf(request);
  }

  function spawnInputsOf({ workspace, adapter, resume, initialPrompt, caller, runtime }: LaunchRequest): SpawnInputs {
    const cwd = workspace.dir;
    const base = buildSpawnEnv(options.env, { ...workspaceVariables(workspace), ...(caller && callerVariables(caller)) }, cwd);
    let sessionRuntime: SessionRuntimeProjection | undefined;
    if (runtime !== undefined) {
      assertModelChosen(adapter, runtime);
      sessionRuntime = adapter.sessionRuntime?.project({ cwd, env: base }, runtime);
      if (sessionRuntime === undefined) throw new Error(`agent adapter "${adapter.id}" has no Session runtime projection`);
    }
    const baseContext = { cwd, ...(resume !== undefined && { resume }), ...(sessionRuntime && { sessionRuntime }) };
    const adapterEnv = { ...adapter.composeEnv?.({ ...baseContext, env: base }), ...sessionRuntime?.env };
    const ownAccess = runtime?.binding.credential.source === 'vault';
    const env = { ...(ownAccess ? withoutInheritedCredentials(base, adapterEnv) : base), ...adapterEnv };

    const context: AdapterLaunchContext = { ...baseContext, env };
    const resolve = (command: readonly string[]) => resolveLaunchCommand(command, { env, cwd });
    let command = adapter.composeCommand(config.command, { ...context, ...(initialPrompt && { initialPrompt }) });
    if (initialPrompt && resolve(command).viaShell) {
      log.warn('spawn.seed_dropped_win32_shim', { wsId: workspace.id, agent: adapter.id });
      command = adapter.composeCommand(config.command, context);
    }
    const { argv, mode } = resolve(command);
    return {
      command,
      resolvedCommand: argv,
      launchMode: mode,
      cwd,
      env,
      environment: launchEnvironmentDisclosure(env, adapterEnv),
      transcriptDir: adapter.transcriptDir?.(cwd),
      ...(sessionRuntime && { sessionRuntimeProjection: sessionRuntime }),
    };
  }

  /** What a launch would be made of, for the owner to see. */
  function computeSpawnPlan(workspace: LaunchRequest['workspace'], adapter: CliAdapter, resume?: ResumeIntent) {
    const { command, resolvedCommand, launchMode, cwd, env, environment, transcriptDir } = spawnInputsOf({
      workspace,
      adapter,
      resume,
    });
    return {
      resumeMode: resumeModeOf(resume),
      agentSessionId: typeof resume === 'object' ? resume.agentSessionId : undefined,
      composedCommand: command,
      resolvedCommand,
      launchMode,
      spawnCwd: cwd,
      envPWD: env['PWD'],
      environment,
      transcriptDir,
      projectKey: transcriptDir === undefined ? undefined : basename(transcriptDir),
    };
  }

  const runtimeNamed = (id: string | null | undefined): string | undefined => {
    const adapter = id ? adapters.get(id) : undefined;
    return adapter && isAgentRuntime(adapter) ? adapter.id : undefined;
  };

  async function chosenAgent({ dir }: Pick<WorkspaceMeta, 'dir'>, mode: WorkspaceRuntimeMode): Promise<string | undefined> {
    const result = await readWorkspaceRuntimeSettings(dir);
    if (!result.ok && result.reason === 'invalid') throw new Error(`invalid Workspace runtime settings: ${result.error}`);
    return runtimeNamed(resolveWorkspaceRuntimeAgent(result.ok ? result.settings : undefined, mode));
  }

  /** The agent of a fresh terminal or Web conversation. */
  const resolveDefaultAgentId = async (workspace: Pick<WorkspaceMeta, 'dir'>): Promise<string | undefined> =>
    (await chosenAgent(workspace, 'interactive')) ??
    runtimeNamed(await readWorkspaceDefaultAgent(home).catch(() => undefined)) ??
    adapters.list().find(isAgentRuntime)?.id;

  /** The agent of background runs. */
  const resolveHeadlessDefaultAgentId = async (workspace: Pick<WorkspaceMeta, 'dir'>): Promise<string | undefined> =>
    (await chosenAgent(workspace, 'headless')) ??
    runtimeNamed(await readIssueDefaultAgent(home).catch(() => undefined)) ??
    resolveDefaultAgentId(workspace);

  return {
    composeSpawnInputs,
    computeSpawnPlan,
    resolveDefaultAgentId,
    resolveHeadlessDefaultAgentId,
  };
}
