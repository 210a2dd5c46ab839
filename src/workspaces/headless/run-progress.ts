import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { redact } from '@corvask/base/redact.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { ErrorBlock, HeadlessStructuredOutput, OutputBlock, TextBlock, ToolBlock } from './structured-output.ts';

export const HEADLESS_PROGRESS_DEBOUNCE_MS = 1000;
export const MAX_PROGRESS_BLOCKS = 40;
export const MAX_PROGRESS_PAYLOAD_BYTES = 32_768;
export const MAX_PROGRESS_ASSISTANT_BYTES = 4096;
export const MAX_PROGRESS_TEXT_BYTES = 4096;
export const MAX_PROGRESS_ERROR_BYTES = 1024;
export const MAX_PROGRESS_LABEL_BYTES = 256;
export const CLIPPED_SUFFIX = '…';

/** The bounded part of a run's output that is stored and shown while the run goes on; without the input and output of tools. */
export interface HeadlessTurnProgress {
  updatedAt: number;
  assistantText: string | null;
  blocks: (TextBlock | ErrorBlock | Omit<ToolBlock, 'input' | 'output'>)[];
  metrics: HeadlessStructuredOutput['metrics'];
}

/** Cuts a text to a number of bytes without splitting a character, and marks the cut. */
export function clipUtf8(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text.slice(0, maxBytes + 1)); // each character takes a byte at least
  if (bytes.length <= maxBytes) return text;
  let end = Math.max(0, maxBytes - Buffer.byteLength(CLIPPED_SUFFIX));
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end -= 1;
  return bytes.toString('utf8', 0, end) + CLIPPED_SUFFIX;
}

export function projectTurnProgress(output: HeadlessStructuredOutput, updatedAt: number = Date.now()): HeadlessTurnProgress {
  const { metrics } = output;
  const progress: HeadlessTurnProgress = { updatedAt, assistantText: clipReply(output.assistantText), blocks: [], metrics };
  let room = MAX_PROGRESS_PAYLOAD_BYTES - Buffer.byteLength(JSON.stringify(progress));
  for (const block of output.blocks.slice(-MAX_PROGRESS_BLOCKS).map(clipBlock).toReversed()) {
    room -= Buffer.byteLength(JSON.stringify(block)) + 1;
    if (room < 0) break;
    progress.blocks.unshift(block);
  }
  return progress;
}

export const clipReply = (text: string | null): string | null => (text === null ? null : clipUtf8(text, MAX_PROGRESS_ASSISTANT_BYTES));

export function clipBlock(block: OutputBlock): HeadlessTurnProgress['blocks'][number] {
  if (block.type === 'text') return { type: 'text', text: clipUtf8(block.text, MAX_PROGRESS_TEXT_BYTES) };
  // Refused requests like to quote the key that they were made with.
  if (block.type === 'error') return { type: 'error', message: clipUtf8(redact(block.message), MAX_PROGRESS_ERROR_BYTES) };
  const { type, id, name, status } = block;
  return { type, id: clipUtf8(id, MAX_PROGRESS_LABEL_BYTES), name: clipUtf8(name, MAX_PROGRESS_LABEL_BYTES), status };
}

/** Equal for payloads that differ only in their time. */
export const progressFingerprint = ({ assistantText, blocks, metrics }: HeadlessTurnProgress): string =>
  JSON.stringify({ assistantText, blocks, metrics });

export const progressChanged = (previous: HeadlessTurnProgress | undefined, next: HeadlessTurnProgress): boolean =>
  previous === undefined || progressFingerprint(previous) !== progressFingerprint(next);

/**
 * Publishes one run's progress: the first payload at once, then the newest one at most every `debounceMs`, one publish
 * at a time. A publish that fails is forgotten; the same payload may then go out again.
 */
export function createProgressPublisher({
  publish,
  debounceMs = HEADLESS_PROGRESS_DEBOUNCE_MS,
  clock = systemClock,
}: {
  publish: (progress: HeadlessTurnProgress) => Promise<unknown>;
  debounceMs?: number;
  clock?: Clock;
}) {
  const publishes = new WriteQueue();
  let latest: (() => HeadlessTurnProgress) | undefined;
  let queued: string | undefined;
  let cancelTimer: (() => void) | undefined;

  const queueLatest = () => {
    cancelTimer = undefined;
    if (latest === undefined) return;
    const progress = latest();
    const fingerprint = progressFingerprint(progress);
    if (fingerprint === queued) return;
    queued = fingerprint;
    publishes
      .run(() => publish(progress))
      .catch(() => {
        if (queued === fingerprint) queued = undefined;
      });
  };

  return {
    /** Gets a function that makes the newest payload, and is called only when that is published. */
    offer(progress: () => HeadlessTurnProgress): void {
      const first = latest === undefined;
      latest = progress;
      if (first) queueLatest();
      else cancelTimer ??= clock.after(debounceMs, queueLatest);
    },
    /** Settles once all payloads were published or have failed. Never rejects. */
    async flush(): Promise<void> {
      cancelTimer?.();
      queueLatest();
      await publishes.idle();
    },
  };
}
