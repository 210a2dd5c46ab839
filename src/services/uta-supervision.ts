// Where the trading account service is, whether it is up, and how to have its supervisor restart it.
import { resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import type { ServerAddress } from '@corvask/base/server-address.ts';
import { isUTADisabled } from '@corvask/guardian-runtime/trading-mode.ts';
import { DEFAULT_UTA_PORT, UTA_HEALTH_PATH, UTA_RESTART_FLAG } from '@corvask/uta-protocol/uta-service.ts';
import * as z from 'zod';
import { probeOptionalCarrier, waitForOptionalCarrier, type OptionalCarrierProbe } from './optional-carrier.ts';

type Env = Record<string, string | undefined>;

const healthSchema = z.object({
  ok: z.literal(true),
  /** Changes with every process of the service. */
  startedAt: z.string(),
  /** How many accounts it holds. */
  utas: z.number(),
});
export type UTAHealth = z.infer<typeof healthSchema>;

export interface UTARestartResult {
  /** The request to restart has reached the supervisor. */
  triggered: boolean;
  /** A new process has answered in time. */
  ready: boolean;
  oldStartedAt?: string;
  newStartedAt?: string;
  error?: string;
}

export const resolveUTAUrl = (env: Env): string =>
  env['BRIVORA_UTA_URL']?.trim() || `http://127.0.0.1:${env['BRIVORA_UTA_PORT']?.trim() || DEFAULT_UTA_PORT}`;

export function decodeUTAHealth(value: unknown): UTAHealth {
  const health = healthSchema.safeParse(value);
  if (!health.success) throw new Error('Invalid UTA health response.');
  return health.data;
}

/** All that a restart looks at. */
const decodeStart = (value: unknown) => healthSchema.pick({ startedAt: true }).parse(value).startedAt;

const carrier = (address: ServerAddress) => ({ address, healthPath: UTA_HEALTH_PATH, decode: decodeUTAHealth });

export const probeUTA = (address: ServerAddress, timeoutMs?: number): Promise<OptionalCarrierProbe<UTAHealth>> =>
  probeOptionalCarrier({ ...carrier(address), timeoutMs });

/** The health answer of a service that is up in time. */
export async function waitForUTAReady(address: ServerAddress, timeoutMs = 15_000, intervalMs = 200): Promise<UTAHealth | undefined> {
  return (await waitForOptionalCarrier({ ...carrier(address), waitTimeoutMs: timeoutMs, intervalMs })).body;
}

/**
 * Asks the supervisor to restart the service and waits for the new process. Operations that were staged or not yet pushed
 * are lost with the old one. Throws only when the request cannot be written.
 */
export async function triggerUTARestart({
  home,
  env,
  address,
  timeoutMs = 20_000,
  intervalMs = 200,
  probeMs,
}: {
  home: string;
  env: Env;
  address: ServerAddress;
  timeoutMs?: number;
  intervalMs?: number;
  probeMs?: number;
}): Promise<UTARestartResult> {
  if (isUTADisabled(env)) return { triggered: false, ready: false, error: 'UTA disabled by BRIVORA_LITE_MODE' };
  const before = await probeOptionalCarrier({ ...carrier(address), timeoutMs: probeMs, decode: decodeStart });
  const oldStartedAt = before.body;
  const askedAt = Date.now();
  const decodeNewStart = (value: unknown) => {
    const startedAt = decodeStart(value);
    // One that was too busy to answer may still be there, and is not the new one.
    const isOld = startedAt === oldStartedAt || (before.reason === 'timeout' && Date.parse(startedAt) < askedAt);
    if (isOld) throw new Error('The old process still answers.');
    return startedAt;
  };
  await writeFileAtomic(resolve(home, UTA_RESTART_FLAG), new Date().toISOString());
  const waitTimeoutMs = timeoutMs - before.latencyMs;
  const after = await waitForOptionalCarrier({
    ...carrier(address),
    timeoutMs: probeMs,
    waitTimeoutMs,
    intervalMs,
    decode: decodeNewStart,
  });
  const old = oldStartedAt === undefined ? {} : { oldStartedAt };
  if (after.body !== undefined) return { triggered: true, ready: true, ...old, newStartedAt: after.body };
  return { triggered: true, ready: false, ...old, error: 'UTA did not come back within timeout' };
}
