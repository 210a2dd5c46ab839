// Alpaca's symbols are the native keys: "AAPL" is a share, "BTC/USD" a coin and what it is paid with.
import { Contract } from '@corvask/ibkr/contract.ts';
import type { Clock } from '@corvask/base/clock.ts';
import type { OrderSteps } from '@corvask/uta-protocol/order-sending.ts';
import type { trading } from '@alpacahq/alpaca-trade-api/rest';
import type { AlpacaClient } from './alpaca-client.ts';

export type Asset = trading.Assets;

/**
 * The part after the underlying has a fixed length of 15 characters, so an underlying that
 * contains digits is still split in the right place.
 */
const optionSymbolPattern = /^([A-Z\d]{1,6})(\d{2})(\d{2})(\d{2})([CP])(\d{8})$/;

export interface OptionTerms {
  underlying: string;
  /** "20300118". */
  expiry: string;
  /**
   * "C" or "P", as in the symbol.
   */
  right: string;
  strike: number;
}

/**
 * Undefined for whatever isn't an option. "AAPL300118C00150000" gives AAPL, expiry "20300118",
 * right "C" and strike 150.
 */
export function optionTerms(symbol: string): OptionTerms | undefined {
  const [, underlying, year, month, day, right, strike] = optionSymbolPattern.exec(symbol) ?? [];
  if (underlying === undefined) return undefined;
  // The strike is written in thousandths: 00150000 / 1000 = 150. Once the underlying has matched,
  // the other groups have too, hence `right!`.
  return { underlying, expiry: `20${year}${month}${day}`, right: right!, strike: Number(strike) / 1000 };
}

/** Throws for options, which aren't traded here. Whether Alpaca has it isn't looked up. */
export function tradedContractOf(nativeKey: string): Contract {
  // `contractOf` takes the symbol as it stands, and the option pattern knows capitals only, so a
  // lower-case option would pass for a share without this.
  const symbol = nativeKey.trim().toUpperCase();
  const contract = contractOf(symbol);
  if (contract.secType === 'OPT') throw new Error(`"${symbol}" is not traded here: only shares, such as AAPL, and coins, such as BTC/USD`);
  return contract;
}

/** Also of options, which are held here but not traded. */
export function contractOf(symbol: string, primaryExchange = ''): Contract {
  // The whole symbol is kept as `localSymbol`, which `symbolOf` returns first, so a contract made
  // here leads back to the same native key.
  const common = { localSymbol: symbol, currency: 'USD', primaryExchange };
  const option = optionTerms(symbol);
  if (option !== undefined) {
    const { underlying, expiry, right, strike } = option;
    const terms = { symbol: underlying, lastTradeDateOrContractMonth: expiry, right, strike, multiplier: '100' };
    return Object.assign(new Contract(), common, terms, { secType: 'OPT' });
  }
  // "BTC/USD" splits into BTC and USD, while "AAPL" leaves the currency undefined and so is a
  // share. For a coin the later fields win over the common ones: its own currency, and no
  // exchange.
  const [base, currency] = symbol.split('/');
  if (currency === undefined) return Object.assign(new Contract(), common, { symbol, secType: 'STK' });
  return Object.assign(new Contract(), common, { symbol: base, secType: 'CRYPTO', currency, primaryExchange: '' });
}

/**
 * Contracts from elsewhere may lack a `localSymbol`. Then a coin BTC without a currency becomes
 * "BTC/USD", and one already written with a slash is only put in capitals.
 */
export function symbolOf({ localSymbol, symbol, secType, currency }: Contract): string {
  if (localSymbol !== '') return localSymbol;
  const isBase = secType === 'CRYPTO' && symbol !== '' && !symbol.includes('/');
  return (isBase ? `${symbol}/${currency || 'USD'}` : symbol).toUpperCase();
}

/** Positions name coins in one word, such as "BTCUSD". */
export const symbolWithSlash = (symbol: string, assetClass: string | undefined): string =>
  assetClass === 'crypto' ? symbol.replace(/^(\w+?)(USDT|USDC|USD|BTC)$/, '$1/$2') : symbol;

const isCoin = ({ _class: kind }: Asset): boolean => kind === 'crypto';
const isTraded = ({ _class: kind, tradable }: Asset): boolean => tradable && (kind === 'crypto' || kind === 'us_equity');

/**
 * A coin brings its own steps. A share's price step depends on the price: 0.01 from 1 upwards,
 * 0.0001 below it. Its quantity goes down to nine decimals if it can be split, and otherwise in
 * whole shares.
 */
export const stepsOf = (asset: Asset): OrderSteps =>
  isCoin(asset)
    ? { priceStep: asset.priceIncrement, quantityStep: asset.minTradeIncrement, minQuantity: asset.minOrderSize }
    : { priceStep: (price) => (price.gte(1) ? '0.01' : '0.0001'), quantityStep: asset.fractionable ? '0.000000001' : '1' };

const maxHits = 50;

/** What can be traded, each asked for once and the whole list only for a search. */
export function assetCatalog(client: AlpacaClient, clock: Clock) {
  // Holds the promise, not the list, so searches that start together share one request.
  let all: Promise<Asset[]> | undefined;
  const assetsBySymbol = new Map<string, { asset: Asset; readAt: number }>();

  const fetchAll = () => {
    const reading = (all ??= client.read((api) => api.trading.assets.getV2Assets({ status: 'active' })));
    // A failed reading is forgotten, so that the next search asks again. The caller still gets the
    // error, from `reading` itself.
    reading.catch(() => (all = undefined));
    return reading;
  };

  return {
    async find(symbol: string, maxAgeMs = Infinity): Promise<Asset | undefined> {
      const known = assetsBySymbol.get(symbol);
      // Without `maxAgeMs` a remembered asset serves until `forget`. A caller that needs fresh
      // details passes a limit, and an older entry is then read again.
      if (known && clock.elapsed() - known.readAt <= maxAgeMs) return known.asset;
      const asset = await client.find((api) => api.trading.assets.getV2AssetsSymbolOrAssetId({ symbolOrAssetId: symbol }));
      // One that isn't traded yet may be in an hour.
      if (asset?.tradable) assetsBySymbol.set(symbol, { asset, readAt: clock.elapsed() });
      else assetsBySymbol.delete(symbol);
      return asset;
    },
    /** The symbol itself first, then what begins like it, then names. */
    async search(pattern: string): Promise<Asset[]> {
      const text = pattern.trim().toUpperCase();
      // Every symbol begins with empty text, so a blank pattern would match the whole list.
      if (text === '') return [];
      // The place of the first test that holds, or -1 if none does. For "BTC", the coin "BTC/USD"
      // gets 0, a symbol that merely begins with BTC gets 1, and a match in the name gets 2.
      const rank = ({ symbol, name }: Asset) =>
        [symbol === text || symbol.startsWith(`${text}/`), symbol.startsWith(text), name.toUpperCase().includes(text)].indexOf(true);
      // Equal places go to the shorter symbol. The cut to `maxHits` comes after sorting, or good
      // matches late in the list would be lost.
      return (await fetchAll())
        .filter(isTraded)
        .map((asset) => ({ asset, place: rank(asset) }))
        .filter(({ place }) => place >= 0)
        .toSorted((a, b) => a.place - b.place || a.asset.symbol.length - b.asset.symbol.length)
        .slice(0, maxHits)
        .map(({ asset }) => asset);
    },
    forget(): void {
      all = undefined;
      assetsBySymbol.clear();
    },
  };
}
export type AssetCatalog = ReturnType<typeof assetCatalog>;
