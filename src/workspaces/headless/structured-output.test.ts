/*
 * Feeds hand-made adapter events to a fresh `HeadlessOutputAccumulator` and checks the blocks,
 * reply and metrics in its snapshots, during a run and after it, up to the size limits. The last
 * test takes raw lines through `parseHeadlessOutputText` instead, with small decoders that yield
 * the same kind of events.
 */
import { expect, test } from 'vitest';
import type { HeadlessOutputEvent } from '../cli-adapter.ts';
import { HeadlessOutputAccumulator, parseHeadlessOutputText } from './structured-output.ts';

/**
 * With `runStillActive` left at false, tools that still run come out as failed.
 */
function outputOf(events: HeadlessOutputEvent[], runStillActive = false) {
  const output = new HeadlessOutputAccumulator();
  output.add(events);
  return output.snapshot(runStillActive);
}

const delta = (text: string): HeadlessOutputEvent => ({ type: 'text', text, delta: true });
const text = (words: string): HeadlessOutputEvent => ({ type: 'text', text: words });
const start = (id: string, more = {}): HeadlessOutputEvent => ({ type: 'tool-start', id, name: 'read', ...more });
const finish = (id: string, more = {}): HeadlessOutputEvent => ({ type: 'tool-finish', id, ...more });
const tool = (id: string, status: string, more = {}) => ({ type: 'tool', id, name: 'read', status, ...more });
const CUT = '… (truncated)';

// Pieces keep their blanks, so 'One ', ' ' and 'two' join with two spaces; whole texts are trimmed
// before the comparison with the last block, so 'Second\n' adds none. A second start builds on the
// old block, which is why tool a runs again with its earlier output.
test.for<[string, HeadlessOutputEvent[], string | null, object[]]>([
  ['pieces of a text', [delta('One '), delta(''), delta(' '), delta('two')], 'One  two', [{ type: 'text', text: 'One  two' }]],
  [
    'whole texts, told again at the end',
    [text(' First '), text('Second'), text('Second\n'), text(' ')],
    'Second',
    [
      { type: 'text', text: 'First' },
      { type: 'text', text: 'Second' },
    ],
  ],
  [
    'a text that goes on behind a tool',
    [delta('Before'), start('a', { input: { path: 'x' } }), finish('a', { output: 'found' }), delta('after')],
    'after',
    [{ type: 'text', text: 'Before' }, tool('a', 'completed', { input: { path: 'x' }, output: 'found' }), { type: 'text', text: 'after' }],
  ],
  [
    'a tool told about twice, one that failed and one never started',
    [start('a', { input: 1 }), finish('a', { output: 2 }), start('a', { name: '' }), finish('b', { isError: true })],
    null,
    [
      { type: 'tool', id: 'a', name: 'Tool', status: 'running', input: 1, output: 2 },
      { type: 'tool', id: 'b', name: 'Tool', status: 'failed' },
    ],
  ],
  [
    'errors',
    [
      { type: 'error', message: ' no ' },
      { type: 'error', message: 'no' },
      { type: 'error', message: ' ' },
    ],
    null,
    [{ type: 'error', message: 'no' }],
  ],
])('%s', ([, events, assistantText, blocks]) => {
  expect(outputOf(events, true)).toMatchObject({ assistantText, blocks });
});

test('a tool that never finished has failed once the run is over', () => {
  const output = new HeadlessOutputAccumulator();
  output.add([start('a')]);
  const before = output.snapshot(true);
  expect(output.snapshot()).toEqual({
    schemaVersion: 1,
    assistantText: null,
    blocks: [tool('a', 'failed')],
    metrics: { textBlocks: 0, toolCalls: 1, toolFailures: 1 },
    truncated: false,
  });
  output.add([finish('a')]);
  // Finishing the tool puts a new block object in the accumulator, so the one that `before` holds
  // still says running.
  expect(before.blocks).toEqual([tool('a', 'running')]);
});

test('whatever an agent says, only so much is kept', () => {
  const long = 'x'.repeat(70_000);
  const kept = `${long.slice(0, 65_536)}\n${CUT}`;
  // Adding 'more' to the cut text clips it at the same 65,536 characters again, so the notice
  // appears once.
  expect(outputOf([delta(long), delta('more')])).toMatchObject({ assistantText: kept, blocks: [{ text: kept }] });

  const many = Array.from({ length: 301 }, (_, index) => start(String(index)));
  // Tool 300 finds no room, so its finish is dropped too. 'Done' takes the last place from tool
  // 299, which leaves tools 0 to 298, none of them finished.
  const full = outputOf([...many, finish('299'), finish('300'), text('Done')]);
  expect(full).toMatchObject({ truncated: true, assistantText: 'Done', metrics: { textBlocks: 1, toolCalls: 299, toolFailures: 299 } });
  // 'All ' displaces tool 299 together with its index; otherwise the late finish would overwrite
  // the reply. The error then takes that same place, but `assistantText` is held apart from the
  // blocks.
  const ending = outputOf([...many, delta('All '), delta('done'), finish('299'), { type: 'error', message: 'Out of credit' }]);
  expect(ending.assistantText).toBe('All done');
  expect(ending.blocks).toHaveLength(300);
  expect(ending.blocks.at(-1)).toEqual({ type: 'error', message: 'Out of credit' });

  // Parsing copes with this depth, while `JSON.stringify` in `boundedValue` throws on it.
  const deep: unknown = JSON.parse('['.repeat(100_000) + ']'.repeat(100_000));
  const [fits, large, words, nested] = outputOf([
    start('a', { input: ['x'.repeat(8188)] }),
    start('b', { input: ['x'.repeat(8189)] }),
    start('c', { input: 'x'.repeat(9000) }),
    start('d', { input: deep }),
    start('b'),
    finish('b'),
  ]).blocks;
  // Two brackets and two quotes count as well: 8188 + 4 is exactly 8192.
  expect(fits).toMatchObject({ input: ['x'.repeat(8188)] });
  // At 8193 characters only the closing bracket is lost. The second start and the finish of b
  // bring no input, so the cut one stays.
  expect(large).toMatchObject({ input: `["${'x'.repeat(8189)}"${CUT}`, status: 'completed' });
  expect(words).toMatchObject({ input: `${'x'.repeat(8192)}\n${CUT}` });
  expect(nested).toMatchObject({ input: '(nested too deeply to be shown)' });
});

test('the raw output of a run tells the same', () => {
  const decoders = {
    extractHeadlessOutputEvents: (line: string) => (line.startsWith('tool ') ? [start(line.slice(5))] : []),
    extractHeadlessAssistantText: (line: string) => (line.startsWith('says ') ? line.slice(5) : undefined),
  };
  const source = { text: '\r\n  tool a\r\nsays yes\nnoise', decoders, sourceTruncated: true };
  // The line 'noise' yields an empty reply, which leaves 'yes' in place.
  expect(parseHeadlessOutputText(source)).toMatchObject({ assistantText: 'yes', blocks: [tool('a', 'failed')], truncated: true });
  expect(parseHeadlessOutputText({ text: 'says yes' })).toMatchObject({ assistantText: null, blocks: [], truncated: false });
});
