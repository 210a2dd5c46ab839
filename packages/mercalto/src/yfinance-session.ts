// Requests to the service behind "yfinance". Some of its addresses want the cookie and the token of a visitor.
import { MarketDataError } from './market-data-error.ts';
import { ownName as headers, successOf } from './provider-requests.ts';
import type { ProviderCall } from './provider.ts';
import type * as z from 'zod';

const host = 'https://query2.finance.yahoo.com';
const silent = () => undefined;
const logger = { info: silent, warn: silent, error: silent, debug: silent, dir: silent };

type Query = Readonly<Record<string, string | number>>;
type Visit = (url: URL, call: ProviderCall) => Promise<Record<string, string>>;

export class YfinanceSession {
  /** Signs a request: gives its cookie, and puts the token into its address. Begun anew when it is refused. */
  #visit: Promise<Visit> | undefined;

  /** What an address answers. Words of a caller in `path` must have gone through `encodeURIComponent`. */
  async request<S extends z.ZodType>(
    path: string,
    query: Query,
    schema: S,
    call: ProviderCall,
    { signed = false } = {},
  ): Promise<z.output<S>> {
    const url = new URL(path, host);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, String(value));
    if (!signed) return call.json(url, schema, { headers });
    this.#visit ??= beginVisit();
    const visit = this.#visit;
    try {
      return await call.json(url, schema, { headers: { ...headers, ...(await (await visit)(url, call)) } });
    } catch (error) {
      if (!(error instanceof MarketDataError) || error.status !== 401) throw error;
      if (this.#visit === visit) this.#visit = beginVisit();
      const again = await this.#visit;
      return call.json(url, schema, { headers: { ...headers, ...(await again(url, call)) } });
    }
  }
}

/** The library for this takes a while to load, so it is loaded when first needed. */
async function beginVisit(): Promise<Visit> {
  const [{ ExtendedCookieJar }, { default: getCrumb }] = await Promise.all([
    import('yahoo-finance2/lib/cookieJar'),
    import('yahoo-finance2/lib/getCrumb'),
  ]);
  const jar = new ExtendedCookieJar();
  return async (url, call) => {
    // The pages that give the cookie may answer any status, the address that gives the token may not.
    const fetch: typeof globalThis.fetch = async (input, init) => {
      const response = await call.fetch(input, init);
      return typeof input === 'string' && input.includes('/getcrumb') ? successOf('yfinance', response) : response;
    };
    const crumb = await getCrumb(jar, fetch, { headers }, logger, { show: silent } as unknown as Parameters<typeof getCrumb>[4]).catch(
      (error: unknown) => {
        if (error instanceof MarketDataError) throw error;
        throw new MarketDataError('refused', 'yfinance lets no visitor in now: it may be closed for a while', { cause: error });
      },
    );
    url.searchParams.set('crumb', crumb ?? '');
    return { cookie: await jar.getCookieString(url.href, { allPaths: true }) };
  };
}
