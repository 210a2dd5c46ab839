// What each exchange carries out exactly as it was approved. Each row's requests are held against the exchange's own documents in
// exchange-abilities.test.ts; what has no row there is refused, whatever the library would send for it.
import type { OrderAbility } from '@corvask/uta-protocol/order-abilities.ts';
import { Exchange } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { familyNameOf } from './exchange-families.ts';

// What the rows below are made of.
const coins = { secTypes: ['CRYPTO'] };
const perpetuals = { secTypes: ['CRYPTO_PERP'] };
const both = { secTypes: ['CRYPTO', 'CRYPTO_PERP'] };

// There are no days at an exchange: what waits, waits until it is cancelled.
const quantity = { amounts: ['quantity'], forces: ['GTC'] } as const;
const money = { actions: ['BUY'], amounts: ['cash'], forces: ['GTC'], orderTypes: ['MKT'] } as const;
const limit = { amounts: ['quantity'], forces: ['GTC', 'IOC', 'FOK'], orderTypes: ['LMT'] } as const;
const exits = ['takeProfit', 'stopLoss', 'stopLossLimit'] as const;

const abilityTables = new Map<string, readonly OrderAbility[]>(
  Object.entries({
    okx: [
      { ...both, ...quantity, orderTypes: ['MKT', 'STP', 'STP LMT'] },
      { ...both, ...limit },
      { ...both, ...quantity, orderTypes: ['TRAIL'], trails: ['auxPrice', 'trailingPercent'] },
      { ...coins, ...money },
      { ...coins, ...quantity, actions: ['BUY'], orderTypes: ['MKT', 'LMT'], exits },
      { ...perpetuals, ...quantity, orderTypes: ['MKT', 'LMT'], exits },
    ],
    bybit: [
      { ...both, ...quantity, orderTypes: ['MKT', 'STP', 'STP LMT'] },
      { ...both, ...limit },
      { ...coins, ...money },
      { ...coins, ...quantity, actions: ['BUY'], orderTypes: ['LMT'], exits },
      { ...perpetuals, ...quantity, orderTypes: ['MKT', 'LMT'], exits },
    ],
    bitget: [
      { ...coins, ...quantity, actions: ['SELL'], orderTypes: ['MKT'] },
      { ...coins, ...money },
      { ...perpetuals, ...quantity, orderTypes: ['MKT'], exits },
      { ...both, ...limit },
    ],
    hyperliquid: [
      { ...both, ...quantity, orderTypes: ['MKT'] },
      { ...both, ...limit, forces: ['GTC', 'IOC'] },
      { ...perpetuals, ...quantity, orderTypes: ['STP', 'STP LMT'] },
    ],
  } satisfies Record<string, OrderAbility[]>),
);

/**
 * Families and exchanges without a table that document a purchase at the market by a number of coins. Of the others some take the number
 * for an amount of money.
 */
const exchangesBuyingByQuantity = new Set(
  'binance bitfinex bitso bitstamp btcmarkets coinbaseexchange cryptocom hitbtc independentreserve kraken kucoin mexc okx whitebit'.split(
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
    { ...coins, ...quantity, orderTypes: ['LMT'] },
    { ...coins, ...quantity, orderTypes: ['MKT'], actions: buysByQuantity ? ['BUY', 'SELL'] : ['SELL'] },
    ...(takesMoney ? [{ ...coins, ...money }] : []),
  ];
}
