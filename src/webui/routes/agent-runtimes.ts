import { randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import { refusal } from '../../core/http-error.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { safeJson } from './session-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

export interface AgentRuntimeService extends Pick<WorkspaceService, 'getAgentRuntimeReadiness' | 'beginAgentRuntimeReadinessProbe'> {
  adapters: Pick<AdapterRegistry, 'get'>;
}

/** Which agents are there and answer. Mounted at `/api/agent-runtimes`. */
export function createAgentRuntimeRoutes(service: AgentRuntimeService) {
  return new Hono()
    .get('/readiness', (c) => c.json(service.getAgentRuntimeReadiness()))
    .post('/readiness/probe', async (c) => {
      const { agent } = await safeJson(c);
      if (agent !== undefined && (typeof agent !== 'string' || agent === '')) {
        throw refusal(400, 'bad_request', 'agent must be a non-empty string');
      }
      const adapter = agent === undefined ? undefined : service.adapters.get(agent);
      if (agent !== undefined && (adapter === undefined || !isAgentRuntime(adapter))) {
        throw refusal(400, 'unknown_agent', `no agent runtime: ${agent}`);
      }
      return c.json({ probeId: randomUUID(), ...service.beginAgentRuntimeReadinessProbe(agent) }, 202);
    });
}
