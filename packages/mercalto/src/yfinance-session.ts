// Requests to the service behind "yfinance". Some of its addresses want the cookie and the token of a visitor.
import { urlWith, type QueryValues } from './keyed-url.ts';
import { MarketDataError } from './market-data-error.ts';
import { ownNameHeader as headers, requireSuccess } from './provider-requests.ts';
import type { ProviderCall } from './provider.ts';
import type * as z from 'zod';

const host = 'https://query2.finance.yahoo.com';
const ignore = () => undefined;
const logger = { info: ignore, warn: ignore, error: ignore, debug: ignore, dir: ignore };

type RequestSigner = (url: URL, call: ProviderCall) => Promise<Record<string, string>>;

export class YfinanceSession {
  /** Signs a request: gives its cookie, and puts the token into its address. Begun anew when it is refused. */
  #signer: Promise<RequestSigner> | undefined;

  /** What an address answers. Words of a caller in `path` must have gone through `encodeURIComponent`. */
  async request<S extends z.ZodType>(
    path: string,
    query: QueryValues,
    schema: S,
    call: ProviderCall,
    { signed = false } = {},
  ): Promise<z.output<S>> {
    const url = urlWith(new URL(path, host).href, query);
    if (!signed) return call.json(url, schema, { headers });
    const sendSigned = async (signer: Promise<RequestSigner>) =>
      call.json(url, schema, { headers: { ...headers, ...(await (await signer)(url, call)) } });
    this.#signer ??= loadRequestSigner();
    const signer = this.#signer;
    try {
      return await sendSigned(signer);
    } catch (error) {
      if (!(error instanceof MarketDataError) || error.status !== 401) throw error;
      if (this.#signer === signer) this.#signer = loadRequestSigner();
      return sendSigned(this.#signer);
    }
  }
}

/** The library for this takes a while to load, so it is loaded when first needed. */
async function loadRequestSigner(): Promise<RequestSigner> {
  const [{ ExtendedCookieJar }, { default: getCrumb }] = await Promise.all([
    import('yahoo-finance2/lib/cookieJar'),
    import('yahoo-finance2/lib/getCrumb'),
  ]);
  const jar = new ExtendedCookieJar();
  return async (url, call) => {
    // The pages that give the cookie may answer any status, the address that gives the token may not.
    const fetch: typeof globalThis.fetch = async (input, init) => {
      const response = await call.fetch(input, init);
      return typeof input === 'string' && input.includes('/getcrumb') ? requireSuccess('yfinance', response) : response;
    };
    const crumb = await getCrumb(jar, fetch, { headers }, logger, { show: ignore } as unknown as Parameters<typeof getCrumb>[4]).catch(
      (error: unknown) => {
        if (error instanceof MarketDataError) throw error;
        throw new MarketDataError('refused', 'yfinance lets no visitor in now: it may be closed for a while', { cause: error });
      },
    );
    url.searchParams.set('crumb', crumb ?? '');
    return { cookie: await jar.getCookieString(url.href, { allPaths: true }) };
  };
}
