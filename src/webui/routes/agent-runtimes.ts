import { randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { AgentReadiness } from '../../workspaces/service/readiness.ts';
import { refusal, safeJson } from './session-request.ts';

export interface AgentRuntimeService extends Pick<AgentReadiness, 'getAgentRuntimeReadiness' | 'beginAgentRuntimeReadinessProbe'> {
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
