// A provider is where models are listed, described and looked up: here the one behind a credential of the owner.
import { hash } from 'node:crypto';
import { credentialWires, type Credential, type CredentialVendor, type CredentialWireShape, type WireMap } from '#src/core/credential.ts';
import type { SemanticsProtocol } from './discovered-semantics.ts';
import { cachedProviderModel, MODEL_CATALOG_TTL_MS } from './model-catalog.ts';
import { discoverModels } from './model-discovery.ts';
import { mergeModelSemantics, resolveModelSemantics, type DiscoveredModel } from './model-semantics.ts';
import { PRESET_CATALOG } from './preset-catalog.ts';
import { DEFAULT_MODEL_BY_VENDOR, type PresetDefinition } from './provider-presets.ts';

/** Names a cache slot or an identity without telling what it was made of, the same after every start. */
export const digest = (value: unknown): string => hash('sha256', JSON.stringify(value));

export abstract class AIProvider {
  abstract readonly id: string;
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

interface VendorProfile {
  presetId: string;
  /** The wires through which the endpoint can list its models, the best first. */
  discovery: readonly CredentialWireShape[];
  /** How the list describes models, where the wire does not tell. */
  semanticsProtocol?: SemanticsProtocol;
}

const OPENAI_FIRST = ['openai-chat', 'openai-responses', 'anthropic'] as const;

const providers: Readonly<Record<CredentialVendor, VendorProfile>> = {
  anthropic: { presetId: 'claude-api', discovery: ['anthropic', 'openai-chat', 'openai-responses'] },
  openai: { presetId: 'codex-api', discovery: OPENAI_FIRST },
  google: { presetId: 'gemini', discovery: ['google-generative-ai'] },
  xai: { presetId: 'xai-api', discovery: OPENAI_FIRST },
  deepseek: { presetId: 'deepseek', discovery: OPENAI_FIRST },
  openrouter: { presetId: 'openrouter', discovery: OPENAI_FIRST, semanticsProtocol: 'openai' },
  minimax: { presetId: 'minimax', discovery: OPENAI_FIRST },
  kimi: { presetId: 'kimi', discovery: OPENAI_FIRST },
  longcat: { presetId: 'longcat', discovery: OPENAI_FIRST },
  glm: { presetId: 'glm', discovery: [] },
  cursor: { presetId: 'cursor-dashboard', discovery: [] },
  custom: { presetId: 'custom', discovery: [...OPENAI_FIRST, 'google-generative-ai'] },
};

class CredentialAIProvider extends AIProvider {
  readonly id: string;
  readonly vendor: CredentialVendor;
  readonly label: string;
  readonly wires: WireMap;
  readonly preset: PresetDefinition | undefined;
  readonly defaultModel: string | undefined;
  readonly models: readonly DiscoveredModel[];
  readonly catalogSlot: string;
  readonly catalogIdentity: string;

  constructor(id: string, credential: Credential) {
    super();
    const { vendor } = credential;
    const { presetId, discovery, semanticsProtocol } = providers[vendor];
    this.id = id;
    this.vendor = vendor;
    this.preset = PRESET_CATALOG.find((preset) => preset.id === presetId);
    this.label = credential.label ?? this.preset?.label ?? vendor;
    this.wires = credentialWires(credential);
    this.defaultModel = DEFAULT_MODEL_BY_VENDOR[vendor];
    this.models = (this.preset?.models ?? []).map((model) => this.describeModel(model));

    const apiKey = credential.apiKey?.trim() || null;
    const wireShape = discovery.find((shape) => this.wires[shape] !== undefined);
    const baseUrl = (wireShape && this.wires[wireShape]) ?? '';
    this.catalogSlot = digest([id, wireShape ?? null]);
    this.catalogIdentity = digest([vendor, wireShape ?? null, baseUrl, apiKey]);
    if (credential.authType === 'api-key' && apiKey !== null && wireShape !== undefined) {
      this.discoverModels = () => discoverModels({ wireShape, baseUrl, apiKey }, semanticsProtocol);
    }
  }

  override describeModel({ semantics: discovered, ...model }: DiscoveredModel): DiscoveredModel {
    const semantics = mergeModelSemantics(resolveModelSemantics(this.vendor, model.id), discovered);
    return semantics === undefined ? model : { ...model, semantics };
  }
}

/** The provider of a credential; `id` is its slug. Later changes of the credential do not reach it. */
export const createAIProvider = (id: string, credential: Credential): CredentialAIProvider => new CredentialAIProvider(id, credential);
