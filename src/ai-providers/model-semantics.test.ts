import { expect, test } from 'vitest';
import { mergeModelSemantics, modelSupportsReasoning, resolveModelSemantics } from './model-semantics.ts';

test('a model is known by its exact id under its own vendor', () => {
  expect(resolveModelSemantics('anthropic', ' claude-opus-5 ')?.contextWindow).toBe(1_000_000);
  expect(resolveModelSemantics('openrouter', 'anthropic/claude-opus-5')).not.toBeNull();
  for (const [vendor, model] of [
    ['anthropic', 'Claude-Opus-5'],
    ['openrouter', 'claude-opus-5'],
    ['anthropic', 'constructor'],
    ['constructor', 'name'],
    ['', ''],
  ] as const) {
    expect(resolveModelSemantics(vendor, model)).toBeNull();
  }
});

test.for([
  [{ reasoning: { supported: true, mode: 'none' } }, false],
  [{ reasoning: { supported: false, mode: 'adaptive' } }, true],
  [{ reasoning: { supported: false } }, false],
  [{ contextWindow: 1000 }, null],
  [null, null],
] as const)('%o reasons: %s', ([semantics, expected]) => {
  expect(modelSupportsReasoning(semantics as never)).toBe(expected);
});

test.for([
  [
    'a live list knows that it does not reason',
    { contextWindow: 9, reasoning: { mode: 'adaptive' } },
    { reasoning: { supported: false } },
    { contextWindow: 9, reasoning: { supported: false, mode: 'none', efforts: [] } },
  ],
  [
    'a live list knows that it does reason',
    { reasoning: { mode: 'none', efforts: [] } },
    { reasoning: { supported: true } },
    { reasoning: { supported: true } },
  ],
  [
    'a default effort that is not offered any more',
    { reasoning: { mode: 'required', defaultEffort: 'high' } },
    { reasoning: { efforts: ['low'] } },
    { reasoning: { mode: 'required', efforts: ['low'] } },
  ],
  ['a live window', { contextWindow: 9, maxOutputTokens: 3 }, { contextWindow: 5 }, { contextWindow: 5, maxOutputTokens: 3 }],
  ['no published facts', undefined, { contextWindow: 5 }, { contextWindow: 5 }],
  ['published facts alone', { reasoning: { mode: 'none' } }, undefined, { reasoning: { mode: 'none', supported: false } }],
  ['no facts', undefined, undefined, undefined],
] as const)('merging facts: %s', ([, published, live, expected]) => {
  expect(mergeModelSemantics(published as never, live as never)).toEqual(expected);
});
