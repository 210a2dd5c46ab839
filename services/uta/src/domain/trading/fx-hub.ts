// The rate table of the data hub: one request serves every currency for half an hour.
import type { Clock } from '@corvask/base/clock.ts';
import { bodyUpTo } from '@corvask/base/response-body.ts';
import * as z from 'zod';

const freshMs = 30 * 60_000;
const backOffMs = 60_000;
const timeLimitMs = 5000;
const maxBytes = 1_000_000;

/**
 * A table counted in another currency is refused as a whole. The rows stay unknown here, so that
 * one bad row does not cost the others.
 */
const answerSchema = z.object({ counter: z.literal('USD'), rates: z.record(z.string(), z.unknown()) });
/**
 * A rate of 0 or below drops its row, but an unusable updatedAt is only forgotten and the rate
 * stays.
 */
const rowSchema = z.object({ rate: z.number().positive(), updatedAt: z.string().optional().catch(undefined) });

export interface HubRate {
  rate: number;
  updatedAt: string;
}

export interface HubSettings {
  enabled: boolean;
  baseUrl: string;
}

/** Never fails: a hub that does not answer is left alone for a minute, and its last table serves on. */
export function fxHub({ enabled, baseUrl }: HubSettings, clock: Pick<Clock, 'now' | 'elapsed'>) {
  // Shared by all calls of the returned function, and replaced only by a complete new table.
  let table: { rates: Map<string, HubRate>; fetchedAt: number } | undefined;
  let downUntil = 0;

  async function fetchRates(): Promise<Map<string, HubRate>> {
    const url = `${baseUrl.replace(/\/+$/, '')}/api/data/fx-rates`;
    // The signal goes on counting while the body is read, so a slow body is cut off too.
    const response = await fetch(url, { headers: { Accept: 'application/json' }, signal: AbortSignal.timeout(timeLimitMs) });
    if (!response.ok) throw new Error(`The hub answered ${response.status}`);
    const body = await bodyUpTo(maxBytes, response);
    if (body === undefined) throw new Error('The hub answered too much');
    const now = new Date(clock.now()).toISOString();
    const rates = new Map<string, HubRate>();
    // Codes are stored in upper case, and the lookup below expects them so: "eur" is found as
    // "EUR".
    for (const [code, value] of Object.entries(answerSchema.parse(JSON.parse(body.toString())).rates)) {
      const row = rowSchema.safeParse(value);
      if (row.success) rates.set(code.toUpperCase(), { rate: row.data.rate, updatedAt: row.data.updatedAt ?? now });
    }
    // Without this, an empty answer would replace the last good table and count as fresh for half
    // an hour.
    if (rates.size === 0) throw new Error('The hub gave no usable rate');
    return rates;
  }

  return async (code: string): Promise<HubRate | undefined> => {
    if (!enabled || baseUrl === '') return undefined;
    const fresh = table !== undefined && clock.elapsed() - table.fetchedAt < freshMs;
    if (!fresh && clock.elapsed() >= downUntil) {
      try {
        // If the fetch throws, nothing is assigned and the old table stays. The half hour starts
        // when the answer is complete.
        table = { rates: await fetchRates(), fetchedAt: clock.elapsed() };
      } catch {
        // After a failure at minute 36 the next request goes out at minute 37 at the earliest.
        // Until then the old table answers, or undefined if there is none.
        downUntil = clock.elapsed() + backOffMs;
      }
    }
    return table?.rates.get(code);
  };
}
