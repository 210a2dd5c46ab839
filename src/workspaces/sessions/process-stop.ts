import { CodedError, errorMessage } from '@corvask/base/error-code.ts';
import { processStartedAt } from '@corvask/base/process-identity.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';

/** An agent's process, or something that it started, could not be ended. */
export class SessionTerminationError extends CodedError<'termination_unconfirmed'> {
  override name = 'SessionTerminationError';
  /** Tries again. */
  readonly retry: () => Promise<void>;
  constructor(message: string, retry: () => Promise<void>, options?: ErrorOptions) {
    super('termination_unconfirmed', message, options);
    this.retry = retry;
  }
}

/** Runs `stop`, which ends an agent with all that it started. Throws a `SessionTerminationError` when it fails: they may still run. */
export async function endProcesses(stop: () => Promise<void>): Promise<void> {
  await stop().catch((cause: unknown) => {
    throw new SessionTerminationError(errorMessage(cause), stop, { cause });
  });
}

/**
 * Gives the way to end a process with all that it started; to be asked for while the process runs, so that its id still
 * stands for it later. Calls at once share one attempt, and a later one also ends what outlived its parent.
 */
export function sessionProcessStop(pid: number, graceMs: number, mark?: string): () => Promise<void> {
  const startTimes = new Map<number, number>();
  try {
    // 0 is no process's start time: what has the id of one that is already gone is not ours.
    if (process.platform !== 'win32') startTimes.set(pid, processStartedAt(pid) ?? 0);
  } catch {
    // Too many open files hide the start time. The process runs, so its id alone says that it is ours.
  }
  let running: Promise<void> | undefined;
  return () => {
    running ??= terminateProcessTree(pid, { graceMs, startTimes, ...(mark !== undefined && { mark }) }).finally(() => {
      running = undefined;
    });
    return running;
  };
}
