// Checks the health of the services that the runtime can do without, and waits for them to start.
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { callServer, type LoopbackAnswer } from '@corvask/base/loopback-client.ts';
import { wasServerKilled, type ServerAddress } from '@corvask/base/server-address.ts';
import { limitBefore } from '@corvask/base/time-limit.ts';

const DEFAULT_TIMEOUT_MS = 1000;

export interface OptionalCarrierProbe<Health> {
  checkedAt: string;
  latencyMs: number;
  phase: 'degraded' | 'healthy';
  /** A service that is "unreachable" may be about to start; one that has "stopped" was killed. */
  reason?: 'http_error' | 'invalid_response' | 'timeout' | 'unreachable' | 'stopped';
  detail?: string;
  body?: Health;
}

export interface CarrierProbeOptions<Health> {
  address: ServerAddress;
  healthPath: string;
  timeoutMs?: number | undefined;
  /** Gives the health answer as a value, or throws. */
  decode: (body: unknown) => Health;
}

/** Asks a service once how it is; whatever goes wrong stands in the result. */
export async function probeOptionalCarrier<Health>(options: CarrierProbeOptions<Health>): Promise<OptionalCarrierProbe<Health>> {
  const { address, healthPath, timeoutMs = DEFAULT_TIMEOUT_MS, decode } = options;
  const checkedAt = new Date().toISOString();
  const began = performance.now();
  const result = (outcome: Omit<OptionalCarrierProbe<Health>, 'checkedAt' | 'latencyMs'>) => ({
    checkedAt,
    latencyMs: Math.round(performance.now() - began),
    ...outcome,
  });
  const degraded = (reason: OptionalCarrierProbe<Health>['reason'] & string, detail: string) =>
    result({ phase: 'degraded', reason, detail });

  const signal = AbortSignal.timeout(timeoutMs);
  let answer: LoopbackAnswer;
  try {
    answer = await callServer(address, healthPath, { signal });
  } catch (error) {
    if (signal.aborted) return degraded('timeout', `Health probe timed out after ${timeoutMs}ms.`);
    return degraded(wasServerKilled(address, error) ? 'stopped' : 'unreachable', errorMessage(error));
  }
  if (answer.status < 200 || answer.status > 299) return degraded('http_error', `Health endpoint returned HTTP ${answer.status}.`);
  if (!isRecord(answer.body) || answer.body['project'] !== address.project)
    return degraded('invalid_response', 'Another program answers there.');
  try {
    return result({ phase: 'healthy', body: decode(answer.body) });
  } catch (error) {
    return degraded('invalid_response', errorMessage(error));
  }
}

/** Probes until the service is healthy or the time is up, and gives the last probe. */
export async function waitForOptionalCarrier<Health>(
  options: CarrierProbeOptions<Health> & { waitTimeoutMs?: number; intervalMs?: number },
): Promise<OptionalCarrierProbe<Health>> {
  const { waitTimeoutMs = 15_000, intervalMs = 200 } = options;
  const deadline = performance.now() + waitTimeoutMs;
  const leftMs = () => deadline - performance.now();
  for (let { timeoutMs = DEFAULT_TIMEOUT_MS } = options; ;) {
    const probe = await probeOptionalCarrier({ ...options, timeoutMs: limitBefore(leftMs(), timeoutMs) });
    const left = leftMs();
    if (probe.phase !== 'degraded' || left <= 0) return probe;
    // On a busy machine each probe may take longer than the first limit, and a service that runs would never count as healthy.
    if (probe.reason === 'timeout') timeoutMs *= 2;
    await delay(Math.min(intervalMs, left));
  }
}
