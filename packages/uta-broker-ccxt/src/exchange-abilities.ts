// What each exchange carries out exactly as it was approved. Each row's requests are held against the exchange's own documents in
// exchange-abilities.test.ts; what has no row there is refused, whatever the library would send for it.
import type { OrderAbility } from '@corvask/uta-protocol/broker.ts';
import { Exchange } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { familyNameOf } from './exchange-families.ts';

// What the rows below are made of.
const forCoins = { secTypes: ['CRYPTO'] };
const forPerpetuals = { secTypes: ['CRYPTO_PERP'] };
const forCoinsAndPerpetuals = { secTypes: ['CRYPTO', 'CRYPTO_PERP'] };

// There are no days at an exchange: what waits, waits until it is cancelled.
const byQuantity = { amounts: ['quantity'], forces: ['GTC'] } as const;
const byMoney = { actions: ['BUY'], amounts: ['cash'], forces: ['GTC'], orderTypes: ['MKT'] } as const;
const limitOrders = { amounts: ['quantity'], forces: ['GTC', 'IOC', 'FOK'], orderTypes: ['LMT'] } as const;
const exits = ['takeProfit', 'stopLoss', 'stopLossLimit'] as const;

const abilityTables = new Map<string, readonly OrderAbility[]>(
  Object.entries({
    okx: [
      { ...forCoinsAndPerpetuals, ...byQuantity, orderTypes: ['MKT', 'STP', 'STP LMT'] },
      { ...forCoinsAndPerpetuals, ...limitOrders },
      { ...forCoinsAndPerpetuals, ...byQuantity, orderTypes: ['TRAIL'], trails: ['auxPrice', 'trailingPercent'] },
      { ...forCoins, ...byMoney },
      { ...forCoins, ...byQuantity, actions: ['BUY'], orderTypes: ['MKT', 'LMT'], exits },
      { ...forPerpetuals, ...byQuantity, orderTypes: ['MKT', 'LMT'], exits },
    ],
    bybit: [
      { ...forCoinsAndPerpetuals, ...byQuantity, orderTypes: ['MKT', 'STP', 'STP LMT'] },
      { ...forCoinsAndPerpetuals, ...limitOrders },
      { ...forCoins, ...byMoney },
      { ...forCoins, ...byQuantity, actions: ['BUY'], orderTypes: ['LMT'], exits },
      { ...forPerpetuals, ...byQuantity, orderTypes: ['MKT', 'LMT'], exits },
    ],
    bitget: [
      { ...forCoins, ...byQuantity, actions: ['SELL'], orderTypes: ['MKT'] },
      { ...forCoins, ...byMoney },
      { ...forPerpetuals, ...byQuantity, orderTypes: ['MKT'], exits },
      { ...forCoinsAndPerpetuals, ...limitOrders },
    ],
    hyperliquid: [
      { ...forCoinsAndPerpetuals, ...byQuantity, orderTypes: ['MKT'] },
      { ...forCoinsAndPerpetuals, ...limitOrders, forces: ['GTC', 'IOC'] },
      { ...forPerpetuals, ...byQuantity, orderTypes: ['STP', 'STP LMT'] },
    ],
  } satisfies Record<string, OrderAbility[]>),
);

/**
 * Families and exchanges without a table that document a purchase at the market by a number of coins. Of the others some take the number
 * for an amount of money.
 */
const exchangesBuyingByQuantity = new Set(
  'binance bitfinex bitso bitstamp bitvavo btcmarkets coinbaseexchange cryptocom gemini hitbtc independentreserve kraken kucoin mexc okx whitebit'.split(
    ' ',
  ),
);

/** Regional houses were never tried with more than coins, by market and limit orders. */
export function abilitiesOf(exchange: Exchange): readonly OrderAbility[] {
  const table = abilityTables.get(exchange.id);
  if (table !== undefined) return table;
  // Without a way of the exchange's own, the library would send the money as a number of coins.
  const takesMoney = exchange.createMarketBuyOrderWithCost !== Exchange.prototype.createMarketBuyOrderWithCost;
  const buysByQuantity = exchangesBuyingByQuantity.has(familyNameOf(exchange.id) ?? exchange.id);
  return [
    { ...forCoins, ...byQuantity, orderTypes: ['LMT'] },
    { ...forCoins, ...byQuantity, orderTypes: ['MKT'], actions: buysByQuantity ? ['BUY', 'SELL'] : ['SELL'] },
    ...(takesMoney ? [{ ...forCoins, ...byMoney }] : []),
  ];
}
