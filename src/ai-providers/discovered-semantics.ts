/*
 * Translates one entry of a provider's model list into the common form for context size, output
 * limit and reasoning. The protocol picks a reader, which takes the fields from where that format
 * keeps them; what the entry does not tell is left out. Throughout, "not told" is kept apart from
 * "not supported", so that silence is not taken for a no.
 */
import { filledMembers } from '@corvask/base/filled-members.ts';
import { membersOf } from '@corvask/base/is-record.ts';
import { asTokenCount, isModelReasoningEffort, MODEL_REASONING_EFFORTS, type ModelSemantics } from './model-semantics.ts';

/** The vendor whose format a model list has. */
export type SemanticsProtocol = 'google' | 'anthropic' | 'openai';
type Fields = Readonly<Record<string, unknown>>;
type Reasoning = NonNullable<ModelSemantics['reasoning']>;

/**
 * A string such as "true" or a number counts as not told, not as false.
 */
const flag = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined);

/** The facts that one entry of a live model list tells; undefined when it tells none. */
export function discoverModelSemantics(value: unknown, protocol: SemanticsProtocol): ModelSemantics | undefined {
  const item = membersOf(value);
  // The readers write an unknown fact as undefined. Those members have to be gone before the keys
  // are counted, or an entry without facts would still look like one that has some.
  const semantics: ModelSemantics = filledMembers(readers[protocol](item));
  return Object.keys(semantics).length === 0 ? undefined : semantics;
}

const readers: Record<SemanticsProtocol, (item: Fields) => ModelSemantics> = {
  google: (item) => {
    // Three outcomes: true gives supported, false gives not supported with the mode "none", and
    // anything else leaves reasoning out.
    const thinking = flag(item['thinking']);
    return {
      contextWindow: asTokenCount(item['inputTokenLimit']),
      maxOutputTokens: asTokenCount(item['outputTokenLimit']),
      reasoning: thinking === undefined ? undefined : { supported: thinking, ...(!thinking && { mode: 'none' }) },
    };
  },
  anthropic: (item) => ({
    contextWindow: asTokenCount(item['max_input_tokens']),
    maxOutputTokens: asTokenCount(item['max_tokens']),
    reasoning: anthropicReasoning(membersOf(item['capabilities'])),
  }),
  openai: (item) => ({
    contextWindow: asTokenCount(item['context_length']),
    maxOutputTokens: asTokenCount(membersOf(item['top_provider'])['max_completion_tokens']),
    reasoning: openaiReasoning(item),
  }),
};

function anthropicReasoning(capabilities: Fields): Reasoning | undefined {
  const thinking = flag(membersOf(capabilities['thinking'])['supported']);
  const effort = membersOf(capabilities['effort']);
  const effortSupported = flag(effort['supported']);
  if (thinking === undefined && effortSupported === undefined) return undefined;
  // Levels with a clear yes or no. With one level at true and another at false, both are listed
  // and the first alone becomes an effort. When no level is told, the efforts are left out,
  // because an empty list would mean that there are none.
  const listed = MODEL_REASONING_EFFORTS.filter((level) => flag(membersOf(effort[level])['supported']) !== undefined);
  const efforts = listed.filter((level) => membersOf(effort[level])['supported'] === true);
  return {
    ...(thinking !== undefined && { supported: thinking }),
    ...(thinking === false && { mode: 'none' }),
    ...(effortSupported === false && { efforts: [] }),
    ...(effortSupported === true && listed.length > 0 && { efforts }),
  };
}

function openaiReasoning(item: Fields): Reasoning | undefined {
  const parameters = item['supported_parameters'];
  // A single name that is not a string makes the whole list count as empty.
  const listed = Array.isArray(parameters) && parameters.every((name) => typeof name === 'string') ? parameters : [];
  // Taken over whole or not at all: one unknown level among them drops the list.
  const efforts = item['supported_efforts'];
  const defaultEffort = membersOf(item['default_parameters'])['reasoning_effort'];
  // A list that does not name reasoning leaves "supported" out and does not set it to false.
  const reasoning: Reasoning = {
    ...((listed.includes('reasoning') || listed.includes('reasoning_effort')) && { supported: true }),
    ...(Array.isArray(efforts) && efforts.every(isModelReasoningEffort) && { efforts }),
    ...(isModelReasoningEffort(defaultEffort) && { defaultEffort }),
  };
  return Object.keys(reasoning).length === 0 ? undefined : reasoning;
}
