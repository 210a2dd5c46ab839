// Which models and efforts a picker offers for an agent.
import type { Credential, CredentialVendor } from '#src/core/credential.ts';
import { AGY_FIRST_PARTY_MODELS, CURSOR_FIRST_PARTY_MODELS, GROK_FIRST_PARTY_MODELS } from './first-party-models.ts';
import { MODEL_REASONING_EFFORTS, type DiscoveredModel, type ModelReasoningEffort, type ModelSemantics } from './model-semantics.ts';

/** The presets whose id is not the vendor's own. */
const PROVIDER_PRESET_BY_VENDOR: Partial<Record<CredentialVendor, string>> = {
  anthropic: 'claude-api',
  openai: 'codex-api',
  google: 'gemini',
  xai: 'xai-api',
};
const NATIVE_PRESET_BY_AGENT = new Map([
  ['claude', 'claude-oauth'],
  ['codex', 'codex-oauth'],
]);

export interface RuntimeModelQuery {
  agent: string;
  /** Null for the agent's own login. */
  credential: Pick<Credential, 'vendor'> | null;
  defaultModel?: string | null | undefined;
  presets: readonly { id: string; models?: readonly DiscoveredModel[] | undefined }[];
}

/** The models known for an agent with this credential. */
function vendorCatalog({ agent, credential, presets }: RuntimeModelQuery): readonly DiscoveredModel[] {
  if (agent === 'cursor') return CURSOR_FIRST_PARTY_MODELS;
  if (agent === 'agy') return AGY_FIRST_PARTY_MODELS;
  if (agent === 'grok' && credential === null) return GROK_FIRST_PARTY_MODELS;
  const wanted =
    credential === null ? NATIVE_PRESET_BY_AGENT.get(agent) : (PROVIDER_PRESET_BY_VENDOR[credential.vendor] ?? credential.vendor);
  return presets.find(({ id }) => id === wanted)?.models ?? [];
}

/** The same with the default model, which may be one that the owner typed. */
export function runtimeModelOptions(query: RuntimeModelQuery): DiscoveredModel[] {
  const { defaultModel } = query;
  const known = vendorCatalog(query);
  const added = defaultModel && !known.some(({ id }) => id === defaultModel) ? [{ id: defaultModel, label: defaultModel }] : [];
  const seen = new Set<string>();
  return [...added, ...known].filter(({ id }) => !seen.has(id) && seen.add(id));
}

export const runtimeModelSemantics = (model: string | null | undefined, models: readonly DiscoveredModel[]): ModelSemantics | null =>
  models.find(({ id }) => id === model)?.semantics ?? null;

const CLAUDE_RUNTIME_EFFORTS = ['low', 'medium', 'high', 'max'] as const;
const AGY_RUNTIME_EFFORTS = ['low', 'medium', 'high'] as const;
const GROK_RUNTIME_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
const GROK_DEFAULT_MODEL_EFFORTS = ['low', 'medium', 'high', 'xhigh'] as const;
const OMP_RUNTIME_EFFORTS = GROK_RUNTIME_EFFORTS;

/** The efforts to choose from; for a model of which nothing is known, all that the agent takes. */
export function runtimeEffortOptions(choice: {
  agent: string;
  semantics: ModelSemantics | null;
  /** Facts were found for the model, even if none about its efforts. */
  modelKnown: boolean;
  /** Null for the agent's own default. */
  model: string | null;
}): readonly ModelReasoningEffort[] {
  const { agent, semantics, modelKnown, model } = choice;
  if (agent === 'cursor') return [];
  const declared = semantics?.reasoning?.efforts;
  if (declared !== undefined) return declared;
  if (modelKnown) return [];
  switch (agent) {
    case 'claude':
      return CLAUDE_RUNTIME_EFFORTS;
    case 'agy':
      return AGY_RUNTIME_EFFORTS;
    case 'grok':
      return model ? GROK_RUNTIME_EFFORTS : GROK_DEFAULT_MODEL_EFFORTS;
    case 'omp':
      return OMP_RUNTIME_EFFORTS;
    default:
      return MODEL_REASONING_EFFORTS;
  }
}
