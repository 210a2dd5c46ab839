// What a recorded run has printed, read from its logs.
import { createReadStream } from 'node:fs';
import { open } from 'node:fs/promises';
import { systemClock } from '@corvask/base/clock.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { RAW_LOG_MAX_BYTES } from './stream-recorder.ts';
import { RunOutput } from './run-output.ts';
import { headlessLogPaths, type HeadlessTaskRecord } from './task-registry.ts';
import { parseHeadlessOutputText, type HeadlessStructuredOutput } from './structured-output.ts';
import { readStructuredOutput } from './turn-reply.ts';

const STRUCTURED_TAIL_BYTES = 2 * 1024 * 1024;

export interface LogTail {
  text: string;
  /** Of the whole log. */
  sizeBytes: number;
  truncated: boolean;
}

/** Null when there is no such log. */
async function readTail(path: string, maxBytes: number): Promise<LogTail | null> {
  try {
    await using file = await open(path);
    const { size: sizeBytes } = await file.stat();
    const length = Math.min(sizeBytes, maxBytes);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, sizeBytes - length);
    return { text: buffer.toString('utf8', 0, bytesRead), sizeBytes, truncated: sizeBytes > maxBytes };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

/** What an agent has said and done so far, and the ends of its logs. `decoders` are those of its adapter. */
export async function readStoredOutput({
  logsDir,
  taskId,
  liveOutput,
  decoders = {},
  tailBytes,
}: {
  logsDir: string;
  taskId: string;
  /** Of a run that goes on. */
  liveOutput?: HeadlessStructuredOutput | undefined;
  decoders?: Pick<CliAdapter, 'extractHeadlessOutputEvents' | 'extractHeadlessAssistantText'> | undefined;
  tailBytes: number;
}): Promise<{ structured: HeadlessStructuredOutput; stdout: LogTail | null; stderr: LogTail | null }> {
  const files = headlessLogPaths(logsDir, taskId);
  const parseOutput = async () => {
    const log = await readTail(files.stdout, STRUCTURED_TAIL_BYTES);
    return parseHeadlessOutputText({ text: log?.text ?? '', decoders, sourceTruncated: log?.truncated ?? false });
  };
  const [stored, stdout, stderr] = await Promise.all([
    liveOutput ?? readStructuredOutput(files.structured),
    readTail(files.stdout, tailBytes),
    readTail(files.stderr, tailBytes),
  ]);
  return { structured: stored ?? (await parseOutput()), stdout, stderr };
}

/**
 * Makes the output of a run that a crash has cut off again from its log: its file is written at the end, and the log at once. To be called
 * before the run counts as over, so that a further crash repeats it. Never fails.
 */
export async function restoreOutput(
  { logsDir, adapters, log }: { logsDir: string; adapters: Pick<AdapterRegistry, 'get'>; log: StructuredLogger },
  { taskId, agent }: Pick<HeadlessTaskRecord, 'taskId' | 'agent'>,
): Promise<void> {
  const { stdout, structured } = headlessLogPaths(logsDir, taskId);
  const decoders = adapters.get(agent);
  try {
    if (decoders === undefined) return;
    const output = new RunOutput({ decoders, clock: systemClock, log });
    let logBytes = 0;
    for await (const bytes of createReadStream(stdout) as AsyncIterable<Buffer>) {
      logBytes += bytes.length;
      output.stdout(bytes);
    }
    const restored = (await output.finish()).structured;
    const isCut = logBytes > RAW_LOG_MAX_BYTES; // of what came then, the log has only the agent's words
    await writeJson(structured, { ...restored, truncated: restored.truncated || isCut }, { mode: 0o600 });
  } catch (err) {
    if (errorCode(err) !== 'ENOENT') log.warn('headless.output_not_restored', { taskId, err });
  }
}
