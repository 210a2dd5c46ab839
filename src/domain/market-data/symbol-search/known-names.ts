// What people mean by a name, although shares and funds have some of them as a symbol: "gold", "BTC", "VIX", "EUR/USD".
import { commodities } from '@corvask/mercalto/commodities.ts';
import type { BarAssetClass } from '../bars/bar.ts';
import { plainName } from './plain-name.ts';

/** Commodities have an id in place of a symbol; all others the symbol of "yfinance". */
export type KnownInstrument = { assetClass: BarAssetClass; name: string } & (
  | { symbol: string; id?: undefined }
  | { id: string; symbol?: undefined }
);

/** Names that end in "?" are also the symbol of a company, which may be meant as well. */
const rows: readonly (readonly [assetClass: BarAssetClass, symbol: string, name: string, ...otherNames: string[]])[] = [
  ['crypto', 'BTC-USD', 'Bitcoin', 'BTC', 'XBT'],
  ['crypto', 'ETH-USD', 'Ethereum', 'ETH', 'ether'],
  ['crypto', 'XRP-USD', 'XRP', 'ripple'],
  ['crypto', 'BNB-USD', 'BNB', 'binance coin'],
  ['crypto', 'SOL-USD', 'Solana', 'SOL'],
  ['crypto', 'DOGE-USD', 'Dogecoin', 'DOGE'],
  ['crypto', 'ADA-USD', 'Cardano', 'ADA'],
  ['crypto', 'AVAX-USD', 'Avalanche', 'AVAX'],
  ['crypto', 'DOT-USD', 'Polkadot', 'DOT'],
  ['crypto', 'TRX-USD', 'TRON', 'TRX?'],
  ['crypto', 'LINK-USD', 'Chainlink', 'LINK?'],
  ['crypto', 'LTC-USD', 'Litecoin', 'LTC?'],
  ['crypto', 'BCH-USD', 'Bitcoin Cash', 'BCH?'],

  ['equity', '^GSPC', 'S&P 500', 'SPX', 'GSPC', 'S&P', 'S&P500', 'SP500', 'SP 500', 'US500'],
  ['equity', '^DJI', 'Dow Jones Industrial Average', 'DJI', 'DJIA', 'Dow Jones', 'US30', 'DOW?'],
  ['equity', '^IXIC', 'Nasdaq Composite', 'IXIC', 'nasdaq'],
  ['equity', '^NDX', 'Nasdaq 100', 'NDX', 'nasdaq100', 'US100'],
  ['equity', '^RUT', 'Russell 2000', 'RUT', 'russell'],
  ['equity', '^VIX', 'Cboe Volatility Index', 'VIX', 'volatility index'],
  ['equity', '^SOX', 'PHLX Semiconductor', 'SOX'],
  ['equity', '^TNX', 'Treasury yield 10 years', 'TNX', 'US10Y', '10 year treasury', '10-year treasury yield'],
  ['equity', 'DX-Y.NYB', 'US Dollar Index', 'DXY', 'dollar index'],
  ['equity', '^GDAXI', 'DAX', 'GDAXI', 'DAX 40', 'GER40'],
  ['equity', '^FTSE', 'FTSE 100', 'FTSE', 'UKX', 'footsie'],
  ['equity', '^FCHI', 'CAC 40', 'FCHI', 'CAC40', 'CAC?'],
  ['equity', '^STOXX50E', 'Euro Stoxx 50', 'SX5E', 'EuroStoxx', 'Euro Stoxx', 'EuroStoxx 50', 'STOXX50E'],
  ['equity', '^STOXX', 'Stoxx Europe 600', 'Stoxx 600', 'SXXP'],
  ['equity', '^SSMI', 'SMI', 'SSMI', 'Swiss Market Index'],
  ['equity', '^N225', 'Nikkei 225', 'Nikkei', 'N225'],
  ['equity', '^HSI', 'Hang Seng', 'HSI'],

  ['currency', 'EURUSD=X', 'EUR/USD', 'EUR', 'euro'],
  ['currency', 'GBPUSD=X', 'GBP/USD', 'GBP', 'pound', 'British pound'],
  ['currency', 'JPY=X', 'USD/JPY', 'USDJPY', 'JPY', 'yen', 'dollar yen'],
  ['currency', 'CHF=X', 'USD/CHF', 'USDCHF', 'CHF', 'Swiss franc'],

  // Companies whose best known name isn't in their own, nor in that of another.
  ['equity', 'GOOGL', 'Alphabet Inc.', 'Google', 'Alphabet'],
  ['equity', 'META', 'Meta Platforms, Inc.', 'Facebook'],
  ['equity', 'KO', 'The Coca-Cola Company', 'Coke?'],
];

