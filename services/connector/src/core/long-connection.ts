import { pause, systemClock, type Clock } from '@corvask/base/clock.ts';
import type { AdapterHealthTracker } from './adapter-health.ts';

export const DEFAULT_CONNECTION_ATTEMPT_TIMEOUT_MS = 30_000;
export const DEFAULT_CONNECTION_RETRY_DELAY_MS = 5000;
export const MAX_CONNECTION_RETRY_DELAY_MS = 60_000;
const DISCONNECT_LIMIT_MS = 10_000;
const retryJitterRatio = 0.2;

export interface LongConnection {
  label: string;
  health: AdapterHealthTracker;
  /** Ends the supervision. A session has to end by itself then. */
  signal: AbortSignal;
  /** Settles when the session ends. Calls `up` once it has come up, so that the next attempt after it comes soon. */
  runSession: (up: () => void) => Promise<void>;
  /** Called with the reason when a session has ended by itself. */
  onFailure?: (reason: unknown) => void;
  disconnect: () => Promise<void> | void;
  retryDelayMs?: number;
  maxRetryDelayMs?: number;
  /**
   * How long it has to last for that: platforms count logins. They also end connections now and then, so one that has lasted this long is
   * followed by the next at once, without a warning in the health record.
   */
  steadyMs?: number;
  clock?: Clock;
  /** From 0 up to 1. */
  random?: () => number;
  log?: (line: string) => void;
}

/** Keeps a platform's long connection up, one session after another, with longer pauses while none comes up. Never fails. */
export async function superviseLongConnection(connection: LongConnection): Promise<void> {
  const { label, health, signal, runSession, onFailure, disconnect } = connection;
  const { clock = systemClock, random = Math.random, log = console.warn } = connection;
  const { retryDelayMs = DEFAULT_CONNECTION_RETRY_DELAY_MS, maxRetryDelayMs = MAX_CONNECTION_RETRY_DELAY_MS, steadyMs = 0 } = connection;
  let failures = 0;
  while (!signal.aborted) {
    let upSince = Infinity;
    const up = () => {
      upSince = clock.elapsed();
    };
    health.attempt();
    const failure = await (async () => runSession(up))().then(
      () => new Error(`${label} session ended`),
      (error: unknown) => error,
    );
    if (signal.aborted) return;
    const hasLasted = clock.elapsed() - upSince >= steadyMs;
    if (hasLasted) failures = 0;
    if (hasLasted && steadyMs > 0) continue;
    failures += 1;
    health.degraded(failure);
    onFailure?.(failure);
    log(`[connector] ${label} session failed: ${health.describe(failure)}`);
    // The session is over, so its connection is closed in any state, even when its client still waits for the platform.
    const disconnected = (async () => disconnect())().catch(() => undefined);
    await Promise.race([disconnected, pause(DISCONNECT_LIMIT_MS, clock, signal)]);
    if (signal.aborted) return;
    const delay = Math.min(retryDelayMs * 2 ** (failures - 1), maxRetryDelayMs);
    const spread = Math.round(delay * (1 + (2 * random() - 1) * retryJitterRatio));
    health.retryScheduled(spread, failures);
    log(`[connector] ${label} reconnect in ${spread}ms`);
    await pause(spread, clock, signal);
  }
}
