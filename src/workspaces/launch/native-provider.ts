import { resolve } from 'node:path';
import { AIProvider, digest } from '#src/ai-providers/ai-provider.ts';
import { mergeModelSemantics, type DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import { runtimeModelOptions } from '#src/ai-providers/runtime-model-options.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { detectAgentBinary } from './agent-detection.ts';
import { buildSpawnEnv } from './agent-environment.ts';
import { discoverNativeModels } from './native-models.ts';

interface NativeProviderOptions {
  adapter: Pick<CliAdapter, 'id' | 'binary' | 'models'>;
  /** Where the agent runs: what it may use can differ from place to place. */
  directory: string;
  /** The runtime's own environment. */
  env: NodeJS.ProcessEnv;
}

/** The models that an agent has by its own login. Its list is kept in memory only, and for a minute. */
export class NativeAIProvider extends AIProvider {
  readonly models: readonly DiscoveredModel[];
  readonly catalogSlot: string;
  readonly catalogIdentity: string;
  override readonly persistCatalog = false;
  override readonly catalogTtlMs = 60_000;

  constructor({ adapter, directory: workspaceDirectory, env }: NativeProviderOptions) {
    super();
    const { id, binary = id, models } = adapter;
    const directory = resolve(workspaceDirectory);
    const childEnv = buildSpawnEnv(env, {}, directory);
    this.models = runtimeModelOptions({ agent: models ?? {}, credential: null });
    this.catalogSlot = digest([`native:${id}`, directory]);
    this.catalogIdentity = digest([this.catalogSlot, detectAgentBinary(id, binary, { env: childEnv }).fingerprint ?? null, childEnv]);
    if (models !== undefined) this.discoverModels = () => discoverNativeModels({ id, binary, models, cwd: directory, env });
  }

  override describeModel({ semantics: told, ...model }: DiscoveredModel): DiscoveredModel {
    const semantics = mergeModelSemantics(this.models.find(({ id }) => id === model.id)?.semantics, told);
    return semantics === undefined ? model : { ...model, semantics };
  }

  /** The list that was found is kept nowhere, so that only the model's name is known. */
  override resolveModel(id: string): DiscoveredModel {
    return this.describeModel({ id, label: id });
  }
}
