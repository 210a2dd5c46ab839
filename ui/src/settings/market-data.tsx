import { useRef } from 'preact/hooks';
import type { ProviderKeyName } from '../../../src/domain/market-data/credentials.ts';
import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { get, post } from '../api.ts';
import { entered } from '../schema-fields.tsx';
import { SectionForm } from './section-form.tsx';

/** Those without a `trial` are only checked by using them. */
const keys: Record<ProviderKeyName, { name: string; trial?: true }> = {
  fred: { name: 'FRED', trial: true },
  fmp: { name: 'Financial Modeling Prep', trial: true },
  eia: { name: 'EIA', trial: true },
  bls: { name: 'BLS', trial: true },
  econdb: { name: 'EconDB', trial: true },
  intrinio: { name: 'Intrinio', trial: true },
  nasdaq: { name: 'Nasdaq Data Link' },
  tradingeconomics: { name: 'Trading Economics' },
  benzinga: { name: 'Benzinga' },
  tiingo: { name: 'Tiingo' },
  biztoc: { name: 'BizToc' },
};
const providerKeys = Object.keys(keys) as ProviderKeyName[];
const classes = { equity: 'Stocks', crypto: 'Crypto', currency: 'Currencies', commodity: 'Commodities' } as const;
const assetClasses = Object.keys(classes) as (keyof typeof classes)[];

/** Where prices and figures come from. */
export function MarketData() {
  return (
    <section class="card">
      <SectionForm
        name="marketData"
        read={(form, stored) => ({
          ...stored,
          enabled: form.has('enabled'),
          providers: Object.fromEntries(
            assetClasses.map((name) => [name, entered(form, `from ${name}`) || 'yfinance']),
          ) as typeof stored.providers,
          extraVendors: entered(form, 'extraVendors')
            .split(/[\s,]+/)
            .filter(Boolean),
          providerKeys: Object.fromEntries(
            providerKeys.flatMap((name) => {
              const key = entered(form, name) || stored.providerKeys[name];
              return key === undefined || form.has(`no ${name}`) ? [] : [[name, key]];
            }),
          ),
          hub: { enabled: form.has('hub'), baseUrl: entered(form, 'hubUrl') },
        })}
      >
        {({ enabled, providers, extraVendors, providerKeys: stored, hub }) => (
          <>
            <label class="check">
              <input type="checkbox" name="enabled" defaultChecked={enabled} /> Fetch market data
            </label>
            <fieldset>
              <legend>First source of prices</legend>
              {assetClasses.map((name) => (
                <label key={name}>
                  {classes[name]}
                  <input name={`from ${name}`} defaultValue={providers[name]} autocomplete="off" />
                </label>
              ))}
              <label>
                More sources to search stocks in, with blanks between them
                <input name="extraVendors" defaultValue={extraVendors.join(' ')} autocomplete="off" />
              </label>
            </fieldset>
            <fieldset>
              <legend>Keys</legend>
              {providerKeys.map((name) => (
                <Key key={name} name={name} stored={stored[name]} />
              ))}
            </fieldset>
            <fieldset>
              <legend>Data hub</legend>
              <label class="check">
                <input type="checkbox" name="hub" defaultChecked={hub.enabled} /> Ask it first
              </label>
              <HubAddress address={hub.baseUrl} />
            </fieldset>
          </>
        )}
      </SectionForm>
    </section>
  );
}

function Key({ name, stored }: { name: ProviderKeyName; stored: string | undefined }) {
  const input = useRef<HTMLInputElement>(null);
  const { name: title, trial } = keys[name];
  const test = useAction(async () => {
    const key = input.current?.value.trim() || stored;
    const { ok, error } = await post<{ ok: boolean; error?: string }>('/market-data/test-provider', { provider: name, key });
    if (!ok) throw new Error(error ?? 'The key was refused.');
  }, []);
  return (
    <div>
      <div class="line">
        <label>
          {title}
          <input
            ref={input}
            type="password"
            name={name}
            placeholder={stored ? `Stored: ${stored}` : ''}
            autocomplete="off"
            onInput={() => test.reset()}
          />
        </label>
        {trial && (
          <button type="button" disabled={test.isPending} aria-label={`Test the key for ${title}`} onClick={() => test.mutate()}>
            Test
          </button>
        )}
      </div>
      {stored !== undefined && (
        <label class="check">
          <input type="checkbox" name={`no ${name}`} /> Forget the stored key
        </label>
      )}
      {test.isSuccess && <p role="status">It works.</p>}
      <Problem error={test.error} />
    </div>
  );
}

function HubAddress({ address }: { address: string }) {
  const input = useRef<HTMLInputElement>(null);
  const test = useAction(async () => {
    const query = new URLSearchParams({ baseUrl: input.current?.value.trim() ?? '' });
    const { enabled, reachable } = await get<{ enabled: boolean; reachable: boolean }>(`/market-data/hub-status?${query}`);
    if (!reachable) throw new Error(enabled ? 'There is no hub at this address.' : 'Switch it on and save first.');
  }, []);
  return (
    <div>
      <div class="line">
        <label>
          Address
          <input ref={input} type="url" name="hubUrl" defaultValue={address} autocomplete="off" onInput={() => test.reset()} />
        </label>
        <button type="button" disabled={test.isPending} onClick={() => test.mutate()}>
          Test the hub
        </button>
      </div>
      {test.isSuccess && <p role="status">It answers.</p>}
      <Problem error={test.error} />
    </div>
  );
}
