// What a recorded run has printed, read from its logs.
import { open } from 'node:fs/promises';
import { errorCode } from '@corvask/base/error-code.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { headlessLogPaths } from './task-registry.ts';
import { parseHeadlessOutputText, type HeadlessStructuredOutput } from './structured-output.ts';
import { readStructuredOutput } from './turn-reply.ts';

const PARSED_BYTES = 2 * 1024 * 1024;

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
  isRunning,
  decoders = {},
  tailBytes,
}: {
  logsDir: string;
  taskId: string;
  isRunning: boolean;
  decoders?: Pick<CliAdapter, 'extractHeadlessOutputEvents' | 'extractHeadlessAssistantText'> | undefined;
  tailBytes: number;
}): Promise<{ structured: HeadlessStructuredOutput; stdout: LogTail | null; stderr: LogTail | null }> {
  const files = headlessLogPaths(logsDir, taskId);
  const parseOutput = async () => {
    const log = await readTail(files.stdout, PARSED_BYTES);
    return parseHeadlessOutputText({
      text: log?.text ?? '',
      decoders,
      sourceTruncated: log?.truncated ?? false,
      runStillActive: isRunning,
    });
  };
  const [stored, stdout, stderr] = await Promise.all([
    readStructuredOutput(files.structured),
    readTail(files.stdout, tailBytes),
    readTail(files.stderr, tailBytes),
  ]);
  return { structured: stored ?? (await parseOutput()), stdout, stderr };
}
