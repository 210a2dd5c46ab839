import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { projectTurnProgress, type HeadlessTurnProgress } from './run-progress.ts';
import type { HeadlessStructuredOutput } from './structured-output.ts';

/** The stored output of a turn; null when it is missing or invalid. */
export async function readStructuredOutput(path: string): Promise<HeadlessStructuredOutput | null> {
  const stored = await loadJsonFile(path).catch(() => undefined);
  const isUsable = isRecord(stored) && stored['schemaVersion'] === 1 && Array.isArray(stored['blocks']);
  return isUsable ? (stored as unknown as HeadlessStructuredOutput) : null;
}

/** The reply of a turn and its last steps in short, for a list of turns. */
export interface TurnReply {
  assistantText: string | null;
  progress: HeadlessTurnProgress | undefined;
}

export async function readTurnReply(path: string): Promise<TurnReply> {
  const output = await readStructuredOutput(path);
  return { assistantText: output?.assistantText ?? null, progress: output ? projectTurnProgress(output) : undefined };
}
