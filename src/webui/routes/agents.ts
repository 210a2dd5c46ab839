import { Hono, type Context } from 'hono';
import { refusal, safeJson } from '../../core/http-error.ts';
import type { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { CliAdapter } from '../../workspaces/cli-adapter.ts';
import type { WorkspaceServiceConfig } from '../../workspaces/config.ts';
import type { AgentAvailability } from '../../workspaces/launch/agent-detection.ts';
import { NativeAIProvider } from '../../workspaces/launch/native-provider.ts';
import { redactLaunchCommand } from '../../workspaces/launch/shown-command.ts';
import { runtimeWorkspace, answerFailure, type RouteLog } from './workspace-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

export interface AgentsService extends Pick<
  WorkspaceService,
  'detectAgents' | 'computeSpawnPlan' | 'resolveRuntimeWorkspace' | 'getAgentRuntimeReadiness' | 'probeAgentRuntimeReadiness'
> {
  config: Pick<WorkspaceServiceConfig, 'launcherRepoRoot'>;
  adapters: Pick<AdapterRegistry, 'get' | 'list'>;
}

interface AgentRouteOptions {
  service: AgentsService;
  modelCatalog: Pick<ProviderModelCatalogStore, 'read'>;
  env: NodeJS.ProcessEnv;
  log: RouteLog;
}

/** The agent that a request wants to have tried, undefined for all of them. */
export async function agentToTry(c: Context, adapters: Pick<AdapterRegistry, 'get'>): Promise<string | undefined> {
  const { agent } = await safeJson(c);
  if (agent === undefined) return undefined;
  if (typeof agent !== 'string' || agent === '') throw refusal(400, 'bad_request', 'agent must be a non-empty string');
  const adapter = adapters.get(agent);
  if (!isAgentRuntime(adapter)) throw refusal(400, 'unknown_agent', `no agent runtime: ${agent}`);
  return agent;
}

export function publicAgent(adapter: CliAdapter, { installed, path }: AgentAvailability = { installed: true, path: null }) {
  const { id, displayName, capabilities } = adapter;
  const kind: 'agent' | 'utility' = isAgentRuntime(adapter) ? 'agent' : 'utility';
  return { id, displayName, kind, capabilities, installed, binPath: path };
}

/** The programs that work in workspaces. Mounted under `/api/workspaces`. */
export function agentRoutes({ service, modelCatalog, env, log }: AgentRouteOptions) {
  const { adapters, config } = service;

  const readModels = async (c: Context) => {
    const workspaceId = c.req.query('workspaceId');
    const workspace = workspaceId ? service.resolveRuntimeWorkspace(workspaceId) : undefined;
    if (workspaceId && workspace === undefined) throw refusal(404, 'Workspace not found');
    const adapter = adapters.get(c.req.param('agent') ?? '');
    if (!isAgentRuntime(adapter)) throw refusal(404, 'Agent runtime not found');
    try {
      const provider = new NativeAIProvider({ adapter, directory: workspace?.dir ?? config.launcherRepoRoot, env });
      return c.json(await modelCatalog.read(provider, c.req.method === 'POST'));
    } catch (error) {
      throw refusal(502, (error instanceof Error && error.message) || 'Model discovery failed');
    }
  };

  return new Hono()
    .get('/agents', (c) => {
      const found = service.detectAgents();
      return c.json({
        agents: adapters
          .list()
          .map((adapter) => ({ ...publicAgent(adapter, found[adapter.id]), fingerprint: found[adapter.id]?.fingerprint ?? null })),
      });
    })
    .get('/:id/launch-plan', (c) => {
      const workspace = runtimeWorkspace(service, c.req.param('id'), 'workspace_not_found');
      const agent = c.req.query('agent')?.trim();
      if (!agent) throw refusal(400, 'agent_required', 'agent query parameter is required');
      const adapter = adapters.get(agent);
      if (adapter === undefined) throw refusal(400, 'unknown_agent');
      const plan = service.computeSpawnPlan(workspace, adapter);
      const { id, tag, dir } = workspace;
      return c.json({
        workspace: { id, tag, dir },
        agent: publicAgent(adapter, service.detectAgents()[agent]),
        launch: {
          intent: 'fresh',
          mode: plan.launchMode,
          composedCommand: redactLaunchCommand(plan.composedCommand),
          resolvedCommand: redactLaunchCommand(plan.resolvedCommand),
          cwd: plan.spawnCwd,
          envPWD: plan.envPWD,
          environment: plan.environment,
          transcriptDir: plan.transcriptDir ?? null,
        },
      });
    })
    .get('/agents/:agent/models', readModels)
    .post('/agents/:agent/models', readModels)
    .get('/agent-runtime-readiness', (c) => c.json(service.getAgentRuntimeReadiness()))
    .post('/agent-runtime-readiness/probe', async (c) => {
      const agent = await agentToTry(c, adapters);
      const failed = answerFailure(log, 'agent_runtime_readiness.probe_failed', 'runtime_readiness_probe_failed');
      return c.json(await service.probeAgentRuntimeReadiness(agent).catch(failed));
    });
}