export const knownNames: readonly { instrument: KnownInstrument; names: readonly string[] }[] = [
  ...commodities.map((commodity) => ({
    instrument: { ...commodity, assetClass: 'commodity' as const },
    names: [commodity.id, commodity.name, ...commodity.aliases],
  })),
  ...rows.map(([assetClass, symbol, name, ...others]) => ({ instrument: { assetClass, symbol, name }, names: [symbol, name, ...others] })),
];

const byName = new Map(
  knownNames.flatMap(({ instrument, names }) => names.map((name) => [plainName(name), { instrument, isSure: !name.endsWith('?') }])),
);

const currencies = new Set(Intl.supportedValuesOf('currency'));
const dollars = new Set(['USD', 'USDT', 'USDC']);

/** The two halves of a pair of coins or currencies: "EURUSD", "btc/eur", "LINK-USDT". Dollars on the blockchain count as dollars. */
export function pairOf(text: string): [base: string, quote: string] | undefined {
  const [first = '', second, ...more] = plainName(text.replace(/^([a-z]{3})=x$/i, 'USD/$1'))
    .toUpperCase()
    .split(' ');
  const [, half, otherHalf] = /^([A-Z]{3,4}?)(USDT|USDC|[A-Z]{3})$/.exec(first) ?? [];
  const [base, quote] = second === undefined ? [half, otherHalf] : [first, second];
  if (base === undefined || quote === undefined || more.length > 0) return undefined;
  const isMoney = dollars.has(quote) || currencies.has(quote);
  if (!isMoney || (second === undefined && !currencies.has(base) && goodOf(base) === undefined)) return undefined;
  return [base, dollars.has(quote) ? 'USD' : quote];
}

/** The coin or metal with a symbol that pairs have, such as "XAU". */
function goodOf(symbol: string): KnownInstrument | undefined {
  const { instrument } = byName.get(plainName(`${symbol}-USD`)) ?? byName.get(plainName(symbol)) ?? {};
  return instrument?.assetClass === 'crypto' || instrument?.assetClass === 'commodity' ? instrument : undefined;
}

/** What people mean by a name, whatever else has it as a symbol. `isSure` is false where they may mean that as well. */
export function knownInstrument(text: string): { instrument: KnownInstrument; isSure: boolean } | undefined {
  const listed = byName.get(plainName(text));
  const [base, quote] = pairOf(text) ?? [];
  if (listed !== undefined || base === undefined || quote === undefined) return listed;
  const good = goodOf(base);
  if (good !== undefined && quote === 'USD') return { instrument: good, isSure: true };
  if (good?.assetClass === 'crypto') {
    return { instrument: { assetClass: 'crypto', symbol: `${base}-${quote}`, name: `${good.name} in ${quote}` }, isSure: true };
  }
  if (!currencies.has(base) || base === quote) return undefined;
  return { instrument: { assetClass: 'currency', symbol: `${base}${quote}=X`, name: `${base}/${quote}` }, isSure: true };
}

/** The coin of a pair with dollars that isn't known here, such as "ARB-USD": several may have its letters. */
export function unknownCoin(text: string): string | undefined {
  const [base, quote] = pairOf(text) ?? [];
  return quote === 'USD' && knownInstrument(text) === undefined ? base : undefined;
}

/** What people mean by a name where the kind of instrument is given. "DOW" and "COKE" are then the shares with that symbol, and not what people call so. */
export function knownInstrumentOf(text: string, assetClass: BarAssetClass): KnownInstrument | undefined {
  const { instrument, isSure } = knownInstrument(text) ?? {};
  return instrument?.assetClass === assetClass && (isSure || assetClass !== 'equity') ? instrument : undefined;
}
