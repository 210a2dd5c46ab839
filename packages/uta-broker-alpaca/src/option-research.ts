// What options there are on a share, and what they cost. They are not traded here.
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { OptionFilters } from '@corvask/uta-protocol/broker.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { AlpacaClient } from './alpaca-client.ts';
import { optionTerms } from './instruments.ts';

/** "20300118" is a day, "203001" a month. */
function expiryRange(expiry: string | undefined): { expirationDateGte?: Date; expirationDateLte?: Date } {
  if (expiry === undefined) return {};
  const [, year, month, day] = /^(\d{4})-?(\d{2})-?(\d{2})?$/.exec(expiry) ?? [];
  const first = new Date(`${year}-${month}-${day ?? '01'}T00:00:00Z`);
  if (Number.isNaN(first.getTime())) throw new BrokerError('CONFIG', `"${expiry}" is no expiry: give YYYYMMDD or YYYYMM`);
  const last = day === undefined ? new Date(Date.UTC(Number(year), Number(month), 0)) : first;
  return { expirationDateGte: first, expirationDateLte: last };
}

const queryOf = ({ expiry, right, strikeMin, strikeMax, limit, pageToken }: OptionFilters) => ({
  ...expiryRange(expiry),
  ...(right && { type: right === 'C' ? ('call' as const) : ('put' as const) }),
  ...filledMembers({ strikePriceGte: strikeMin, strikePriceLte: strikeMax, limit, pageToken }),
});

const dayOf = (date: Date | undefined) => date?.toISOString().slice(0, 10);

export async function readOptionContracts(client: AlpacaClient, symbol: string, filters: OptionFilters) {
  const { optionContracts, nextPageToken } = await client.read((api) =>
    api.trading.assets.getOptionsContracts({ underlyingSymbols: symbol, ...queryOf(filters) }),
  );
  const contracts = optionContracts.map((found) => ({
    symbol: found.symbol,
    ...optionTerms(found.symbol),
    style: found.style,
    size: found.size,
    tradable: found.tradable,
    openInterest: found.openInterest,
    openInterestDate: dayOf(found.openInterestDate),
    closePrice: found.closePrice,
    closePriceDate: dayOf(found.closePriceDate),
  }));
  return { contracts, ...(nextPageToken && { nextPageToken }) };
}

export async function readOptionChain(client: AlpacaClient, symbol: string, filters: OptionFilters) {
  const feed = 'indicative';
  const { snapshots, nextPageToken } = await client.read((api) =>
    api.marketData.options.optionChain({ underlyingSymbol: symbol, feed, ...queryOf(filters) }),
  );
  const contracts = Object.entries(snapshots).map(([name, { latestTrade: trade, latestQuote: quote, impliedVolatility, greeks }]) => ({
    symbol: name,
    ...optionTerms(name),
    trade: trade && { price: trade.p, size: trade.s, timestamp: trade.t },
    quote: quote && { bid: quote.bp, bidSize: quote.bs, ask: quote.ap, askSize: quote.as, timestamp: quote.t },
    impliedVolatility,
    greeks,
  }));
  return { feed, contracts, ...(nextPageToken && { nextPageToken }) };
}
