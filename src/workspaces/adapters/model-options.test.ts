/*
 * Checks which models and how many effort levels are offered for the built-in agents, given a
 * credential, a default model and what is known of the model. The helpers take each agent's facts
 * from the real adapters.
 */
import { expect, test } from 'vitest';
import { createBuiltinAdapters } from './builtin.ts';
import { runtimeEffortOptions, runtimeModelOptions } from '#src/ai-providers/runtime-model-options.ts';

const adapters = createBuiltinAdapters({ env: {}, appHome: '/' });
const factsOf = (agent: string) => adapters.find(({ id }) => id === agent)!.models!;
const ids = (agent: string, vendor: 'xai' | 'glm' | 'custom' | null, defaultModel: string | null = null) =>
  runtimeModelOptions({ agent: factsOf(agent), credential: vendor && { vendor }, defaultModel }).map(({ id }) => id);

// The default 'gpt-5.5' is already among the six and is not repeated, while 'mine' is put in
// front.
test('an agent offers the models of its login or of the credential, and the default one in any case', () => {
  const codex = ids('codex', null, 'gpt-5.5');
  expect(codex).toHaveLength(6);
  expect(ids('codex', null, 'mine')).toEqual(['mine', ...codex]);
  expect(ids('grok', 'xai')).toEqual(['grok-4.6', 'grok-4.5']);
  expect(ids('pi', 'glm')).toEqual(['glm-5.3', 'glm-5.2']);
  expect(ids('pi', null)).toEqual([]);
  expect(ids('pi', 'custom', 'mine')).toEqual(['mine']);
  expect(ids('cursor', 'xai')).toContain('auto');
});

// A known model without listed efforts gets none, whereas an unknown one gets the agent's general
// levels.
test.for([
  ['claude', { reasoning: { efforts: [] } }, true, 'm', 0],
  ['claude', { contextWindow: 5 }, true, 'm', 0],
  ['claude', null, false, 'm', 4],
  ['cursor', { reasoning: { efforts: ['low'] } }, true, 'm', 0],
  ['grok', null, false, 'm', 7],
  ['grok', null, false, null, 4],
  ['pi', null, false, 'm', 8],
] as const)('%s with %o (known: %s), model %s: %i efforts', ([agent, semantics, modelKnown, model, expected]) => {
  expect(runtimeEffortOptions({ agent: factsOf(agent), semantics: semantics as never, modelKnown, model })).toHaveLength(expected);
});
