// Asks an installed agent CLI, with its own login, which models it runs.
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import type { AgentModelFacts } from '#src/ai-providers/runtime-model-options.ts';
import { runtimeProfileFromEnv } from '#src/core/runtime-profile.ts';
import { detectAgentBinary } from './agent-detection.ts';
import { queryAgent, type AgentQuery } from './agent-query.ts';
import { buildSpawnEnv } from './agent-environment.ts';

/** What an adapter knows of its program's models, and how it asks for the others. */
export interface AgentModels extends AgentModelFacts {
  /** Made anew for each question. A `parse` reads what the program prints; what it throws is not shown. */
  createQuery: () => { args: string[] } & Pick<AgentQuery<DiscoveredModel[]>, 'initial' | 'onFrame' | 'parse'>;
}

export interface NativeModelQuery {
  /** The id of the adapter, and its program's name. */
  id: string;
  binary: string;
  models: Pick<AgentModels, 'createQuery'>;
  cwd: string;
  /** The runtime's own environment. */
  env: NodeJS.ProcessEnv;
}

/** The models of an agent in a workspace. Its failures are sentences for the owner and hold nothing that the program said. */
export async function discoverNativeModels({ id, binary, models, cwd, env: parentEnv }: NativeModelQuery): Promise<DiscoveredModel[]> {
  const env = buildSpawnEnv(parentEnv, {}, cwd);
  const { path } = detectAgentBinary(id, binary, { env });
  if (path === null) throw new Error('Agent runtime is not installed');
  const { managedPiPath, managedPiNodePath } = runtimeProfileFromEnv(env);
  const interpreter = path === managedPiPath && managedPiNodePath !== undefined ? [managedPiNodePath] : [];
  const { args, ...query } = models.createQuery();
  return queryNativeModels({ argv: [...interpreter, path, ...args], cwd, env, ...query });
}

export async function queryNativeModels(query: AgentQuery<DiscoveredModel[]>): Promise<DiscoveredModel[]> {
  try {
    return await queryAgent(query);
  } catch {
    throw new Error('Could not load native models; check the runtime login/configuration and retry.');
  }
}
