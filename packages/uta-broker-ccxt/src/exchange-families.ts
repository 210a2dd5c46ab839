// Which family an exchange belongs to. Whatever differs by exchange goes by this one function.
import { exchangeClass } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { defaultFamily, type ExchangeFamily } from './exchange-family.ts';
import { bitfinex } from './families/bitfinex.ts';
import { bitget } from './families/bitget.ts';
import { bitstamp } from './families/bitstamp.ts';
import { bitvavo } from './families/bitvavo.ts';
import { bybit } from './families/bybit.ts';
import { coinbase } from './families/coinbase.ts';
import { gate } from './families/gate.ts';
import { gemini } from './families/gemini.ts';
import { htx } from './families/htx.ts';
import { hyperliquid } from './families/hyperliquid.ts';
import { binance } from './families/binance.ts';
import { kraken } from './families/kraken.ts';
import { kucoin } from './families/kucoin.ts';
import { mexc } from './families/mexc.ts';
import { cryptocom } from './families/cryptocom.ts';
import { okx } from './families/okx.ts';

const families = {
  okx,
  bybit,
  bitget,
  hyperliquid,
  gate,
  coinbase,
  binance,
  kraken,
  kucoin,
  mexc,
  cryptocom,
  bitstamp,
  bitfinex,
  gemini,
  htx,
  bitvavo,
} satisfies Record<string, ExchangeFamily>;

/** Many that have no row number their requests. What the library makes of their stops was never held against their documents. */
const untriedFamily: ExchangeFamily = { ...defaultFamily, numbersRequests: true, stopParams: undefined };

export type FamilyName = keyof typeof families;

/** The family of an exchange or of a regional house of it, such as "bybit" for "bybiteu". The library's classes tell it. */
export function familyNameOf(exchange: string): FamilyName | undefined {
  const names = Object.keys(families) as FamilyName[];
  const own = names.find((name) => name === exchange);
  if (own !== undefined) return own;
  const library = exchangeClass(exchange);
  return names.find((name) => library?.prototype instanceof exchangeClass(name)!);
}

export function familyOf(exchange: string): ExchangeFamily {
  const name = familyNameOf(exchange);
  return name === undefined ? untriedFamily : families[name];
}
