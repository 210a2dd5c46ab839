// Which models and efforts a picker offers for an agent.
import type { Credential } from '#src/core/credential.ts';
import { MODEL_REASONING_EFFORTS, type DiscoveredModel, type ModelReasoningEffort, type ModelSemantics } from './model-semantics.ts';
import { PRESET_CATALOG } from './preset-catalog.ts';
import { presetOf } from './provider-presets.ts';

/** What is known of an agent program's models without asking it. */
export interface AgentModelFacts {
  /** The preset that lists the models of the program's own login. */
  loginPreset?: string;
  /** In place of a preset's. */
  ownModels?: readonly DiscoveredModel[];
  /** Whether it has no others, whichever credential it is given. */
  hasOnlyOwnModels?: boolean;
  /** The efforts that it takes for a model of which nothing is known: none at all, or every one where none are named. */
  efforts?: readonly ModelReasoningEffort[];
  /** The same for the model that it chooses itself. */
  defaultModelEfforts?: readonly ModelReasoningEffort[];
}

export interface RuntimeModelQuery {
  agent: AgentModelFacts;
  /** Null for the agent's own login. */
  credential: Pick<Credential, 'vendor'> | null;
  defaultModel?: string | null | undefined;
}

/** The models known for an agent with this credential. */
function vendorCatalog({ agent, credential }: RuntimeModelQuery): readonly DiscoveredModel[] {
  if (agent.ownModels !== undefined && (agent.hasOnlyOwnModels || credential === null)) return agent.ownModels;
  const preset = credential === null ? PRESET_CATALOG.find(({ id }) => id === agent.loginPreset) : presetOf(credential.vendor);
  return preset?.models ?? [];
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

/** The efforts to choose from; for a model of which nothing is known, all that the agent takes. */
export function runtimeEffortOptions(choice: {
  agent: Pick<AgentModelFacts, 'efforts' | 'defaultModelEfforts'>;
  semantics: ModelSemantics | null;
  /** Facts were found for the model, even if none about its efforts. */
  modelKnown: boolean;
  /** Null for the agent's own default. */
  model: string | null;
}): readonly ModelReasoningEffort[] {
  const { agent, semantics, modelKnown, model } = choice;
  if (agent.efforts?.length === 0) return [];
  const declared = semantics?.reasoning?.efforts;
  if (declared !== undefined) return declared;
  if (modelKnown) return [];
  return (model ? undefined : agent.defaultModelEfforts) ?? agent.efforts ?? MODEL_REASONING_EFFORTS;
}
