/*
 * Runs both parsers over tables of sample data: single rows with the model they become, lists that
 * have to throw, and printed text with the models found in it. The last test feeds the line
 * patterns very long lines and limits the processor time they may take.
 */
import { expect, test } from 'vitest';
import { parseNativeModels, parseNativeModelText } from './native-model-rows.ts';

const notReasoning = { supported: false, mode: 'none', efforts: [] };

// The columns are the kind, the raw row, and the id, label and semantics expected. In the long
// `pi` row, `null` removes `off`, `minimal` and `low`, `medium` and `high` stay because the map
// doesn't mention them, `xhigh` is named and `max` is not, which leaves `medium`, `high`, `xhigh`.
test.for([
  [
    'claude',
    { value: 'a', displayName: 'A', supportsAdaptiveThinking: true },
    'a',
    'A',
    { reasoning: { supported: true, mode: 'adaptive' } },
  ],
  ['claude', { value: 'a', supportsEffort: false }, 'a', 'a', { reasoning: { efforts: [] } }],
  [
    'claude',
    { value: 'a', supportedEffortLevels: ['off', 'high', 'huge', 'high'] },
    'a',
    'a',
    { reasoning: { efforts: ['none', 'high'] } },
  ],
  ['claude', { value: 'a' }, 'a', 'a', undefined],
  ['codex', { model: 'a' }, 'a', 'a', { reasoning: {} }],
  [
    'codex',
    { model: 'a', supportedReasoningEfforts: [{ reasoningEffort: 'low' }, { reasoningEffort: 'high' }], defaultReasoningEffort: 'low' },
    'a',
    'a',
    { reasoning: { efforts: ['low', 'high'], defaultEffort: 'low' } },
  ],
  ['codex', { model: 'a', supportedReasoningEfforts: [], defaultReasoningEffort: 'low' }, 'a', 'a', { reasoning: { efforts: [] } }],
  [
    'opencode',
    {
      id: 'a',
      providerID: 'p',
      name: 'A',
      capabilities: { reasoning: false },
      variants: { high: {} },
      limit: { context: 1000, output: 0 },
    },
    'p/a',
    'A (p)',
    { contextWindow: 1000, reasoning: notReasoning },
  ],
  [
    'opencode',
    { id: 'a', providerID: 'p', capabilities: { reasoning: true }, variants: { high: {}, fast: {} } },
    'p/a',
    'p/a',
    { reasoning: { supported: true, efforts: ['high'] } },
  ],
  [
    'pi',
    { id: 'a', provider: 'p', reasoning: true, maxTokens: 5 },
    'p/a',
    'p/a',
    { maxOutputTokens: 5, reasoning: { supported: true, efforts: ['none', 'minimal', 'low', 'medium', 'high'] } },
  ],
  [
    'pi',
    { id: 'a', provider: 'p', reasoning: true, thinkingLevelMap: { off: null, minimal: null, low: null, xhigh: 'x' } },
    'p/a',
    'p/a',
    { reasoning: { supported: true, efforts: ['medium', 'high', 'xhigh'] } },
  ],
  ['omp', { id: 'a', provider: 'p', selector: 's', contextWindow: 1.5 }, 's', 's', undefined],
] as const)('a %s row %o', ([kind, row, id, label, semantics]) => {
  // An additional key would fail the comparison, so a row without expected semantics also proves
  // that none were made up.
  expect(parseNativeModels(kind, [row])).toEqual([{ id, label, ...(semantics && { semantics }) }]);
});

// These fail at different steps: no array, an item that is no object, an id of 513 characters that
// only the final schema refuses, one empty id that spoils a list with a good row, and a missing
// provider.
test.for([
  ['codex', {}],
  ['codex', ['text']],
  ['codex', [{ model: 'x'.repeat(513) }]],
  ['claude', [{ value: 'fine' }, { value: '' }]],
  ['pi', [{ id: 'a' }]],
] as const)('no %s list: %o', ([kind, list]) => {
  expect(() => parseNativeModels(kind, list)).toThrow();
});

// Models are written as `id=label`, and undefined means that parsing throws. Blank output is an
// empty list for `opencode`, while other text without a model is an error.
test.for([
  [
    'cursor',
    'Available models\r\n\r\n\u001b[1mauto - Auto (current, default)\u001b[0m\r\nx-1[fast] - X 1 - fast\r\n',
    ['auto=Auto', 'x-1[fast]=X 1 - fast'],
  ],
  ['grok', 'You are logged in.\n  * grok-4.6 (default)\n  - grok-4.5\n', ['grok-4.6=grok-4.6', 'grok-4.5=grok-4.5']],
  ['agy', 'gemini-3\tGemini 3 (default)\nother text\n', ['gemini-3=Gemini 3']],
  ['opencode', 'p/a\n{\n  "id": "a",\n  "providerID": "p"\n}\n', ['p/a=p/a']],
  ['opencode', '\n', []],
  ['opencode', '{\n "id": "a"', undefined],
  ['opencode', 'log in first', undefined],
  ['grok', 'log in first', undefined],
] as const)('text of %s: %j', ([kind, text, models]) => {
  const parse = () => parseNativeModelText(kind, text).map(({ id, label }) => `${id}=${label}`);
  if (models === undefined) expect(parse).toThrow();
  else expect(parse()).toEqual(models);
});

test.for(['cursor', 'grok', 'agy'])('a line of %s that never ends holds nobody up', (kind) => {
  // Each start leads a pattern, or the removal of escape codes, part of the way into a match
  // before the repeated piece begins.
  for (const start of ['a - b', '- a', 'a\tb', '\u001b[', '']) {
    for (const piece of [' ', ';', '\u001b', '\u001b]a', '(']) {
      const began = process.cpuUsage();
      // The three short lines at the end fit one kind each, so a model is found even when the long
      // line gives none.
      const text = `${start}${piece.repeat(100_000)}x\n- a\na - b\na\tb`;
      expect(parseNativeModelText(kind, text).length).toBeGreaterThan(0);
      // `cpuUsage` counts microseconds, so the limit is one second of computing; waiting on a busy
      // machine doesn't count.
      expect(process.cpuUsage(began).user / 1000, JSON.stringify([start, piece])).toBeLessThan(1000);
    }
  }
});
