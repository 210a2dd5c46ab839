// A provider is where models are listed, described and looked up: here the one behind a credential of the owner.
import { hash } from 'node:crypto';
import { credentialWires, type Credential, type CredentialVendor, type CredentialWireShape } from '#src/core/credential.ts';
import { cachedProviderModel, MODEL_CATALOG_TTL_MS } from './model-catalog.ts';
import { discoverModels } from './model-discovery.ts';
import { mergeModelSemantics, resolveModelSemantics, type DiscoveredModel } from './model-semantics.ts';
import { presetOf } from './provider-presets.ts';

/** Names a cache slot or an identity without telling what it was made of, the same after every start. */
export const digest = (value: unknown): string => hash('sha256', JSON.stringify(value));

export abstract class AIProvider {
  /** The models that are known without asking the provider. */
  abstract readonly models: readonly DiscoveredModel[];
  /** Names the cached catalogue of the provider. */
  abstract readonly catalogSlot: string;
  /** Changes when the cached catalogue would not be true any more. */
  abstract readonly catalogIdentity: string;
  readonly persistCatalog: boolean = true;
  readonly catalogTtlMs: number = MODEL_CATALOG_TTL_MS;
  /** Absent when the provider has no list that could be asked for. */
  discoverModels?(): Promise<DiscoveredModel[]>;

  /** Adds to a model what the system knows of it. */
  describeModel(model: DiscoveredModel): DiscoveredModel {
    return model;
  }

  /** The same, together with the facts from the provider's last model list, which is stored in the home. */
  resolveModel(model: string, home: string): DiscoveredModel {
    return cachedProviderModel(this, model, home);
  }
}

const OPENAI_FIRST = ['openai-chat', 'openai-responses', 'anthropic'] as const;

/** The wires through which a vendor's endpoint can list its models, the best first. */
const discoveryWires: Readonly<Record<CredentialVendor, readonly CredentialWireShape[]>> = {
  anthropic: ['anthropic', 'openai-chat', 'openai-responses'],
  openai: OPENAI_FIRST,
  google: ['google-generative-ai'],
  xai: OPENAI_FIRST,
  deepseek: OPENAI_FIRST,
  openrouter: OPENAI_FIRST,
  minimax: OPENAI_FIRST,
  kimi: OPENAI_FIRST,
  longcat: OPENAI_FIRST,
  glm: [],
  cursor: [],
  custom: [...OPENAI_FIRST, 'google-generative-ai'],
};

class CredentialAIProvider extends AIProvider {
  readonly models: readonly DiscoveredModel[];
  readonly catalogSlot: string;
  readonly catalogIdentity: string;
  readonly #vendor: CredentialVendor;

  constructor(slug: string, credential: Credential) {
    super();
    const { vendor } = credential;
    this.#vendor = vendor;
    this.models = (presetOf(vendor)?.models ?? []).map((model) => this.describeModel(model));

    const apiKey = credential.apiKey?.trim() || null;
    const wires = credentialWires(credential);
    const wireShape = discoveryWires[vendor].find((shape) => wires[shape] !== undefined);
    const baseUrl = (wireShape && wires[wireShape]) ?? '';
    this.catalogSlot = digest([slug, wireShape ?? null]);
    this.catalogIdentity = digest([vendor, wireShape ?? null, baseUrl, apiKey]);
    if (credential.authType === 'api-key' && apiKey !== null && wireShape !== undefined) {
      // This gateway describes models in one form, whichever wire lists them.
      const semanticsProtocol = vendor === 'openrouter' ? 'openai' : undefined;
      this.discoverModels = () => discoverModels({ wireShape, baseUrl, apiKey }, semanticsProtocol);
    }
  }

  override describeModel({ semantics: discovered, ...model }: DiscoveredModel): DiscoveredModel {
    const semantics = mergeModelSemantics(resolveModelSemantics(this.#vendor, model.id), discovered);
    return semantics === undefined ? model : { ...model, semantics };
  }
}

/** The provider of a credential. Later changes of the credential do not reach it. */
export const createAIProvider = (slug: string, credential: Credential): AIProvider => new CredentialAIProvider(slug, credential);
