/*
 * Runs the model lists of several agent CLIs through their readers and expects one common shape of
 * id, label and optional semantics. Structured rows go through `lists`, printed output through
 * `texts`, and opencode appears in both because its reader is tested at each stage. The later
 * tables cover input that must be rejected and lines built to be slow to match.
 */
import { expect, test } from 'vitest';
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import { agyModels } from './agy-models.ts';
import { readClaudeModels } from './claude-models.ts';
import { readCodexModels } from './codex-models.ts';
import { cursorModels } from './cursor-models.ts';
import { grokModels } from './grok-models.ts';
import { readOmpModels } from './omp-models.ts';
import { opencodeModels, readOpencodeModels } from './opencode-models.ts';
import { readPiModels } from './pi-models.ts';

const lists = { claude: readClaudeModels, codex: readCodexModels, opencode: readOpencodeModels, pi: readPiModels, omp: readOmpModels };
const texts = { cursor: cursorModels, grok: grokModels, agy: agyModels, opencode: opencodeModels };
const readText = (kind: keyof typeof texts, text: string): DiscoveredModel[] => texts[kind].createQuery().parse!(text);

const notReasoning = { supported: false, mode: 'none', efforts: [] };

// In the third claude row 'off' becomes 'none', while the unknown 'huge' and the second 'high' are
// dropped. A pi level mapped to null is removed and a mapped 'xhigh' is added, which leaves
// medium, high and xhigh. Sizes that are no token counts, such as 0 or 1.5, are left out.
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
  expect(lists[kind]([row])).toEqual([{ id, label, ...(semantics && { semantics }) }]);
});

// One bad row rejects the whole list, even beside a 'fine' one.
test.for([
  ['codex', {}],
  ['codex', ['text']],
  ['codex', [{ model: 'x'.repeat(513) }]],
  ['claude', [{ value: 'fine' }, { value: '' }]],
  ['pi', [{ id: 'a' }]],
] as const)('no %s list: %o', ([kind, list]) => {
  expect(() => lists[kind](list)).toThrow();
});

// Models that are undefined mean that parsing must throw. An empty opencode answer is an empty
// list, but text without a model line is an error. Only the first ' - ' of a cursor line divides
// id from label, so 'X 1 - fast' stays whole.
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
  const parse = () => readText(kind, text).map(({ id, label }) => `${id}=${label}`);
  if (models === undefined) expect(parse).toThrow();
  else expect(parse()).toEqual(models);
});

// Guards against patterns whose time grows with the square of the line length. Each of the 25
// texts per program repeats a piece 100,000 times.
test.for(['cursor', 'grok', 'agy'] as const)('a line of %s that never ends holds nobody up', (kind) => {
  for (const start of ['a - b', '- a', 'a\tb', '\u001b[', '']) {
    for (const piece of [' ', ';', '\u001b', '\u001b]a', '(']) {
      const began = process.cpuUsage();
      // The short last lines hold a model in each program's form, so a parser must also get past
      // the long line.
      const text = `${start}${piece.repeat(100_000)}x\n- a\na - b\na\tb`;
      expect(readText(kind, text).length).toBeGreaterThan(0);
      // `cpuUsage` counts microseconds, so the limit is one second of user time, which waiting for
      // other processes does not use up.
      expect(process.cpuUsage(began).user / 1000, JSON.stringify([start, piece])).toBeLessThan(1000);
    }
  }
});
