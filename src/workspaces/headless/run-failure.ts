import { open } from 'node:fs/promises';
import { isProviderTrouble } from '@corvask/base/plain-words.ts';
import { redact } from '@corvask/base/redact.ts';
import stripAnsi from 'strip-ansi';
import type { ProgramMisfit } from '../launch/program-fit.ts';
import type { HeadlessStructuredOutput } from './structured-output.ts';
import type { HeadlessCompletion } from './task-registry.ts';

const maxStderrBytes = 16_384;
const maxSummaryLength = 2000;

/** A task record or the result of a run, with what is known about its end. */
export interface HeadlessOutcome extends Pick<
  HeadlessCompletion,
  'interruptionReason' | 'processStarted' | 'error' | 'killed' | 'signal' | 'exitCode'
> {
  status: string;
  structured?: Pick<HeadlessStructuredOutput, 'blocks'> | null | undefined;
  stderrTail?: string | undefined;
  misfit?: ProgramMisfit | undefined;
}

/** The reason of runs that the runtime has ended since it stops itself. */
export const RUNTIME_STOP = 'plugin-shutdown';

/** Whether a run was cut off by the end of the runtime. One that had no time to give a reason gives none. */
export const endedWithRuntime = ({ status, interruptionReason = RUNTIME_STOP }: HeadlessOutcome): boolean =>
  status === 'interrupted' && interruptionReason === RUNTIME_STOP;

/** Whether a run without an answer may have done a part of its work, such as an order. One that was cut off with the runtime can't tell. */
export const mayHaveActed = (task: HeadlessOutcome & Pick<HeadlessCompletion, 'output'>): boolean =>
  endedWithRuntime(task) || Boolean(task.output?.toolCalls);

/** Whether an agent has neither said nor done anything, though its run ended well: models give an empty answer now and then. */
export const wasIdle = ({ status, output }: Pick<HeadlessOutcome, 'status'> & Pick<HeadlessCompletion, 'output'>): boolean =>
  status === 'done' && output?.blockCount === 0 && !output.hasAssistantReply;

/** Whether an agent has done what it was asked for, as far as its end tells. */
export const endedWell = (task: Parameters<typeof wasIdle>[0]): boolean => task.status === 'done' && !wasIdle(task);

/** Why a run failed or was interrupted, in one short text without keys; undefined for any other status. */
export function headlessFailureSummary(outcome: HeadlessOutcome): string | undefined {
  if (outcome.status !== 'failed' && outcome.status !== 'interrupted') return undefined;
  if (outcome.interruptionReason) return redact(`Agent run interrupted: ${outcome.interruptionReason}.`);
  const message = [failureMessage(outcome), outcome.misfit?.advice].filter(Boolean).join('\n');
  return redact(stripAnsi(message).trim()).slice(-maxSummaryLength);
}

function failureMessage(outcome: HeadlessOutcome): string {
  const { status, structured, processStarted, error, killed, stderrTail, signal, exitCode, misfit } = outcome;
  if (processStarted === false && error) return error;
  if (killed) return 'Agent run was terminated by the timeout watchdog.';
  const ended = `Agent process terminated by signal ${signal}.`;
  if (signal === 'SIGKILL') return ended; // what it has printed before is about something else
  // An error that the agent went on talking after is not what ended it.
  const last = structured?.blocks.findLast(({ type }) => type !== 'tool');
  if (last?.type === 'error' && last.message) return last.message;
  if (error) return error;
  if (misfit?.problem === 'output' && exitCode === 0)
    return `${misfit.program} answered in a way that Brivora cannot read. It may have done its work: look before you try again.`;
  if (stderrTail?.trim()) return stderrTail.trim();
  if (signal) return ended;
  if (typeof exitCode === 'number') return `Agent process exited with code ${exitCode}.`;
  return status === 'interrupted' ? 'Agent run was interrupted.' : 'Agent run failed without a diagnostic message.';
}

/**
 * Whether its AI provider kept the agent from working, such as with a plan that is used up. Each program has its own words for that, and
 * others with each version. So any reason counts that a program gives for a run in which its agent said and did nothing: trying again does no
 * harm then. After the agent's first word or deed, only known words count.
 */
export function hasFailedAtProvider(outcome: HeadlessOutcome): boolean {
  const blocks = outcome.structured?.blocks ?? [];
  const last = blocks.findLast(({ type }) => type !== 'tool');
  if (last?.type !== 'error') return blocks.length === 0 && isProviderTrouble(headlessFailureSummary(outcome) ?? '');
  const hasWorked = blocks.some((block) => block.type === 'tool' || (block.type === 'text' && block.text !== last.message));
  return !hasWorked || isProviderTrouble(last.message);
}

/** The end of a run's stderr log as plain text without keys; undefined when it cannot be read. */
export async function readHeadlessStderr(path: string): Promise<{ stderrTail: string; stderrTruncated: boolean } | undefined> {
  try {
    await using file = await open(path);
    const { size } = await file.stat();
    // Some more than is given, so that a key or an escape sequence at the cut is seen whole.
    const start = Math.max(0, size - maxStderrBytes - 1024);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start);
    const text = Buffer.from(redact(stripAnsi(buffer.toString('utf8', 0, bytesRead))));
    return { stderrTail: text.subarray(-maxStderrBytes).toString(), stderrTruncated: size > maxStderrBytes };
  } catch {
    return undefined;
  }
}
