// What an agent does in a headless run, as events of the activity journal: one for each new or changed block of its output.
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { ActivityPayload, ActivityRecorder } from '../agent-runtime-log.ts';
import { projectTurnProgress, type HeadlessTurnProgress } from './run-progress.ts';
import type { HeadlessStructuredOutput } from './structured-output.ts';

type Block = HeadlessTurnProgress['blocks'][number];

export function createHeadlessTurnJournal({
  subject,
  record,
}: {
  /** Begins the payload of every event: who runs, and where. */
  subject: ActivityPayload;
  record: ActivityRecorder['record'];
}) {
  const records = new WriteQueue();
  let known = new Set<string>();
  let reply: string | null = null;
  return {
    /** Takes the output so far, each time that it has changed. */
    offer(output: HeadlessStructuredOutput): void {
      const { blocks, assistantText } = projectTurnProgress(output);
      const current = new Map(blocks.map((block) => [keyOf(block), block]));
      const events = [...current].filter(([key]) => !known.has(key)).map(([, block]) => eventOf(block));
      known = new Set(current.keys());
      // Not every agent tells its reply block by block.
      if (assistantText && assistantText !== reply && !events.some(({ type }) => type === 'runtime.turn.text')) {
        events.push(eventOf({ type: 'text', text: assistantText }));
      }
      reply = assistantText || reply;
      for (const { type, fields } of events) void records.run(() => record(type, { ...subject, ...fields }));
    },
    /** Settles once everything offered so far is recorded. */
    flush: (): Promise<void> => records.idle(),
  };
}

/** A tool is told once when it starts and once when it ends. */
const keyOf = (block: Block): string =>
  block.type === 'tool' ? `tool:${block.id}:${block.status}` : block.type === 'text' ? `text:${block.text}` : `error:${block.message}`;

function eventOf(block: Block): { type: string; fields: ActivityPayload } {
  if (block.type === 'text') return { type: 'runtime.turn.text', fields: { text: block.text } };
  if (block.type === 'error') return { type: 'runtime.turn.error', fields: { message: block.message } };
  return { type: 'runtime.turn.tool', fields: { toolId: block.id, toolName: block.name, toolStatus: block.status } };
}

/** What the event of a run's end tells of its output. */
export function headlessCompletionAssets(output: HeadlessStructuredOutput) {
  const { assistantText, metrics } = projectTurnProgress(output);
  return { ...(assistantText && { assistantText }), metrics, truncated: output.truncated };
}
