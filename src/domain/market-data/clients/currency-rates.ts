// Currency rates for trading accounts, from the same sources as all market data.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import type { MarketDataConfig } from '../../../core/config-sections.ts';
import type { Query } from './market-data-client.ts';

interface CurrencyRatesOptions {
  config: MarketDataConfig;
  fetch: typeof fetch;
  clock?: Clock;
}

const backOffMs = 60_000;

/**
 * The client that `FxService` asks. What it needs is loaded with the first rate, so that no start waits for it. After a
 * failure it answers at once for a minute: the value of an account must not wait for a silent network again and again.
 */
export function createCurrencyRates({ config, fetch, clock = systemClock }: CurrencyRatesOptions) {
  let loaded: ReturnType<typeof load> | undefined;
  let failedAt = -Infinity;

  async function load() {
    const [{ createExecutor }, { createMarketDataClients }] = await Promise.all([
      import('@corvask/mercalto/executor.ts'),
      import('./market-data-clients.ts'),
    ]);
    return createMarketDataClients(createExecutor({ fetch, clock }), config).currency;
  }

  return {
    async getSnapshots(query: Query): Promise<Row[]> {
      if (clock.elapsed() - failedAt < backOffMs) throw new Error('Currency rates could not be had a moment ago');
      loaded ??= load();
      try {
        return await (await loaded).getSnapshots(query);
      } catch (error) {
        failedAt = clock.elapsed();
        throw error;
      }
    },
  };
}
