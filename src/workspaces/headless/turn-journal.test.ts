/*
 * Runs a scripted series of agent events through the output accumulator and the turn journal
 * together, then compares what reached the recorder. Offering a step only queues its records, so
 * the flush has to be awaited before the comparison.
 */
import { expect, test } from 'vitest';
import { HeadlessOutputAccumulator } from './structured-output.ts';
import { createHeadlessTurnJournal, headlessCompletionAssets } from './turn-journal.ts';

test('each step of a run becomes one event, in order', async () => {
  const recorded: unknown[] = [];
  const journal = createHeadlessTurnJournal({
    subject: { taskId: 'run-1' },
    record: async (type, payload) => {
      // Holds back only the first record, so later ones would overtake it if the journal did not
      // write them one at a time.
      if (recorded.length === 0) await new Promise(setImmediate);
      // Payload values are compared by position: the subject's task id comes first, then the
      // fields in the order in which the journal builds them.
      recorded.push([type.split('.').at(-1), ...Object.values(payload)]);
      return null;
    },
  });
  const output = new HeadlessOutputAccumulator();
  const step = (...events: Parameters<typeof output.add>[0]) => {
    output.add(events);
    journal.offer(output.nextStep(true));
  };
  step({ type: 'tool-start', id: 'a', name: 'read' });
  // A step without news must add no row.
  step();
  // The same reason three times gives one row, because the journal compares it with that of the
  // step before.
  for (let tries = 0; tries < 3; tries += 1) step({ type: 'waiting', reason: 'the AI provider is overloaded' });
  step({ type: 'tool-finish', id: 'a' }, { type: 'error', message: 'No' });
  step({ type: 'tool-start', id: 'b', name: 'write' }, { type: 'text', text: 'Go', delta: true });
  step({ type: 'text', text: 'od', delta: true });
  // Tool b never got its finish event, so the last step, taken without the flag, is expected to
  // report it as failed.
  output.setAssistantText('Good night');
  journal.offer(output.nextStep());
  await journal.flush();
  expect(recorded).toEqual([
    ['tool', 'run-1', 'a', 'read', 'running'],
    ['waiting', 'run-1', 'Waits: the AI provider is overloaded'],
    ['tool', 'run-1', 'a', 'read', 'completed'],
    ['error', 'run-1', 'No'],
    ['tool', 'run-1', 'b', 'write', 'running'],
    ['text', 'run-1', 'Go'],
    ['text', 'run-1', 'Good'],
    ['tool', 'run-1', 'b', 'write', 'failed'],
    ['text', 'run-1', 'Good night'],
  ]);
  expect(headlessCompletionAssets(output.snapshot())).toEqual({
    assistantText: 'Good night',
    metrics: { textBlocks: 1, toolCalls: 2, toolFailures: 1 },
    truncated: false,
  });
});
