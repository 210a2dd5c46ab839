/*
 * Gives the USD rate of a currency and converts amounts with it, falling back from source to
 * source instead of failing when none answers. getRate loads the saved rates once, then tries its
 * memory, the hub and the vendor, and a rate found there is remembered and saved. Rates from the
 * hub, the vendor and the file must pass plausibleRate before they are used. convertToUsd builds
 * on getRate and adds a warning when the rate is a built-in or an old one. Two measures of time
 * are kept apart: elapsed time decides when to ask again, the date of a rate decides whether it is
 * old.
 */
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import type { FxConverter, FxRate, UsdAmount } from '@corvask/uta-protocol/fx.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import * as z from 'zod';
import { DEFAULT_RATES, DEFAULT_RATES_DATE } from './fx-default-rates.ts';
import { fxHub, type HubRate, type HubSettings } from './fx-hub.ts';

/** The part of the market-data client that rates are asked of. */
export interface SDKCurrencyClient {
  getSnapshots(params: Record<string, unknown>): Promise<Record<string, unknown>[]>;
}

export interface FxServiceOptions {
  currencyClient?: SDKCurrencyClient;
  hub?: HubSettings;
  /** Keeps the rates for a start at which no source answers. */
  file?: string;
  clock?: Pick<Clock, 'now' | 'elapsed'>;
  warn?: (line: string) => void;
}

const cacheMs = 5 * 60_000;
/** No market is closed for so long. */
const oldRateMs = 5 * 86_400_000;
/** By how many times a rate may differ from the built-in one. Beyond lies a rate the wrong way round, or a point in the wrong place. */
const maxRateFactor = 10;

const ratesSchema = z.record(z.string(), z.object({ rate: z.number().positive(), updatedAt: z.string() }));

/**
 * What currencies are worth in USD: from its short memory, the hub, a market-data vendor, its expired memory, also from before the start,
 * or a built-in table, in this order. A currency that is found nowhere counts 1:1, with a warning.
 */
export class FxService implements FxConverter {
  readonly #client: SDKCurrencyClient | undefined;
  readonly #clock: Pick<Clock, 'now' | 'elapsed'>;
  readonly #warn: (line: string) => void;
  readonly #askHub: ((code: string) => Promise<HubRate | undefined>) | undefined;
  /**
   * Keys are codes in upper case. fetchedAt is elapsed time, updatedAt a date as text, so the two
   * cannot be compared.
   */
  readonly #cache = new Map<string, HubRate & { fetchedAt: number }>();
  readonly #warnedCurrencies = new Set<string>();
  readonly #file: string | undefined;
  /**
   * Holds the promise and not a flag, so that calls made at the same time wait for one and the
   * same load.
   */
  #isLoaded: Promise<void> | undefined;

  constructor({ currencyClient, hub, file, clock = systemClock, warn = console.warn }: FxServiceOptions = {}) {
    this.#client = currencyClient;
    this.#clock = clock;
    this.#warn = warn;
    this.#askHub = hub && fxHub(hub, clock);
    this.#file = file;
  }

