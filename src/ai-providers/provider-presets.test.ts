/*
 * Checks the schemas that preset forms turn into, the vendor guessed from how a key is used, and
 * the header chosen for an endpoint of the Anthropic form. The schema test reads the real preset
 * catalog, so a change to the GLM models there has to be entered here as well. The other two call
 * pure functions on literal input.
 */
import { expect, test } from 'vitest';
import { BUILTIN_PRESETS } from './provider-presets.ts';
import { inferCredentialVendor, resolveAnthropicAuthMode } from './vendor-endpoints.ts';

const preset = (id: string) => BUILTIN_PRESETS.find((entry) => entry.id === id)!;
const field = (id: string, name: string) => (preset(id).schema['properties'] as Record<string, object>)[name];

test('the form of a preset offers its models and never shows a key back', () => {
  expect(field('glm', 'model')).toEqual({
    type: 'string',
    default: 'glm-5.3',
    description: 'Model',
    oneOf: [
      { const: 'glm-5.3', title: 'GLM 5.3' },
      { const: 'glm-5.2', title: 'GLM 5.2 (Previous generation)' },
    ],
  });
  expect(field('custom', 'model')).toEqual({ type: 'string', description: 'Model ID' });
  expect(preset('custom')).not.toHaveProperty('models');
  // A form without an `apiKey` field counts here too, since `field` then gives undefined.
  const open = BUILTIN_PRESETS.filter(({ id }) => !(field(id, 'apiKey') as { writeOnly?: boolean } | undefined)?.writeOnly);
  expect(open.map(({ id }) => id)).toEqual(['claude-oauth', 'codex-oauth']);
  // A field with a default may be left out.
  expect(preset('minimax').schema['required']).toEqual(['backend', 'loginMethod', 'apiKey']);
});

// A domain in the address decides first, then the wire shape, then the agent. `constructor` is a
// name that plain objects inherit, so it must not be found in the agent table.
test.for([
  [{ baseUrl: 'https://API.x.ai/v1', agent: 'claude' }, 'xai'],
  [{ baseUrl: '', wireShape: 'google-generative-ai', agent: 'codex' }, 'google'],
  [{ agent: 'codex' }, 'openai'],
  [{ baseUrl: 'https://proxy/openrouter.ai/api', agent: 'claude' }, 'openrouter'],
  [{ agent: 'pi' }, 'custom'],
  [{ agent: 'constructor' }, 'custom'],
] as const)('the vendor of %o is %s', ([use, expected]) => {
  expect(inferCredentialVendor(use)).toBe(expected);
});

test('the Anthropic form takes the key in the header that the endpoint or the owner wants', () => {
  expect(resolveAnthropicAuthMode({ baseUrl: 'https://api.minimaxi.com/anthropic' })).toBe('bearer');
  expect(resolveAnthropicAuthMode({ baseUrl: 'https://api.minimaxi.com/anthropic', authMode: 'x-api-key' })).toBe('x-api-key');
  expect(resolveAnthropicAuthMode({ baseUrl: 'https://api.deepseek.com/anthropic' })).toBe('x-api-key');
});
