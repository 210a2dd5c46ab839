import { errorMessage } from '@corvask/base/error-code.ts';
import type { MarketDataExecutor } from '@corvask/mercalto/executor.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import { Hono } from 'hono';
import * as z from 'zod';
import type { ConfigSections } from '../../core/config-sections.ts';
import { isMasked } from '../../core/secret-fields.ts';
import { sdkKeyMapping, type ProviderKeyName } from '../../domain/market-data/credentials.ts';
import { probeHub } from '../../domain/market-data/hub.ts';
import { readJson } from '../../core/http-error.ts';

interface MarketDataRouteOptions {
  config: Pick<ConfigSections, 'marketData'>;
  executor: Pick<MarketDataExecutor, 'execute'>;
  fetch: typeof fetch;
}

/** A small query for each key that can be tried. */
const TEST_ENDPOINTS = new Map<string, readonly [provider: string, model: string, params: Row]>([
  ['fred', ['federal_reserve', 'FredSearch', { query: 'GDP' }]],
  ['bls', ['bls', 'BlsSeries', { symbol: 'LNS14000000' }]],
  ['eia', ['eia', 'ShortTermEnergyOutlook', {}]],
  ['econdb', ['econdb', 'AvailableIndicators', {}]],
  ['fmp', ['fmp', 'EquityProfile', { symbol: 'AAPL' }]],
  ['intrinio', ['intrinio', 'EquitySearch', { query: 'AAPL', limit: 1 }]],
]);

const trialBody = z.object({ provider: z.coerce.string(), key: z.unknown().optional() });

/** What the settings pages try: the hub, and keys before they are saved. */
export const createMarketDataRoutes = ({ config, executor, fetch }: MarketDataRouteOptions) =>
  new Hono()
    .get('/hub-status', async (c) => c.json(await probeHub({ hub: config.marketData.hub, fetch }, c.req.query('baseUrl'))))
    .post('/test-provider', async (c) => {
      try {
        const { provider, key: enteredKey } = trialBody.parse(await readJson(c));
        const trial = TEST_ENDPOINTS.get(provider);
        if (trial === undefined) return c.json({ ok: false, error: `Unknown provider: ${provider}` }, 400);
        const name = provider as ProviderKeyName;
        const [source, model, params] = trial;
        // The settings show a stored key masked, and send it back like that.
        const key = isMasked(enteredKey) ? config.marketData.providerKeys[name] : enteredKey;
        if (typeof key !== 'string' || key === '') return c.json({ ok: false, error: 'No API key provided' }, 400);
        const rows = await executor.execute(source, model, params, { [sdkKeyMapping[name]]: key });
        if (rows.length > 0) return c.json({ ok: true });
        return c.json({ ok: false, error: 'API returned empty data — key may be invalid or endpoint restricted' });
      } catch (error) {
        return c.json({ ok: false, error: errorMessage(error) });
      }
    });
