import type { Clock } from '@corvask/base/clock.ts';
import { endProcesses } from '../sessions/process-stop.ts';

/** What ends an agent before it ends by itself. */
export interface RunLimits {
  /** Without it, the agent takes as long as it takes. */
  timeoutMs?: number | undefined;
  /** Stops the agent; a text as its reason goes into the result. */
  signal?: AbortSignal | undefined;
}

export interface SupervisedProcess<End> {
  exited: Promise<unknown>;
  /** Settles when nothing more comes from the process. */
  ended: Promise<End>;
  /** Ends it with all that it started; may be called again after it has failed. */
  stop: () => Promise<void>;
  /** Reports that the process exists. */
  announce: () => void;
}

export interface RunInterruption {
  /** It took too long. */
  killed: boolean;
  interruptionReason?: string;
}

/** Waits for the end of a process. Throws a `SessionTerminationError` when it cannot be ended; after any other error it is gone. */
export async function supervise<End extends { signal: unknown }>(
  { exited, ended, stop, announce }: SupervisedProcess<End>,
  { timeoutMs, signal, clock }: RunLimits & { clock: Clock },
): Promise<End & RunInterruption> {
  const unstoppable = Promise.withResolvers<never>();
  let stopping: Promise<void> | undefined;
  const terminate = () => {
    stopping ??= endProcesses(stop);
    stopping.catch(unstoppable.reject);
  };
  const interruption: RunInterruption = { killed: false };
  const interrupt = () => {
    interruption.interruptionReason = typeof signal?.reason === 'string' ? signal.reason : 'interrupted';
    terminate();
  };
  const limit = () => {
    interruption.killed = true;
    terminate();
  };
  const cancelLimit = timeoutMs === undefined ? () => undefined : clock.after(timeoutMs, limit);
  exited.then(cancelLimit, cancelLimit);
  signal?.addEventListener('abort', interrupt, { once: true });
  try {
    announce();
    const end = await Promise.race([ended, unstoppable.promise]);
    // The killed process may have been a launcher, whose agent would work on beside the next one.
    if (end.signal !== null) terminate();
    await stopping;
    return { ...end, ...interruption };
  } catch (error) {
    terminate();
    await stopping; // that it cannot be ended counts before anything else
    throw error;
  } finally {
    signal?.removeEventListener('abort', interrupt);
    cancelLimit();
  }
}
