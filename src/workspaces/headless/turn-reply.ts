import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { projectTurnProgress, type HeadlessTurnProgress } from './run-progress.ts';
import type { HeadlessStructuredOutput } from './structured-output.ts';

/** Of a turn; null when there is none that can be used. */
export async function readStructuredOutput(path: string): Promise<HeadlessStructuredOutput | null> {
  const stored = await loadJsonFile(path).catch(() => undefined);
  const isUsable = isRecord(stored) && stored['schemaVersion'] === 1 && Array.isArray(stored['blocks']);
  return isUsable ? (stored as unknown as HeadlessStructuredOutput) : null;
}

/** What is shown of a turn beside others: its reply, and its last steps in short. */
export interface TurnReply {
  assistantText: string | null;
  progress: HeadlessTurnProgress | undefined;
}

export async function readTurnReply(path: string): Promise<TurnReply> {
  const output = await readStructuredOutput(path);
  return { assistantText: output?.assistantText ?? null, progress: output ? projectTurnProgress(output) : undefined };
}
