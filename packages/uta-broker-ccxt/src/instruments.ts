// The library's symbols are the native keys: "BTC/USDT" is bought and sold, "BTC/USDT:USDT" is its perpetual.
import { Contract } from '@corvask/ibkr/contract.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import type { MarketInterface } from 'ccxt';
import { Decimal } from 'decimal.js';

const tradedSymbolPattern = /^([^/:\s]+)\/([^/:\s]+)(?::([^/:\s-]+))?$/;

/** Throws for kinds that aren't traded here. Whether the exchange has it isn't looked up: staging may come before the list of markets. */
export function tradedContractOf(symbol: string, exchange: string): Contract {
  const contract = contractOf(symbol, exchange);
  if (contract.secType !== untradedSecType) return contract;
  throw new Error(`"${symbol}" is not traded here: only coins, such as BTC/USDT, and perpetuals settled in money, such as BTC/USDT:USDT`);
}

const untradedSecType = 'FUT';

/** Also of what is held but not traded here: all of that is called a future. */
export function contractOf(symbol: string, exchange: string): Contract {
  const [, base = symbol.split('/', 1)[0], quote = 'USD', settle] = tradedSymbolPattern.exec(symbol) ?? [];
  const isKnown = tradedSymbolPattern.test(symbol) && (settle === undefined || settle === quote);
  const secType = isKnown ? (settle === undefined ? 'CRYPTO' : 'CRYPTO_PERP') : untradedSecType;
  return Object.assign(new Contract(), { symbol: base, localSymbol: symbol, secType, exchange, currency: quote });
}

export function symbolOf({ localSymbol, symbol, secType, currency }: Contract): string {
  if (localSymbol !== '') return localSymbol;
  if (symbol.includes('/') || symbol === '') return symbol;
  const money = currency === '' || currency === 'USD' ? 'USDT' : currency;
  return secType === 'CRYPTO_PERP' ? `${symbol}/${money}:${money}` : `${symbol}/${money}`;
}

/** The library gives numbers as text, whatever its types say. */
export function decimalOf(value: unknown): Decimal | undefined {
  return (typeof value === 'string' && value !== '') || typeof value === 'number' ? parsePlainDecimal(value) : undefined;
}

export const isTradeable = (market: MarketInterface | undefined): market is MarketInterface =>
  market !== undefined && (market.spot === true || (market.swap === true && market.linear === true));

/** Perpetuals are counted in contracts there and in coins here. */
export const coinsPerContract = (market: MarketInterface | undefined): Decimal =>
  (market?.contract === true ? decimalOf(market.contractSize) : undefined) ?? new Decimal(1);