  async getRate(currency: string): Promise<FxRate> {
    const code = currency.toUpperCase();
    if (code === 'USD') return { rate: 1, source: 'live', updatedAt: this.#now() };
    // Must be done before the memory is read: otherwise a first call without a network would miss
    // the saved rates, and a late load could overwrite newer ones.
    await (this.#isLoaded ??= this.#load());
    const known = this.#cache.get(code);
    if (known !== undefined && this.#clock.elapsed() - known.fetchedAt < cacheMs) return this.#rateOf(known, { source: 'live' });
    // The vendor is asked only if the hub has no rate or an implausible one.
    const found = plausibleRate(code, await this.#askHub?.(code)) ?? plausibleRate(code, await this.#askVendor(code));
    if (found !== undefined) {
      this.#cache.set(code, { ...found, fetchedAt: this.#clock.elapsed() });
      // Not awaited, so a slow disk does not hold up the answer. It cannot reject, because #save
      // catches its failures.
      void this.#save();
      return this.#rateOf(found, { source: 'live' });
    }
    // The entry keeps its old fetchedAt, so the next call tries the sources again.
    if (known !== undefined) return this.#rateOf(known, { source: 'cached', stale: true });
    return this.#defaultRate(code);
  }

  async convertToUsd(amount: string, currency: string): Promise<UsdAmount> {
    const value = parsePlainDecimal(amount);
    // An amount of zero needs no rate, so it never causes a request or a warning. Text that is no
    // number has already thrown above.
    if (value.isZero()) return { usd: '0' };
    const { rate, source, updatedAt, isOld } = await this.getRate(currency);
    const usd = value.mul(rate).toString();
    if (source === 'default') return { usd, fxWarning: `${currency}: using default rate ${rate} (last updated ${updatedAt})` };
    // A rate can be old even when its source is live, since the hub may give an earlier date with
    // it.
    return isOld ? { usd, fxWarning: `${currency}: using the rate ${rate} of ${updatedAt.slice(0, 10)}` } : { usd };
  }

  async #load(): Promise<void> {
    // A file that cannot be read counts as empty, so the service works without it.
    const rates = this.#file === undefined ? {} : await readJson(this.#file, ratesSchema, {}).catch(() => ({}));
    for (const [code, rate] of Object.entries(rates)) {
      // With -Infinity the age is infinite and never below cacheMs, so a loaded rate serves only
      // after hub and vendor have failed. Its updatedAt is kept, so its true age can still be
      // told.
      if (plausibleRate(code, rate)) this.#cache.set(code, { ...rate, fetchedAt: -Infinity });
    }
  }

  /** A failure leaves the older rates there. */
  async #save(): Promise<void> {
    const file = this.#file;
    if (file === undefined) return;
    // A function, so the memory is read when the write runs and not when it is queued. Rates that
    // arrive in between are written too.
    const rates = () => Object.fromEntries([...this.#cache].map(([code, { rate, updatedAt }]) => [code, { rate, updatedAt }]));
    await inFileQueue(file, () => writeJson(file, rates())).catch(() => undefined);
  }

  async #askVendor(code: string): Promise<HubRate | undefined> {
    try {
      // Without a client there are no rows, and the result is undefined as for a currency the
      // vendor lacks.
      const rows = (await this.#client?.getSnapshots({ base: code, counter_currencies: 'USD', provider: 'yfinance' })) ?? [];
      const rate = rows.find((row) => String(row['counter_currency']).toUpperCase() === 'USD')?.['last_rate'];
      // The rows are untyped, so the value is checked here: text, NaN, Infinity, 0 and negative
      // numbers are refused. The time of asking serves as the date.
      return typeof rate === 'number' && rate > 0 && Number.isFinite(rate) ? { rate, updatedAt: this.#now() } : undefined;
    } catch {
      return undefined; // the vendor is one source of several
    }
  }

  #rateOf({ rate, updatedAt }: HubRate, origin: Pick<FxRate, 'source' | 'stale'>): FxRate {
    // A date that cannot be parsed gives NaN, the comparison is false, and the rate does not count
    // as old.
    const isOld = this.#clock.now() - Date.parse(updatedAt) > oldRateMs;
    return { rate, ...origin, updatedAt, ...(isOld && { isOld }) };
  }

  #defaultRate(code: string): FxRate {
    const rate = DEFAULT_RATES.get(code);
    const updatedAt = rate === undefined ? '1970-01-01' : DEFAULT_RATES_DATE;
    if (!this.#warnedCurrencies.has(code)) {
      this.#warnedCurrencies.add(code);
      this.#warn(
        rate === undefined
          ? `FxService: unknown currency "${code}", defaulting to 1:1 USD`
          : `FxService: using default rate for ${code}/USD = ${rate} (from ${updatedAt})`,
      );
    }
    // isUnknown tells the bare 1 of an unknown currency from a rate that stands in the table.
    return { rate: rate ?? 1, source: 'default', updatedAt, ...(rate === undefined && { isUnknown: true }) };
  }

  #now(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}

function plausibleRate(code: string, found: HubRate | undefined): HubRate | undefined {
  const usual = DEFAULT_RATES.get(code);
  // A currency outside the built-in table has nothing to be compared with, so its rate passes as
  // it is.
  if (found === undefined || usual === undefined) return found;
  const times = found.rate / usual;
  // For EUR, built in at 1.08, rates between 0.108 and 10.8 pass, the limits themselves excluded.
  return times < maxRateFactor && times > 1 / maxRateFactor ? found : undefined;
}
