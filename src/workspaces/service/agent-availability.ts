import { isAgentRuntime, type AdapterRegistry } from '../adapter-registry.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { detectAgentBinary, runtimeInstallOverride, type AgentAvailability } from '../launch/agent-detection.ts';
import { buildCliPath } from '../launch/agent-environment.ts';

export type AgentDetection = ReturnType<typeof createAgentDetection>;

/** Looks for agents where a launch would find them. `env` is the runtime's own environment. */
export function createAgentDetection({ adapters, env }: { adapters: Pick<AdapterRegistry, 'list'>; env: NodeJS.ProcessEnv }) {
  const detectAgent = (adapter: CliAdapter, path = buildCliPath(env)): AgentAvailability => {
    const { id, binary } = adapter;
    const pretended = isAgentRuntime(adapter) ? runtimeInstallOverride(id, env) : undefined;
    if (pretended !== undefined) return pretended;
    return binary === undefined ? { installed: true, path: null } : detectAgentBinary(id, binary, { env: { ...env, PATH: path } });
  };
  return {
    detectAgent,
    /** By id, as of now. */
    detectAgents: (): Record<string, AgentAvailability> => {
      const path = buildCliPath(env);
      return Object.fromEntries(adapters.list().map((adapter) => [adapter.id, detectAgent(adapter, path)]));
    },
  };
}
