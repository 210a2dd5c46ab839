import { randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';
import { agentToTry } from './agents.ts';

interface AgentRuntimeService extends Pick<WorkspaceService, 'getAgentRuntimeReadiness' | 'beginAgentRuntimeReadinessProbe'> {
  adapters: Pick<AdapterRegistry, 'get'>;
}

/** Which agents are there and answer. Mounted at `/api/agent-runtimes`. */
export function createAgentRuntimeRoutes(service: AgentRuntimeService) {
  return new Hono()
    .get('/readiness', (c) => c.json(service.getAgentRuntimeReadiness()))
    .post('/readiness/probe', async (c) => {
      const agent = await agentToTry(c, service.adapters);
      return c.json({ probeId: randomUUID(), ...service.beginAgentRuntimeReadinessProbe(agent) }, 202);
    });
}
