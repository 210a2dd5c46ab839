// What an agent does in a headless run, as events of the activity journal: one for each new or changed block of its output.
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { ActivityPayload, ActivityRecorder } from '../activity-journal.ts';
import { clipBlock, clipReply, MAX_PROGRESS_BLOCKS, type HeadlessTurnProgress } from './run-progress.ts';
import type { HeadlessStructuredOutput, RunStep } from './structured-output.ts';

type Block = HeadlessTurnProgress['blocks'][number];

export function createHeadlessTurnJournal({
  subject,
  record,
}: {
  /** The first fields of every payload: the Session and its workspace. */
  subject: ActivityPayload;
  record: ActivityRecorder['record'];
}) {
  const records = new WriteQueue();
  /** The keys of the latest blocks, which are not recorded twice. */
  const recordedKeys = new Set<string>();
  let reply: string | null = null;
  let waitsFor: string | undefined;
  return {
    /** Takes each step of the run. */
    offer(step: Pick<RunStep, 'changedBlocks' | 'assistantText' | 'waitsFor'>): void {
      const events: { type: string; fields: ActivityPayload }[] = [];
      for (const block of step.changedBlocks.map(clipBlock)) {
        const key = keyOf(block);
        if (!recordedKeys.has(key)) events.push(eventOf(block));
        recordedKeys.add(key);
      }
      forgetOldest(recordedKeys, MAX_PROGRESS_BLOCKS);
      const assistantText = clipReply(step.assistantText);
      // Some agents give their reply only as a whole.
      if (assistantText && assistantText !== reply && !events.some(({ type }) => type === 'runtime.turn.text')) {
        events.push(eventOf({ type: 'text', text: assistantText }));
      }
      reply = assistantText || reply;
      if (step.waitsFor !== undefined && step.waitsFor !== waitsFor) {
        events.push({ type: 'runtime.turn.waiting', fields: { text: `Waits: ${step.waitsFor}` } });
      }
      waitsFor = step.waitsFor;
      for (const { type, fields } of events) void records.run(() => record(type, { ...subject, ...fields }));
    },
    /** Settles once everything offered so far is recorded. */
    flush: (): Promise<void> => records.idle(),
  };
}

/** A tool has two events: its start and its end. */
const keyOf = (block: Block): string =>
  block.type === 'tool' ? `tool:${block.id}:${block.status}` : block.type === 'text' ? `text:${block.text}` : `error:${block.message}`;

function eventOf(block: Block): { type: string; fields: ActivityPayload } {
  if (block.type === 'text') return { type: 'runtime.turn.text', fields: { text: block.text } };
  if (block.type === 'error') return { type: 'runtime.turn.error', fields: { message: block.message } };
  return { type: 'runtime.turn.tool', fields: { toolId: block.id, toolName: block.name, toolStatus: block.status } };
}

/** The output of a run in the event of its end. */
export function headlessCompletionAssets(output: HeadlessStructuredOutput) {
  const { metrics } = output;
  const assistantText = clipReply(output.assistantText);
  return { ...(assistantText && { assistantText }), metrics, truncated: output.truncated };
}
