/*
 * Reads the account and its open positions and turns them into the protocol's shapes, with money
 * as plain decimal text and a position's size as a Decimal. Amounts that must be there go through
 * a check that throws, while the lesser ones count as zero when they are missing. Positions also
 * need the asset catalog, which tells the smallest order of a coin, and their contracts are built
 * from the symbol. One position without a size makes the whole reading fail.
 */
import type { AccountInfo, Position } from '@corvask/uta-protocol/broker.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import type { Decimal } from 'decimal.js';
import type { AlpacaClient } from './alpaca-client.ts';
import { contractOf, symbolWithSlash, type AssetCatalog } from './instruments.ts';

type AmountText = string | null | undefined;

/** Throws where the amount is missing: half an answer would read as an account or a position of nothing. */
function requiredAmount(name: string, amount: AmountText): Decimal {
  // Empty text counts as missing too, but "0" passes: an account may well hold no cash.
  if (amount === undefined || amount === null || amount === '')
    throw new BrokerError('NETWORK', `Alpaca's answer does not tell the ${name}`);
  return parsePlainDecimal(amount);
}
/**
 * `||` rather than `??`, so that empty text becomes 0 as well. `toFixed()` without a number of
 * places keeps the digits and writes no exponent.
 */
const textOrZero = (amount: AmountText): string => parsePlainDecimal(amount || 0).toFixed();

/**
 * Worth and cash must be in the answer. Margins and buying power may be missing and then read as
 * "0".
 */
export async function readAccount(client: AlpacaClient): Promise<AccountInfo & { accountNumber: string | undefined }> {
  const { accountNumber, currency, equity, cash, buyingPower, initialMargin, maintenanceMargin } = await client.read((api) =>
    api.trading.account.getAccount(),
  );
  return {
    accountNumber: accountNumber ?? undefined,
    baseCurrency: currency ?? 'USD',
    netLiquidation: requiredAmount('worth of the account', equity).toFixed(),
    totalCashValue: requiredAmount('cash of the account', cash).toFixed(),
    unrealizedPnL: '0', // the positions tell
    buyingPower: textOrZero(buyingPower),
    initMarginReq: textOrZero(initialMargin),
    maintMarginReq: textOrZero(maintenanceMargin),
  };
}

/** What is left of a coin and too little to be sold is no position; it counts in the account's worth all the same. */
export async function readPositions(client: AlpacaClient, assets: AssetCatalog): Promise<Position[]> {
  const alpacaPositions = await client.read((api) => api.trading.positions.getAllOpenPositions());
  const positions = await Promise.all(
    alpacaPositions.map(async (position): Promise<Position[]> => {
      // "BTCUSD" becomes "BTC/USD" here. Without the slash, `contractOf` would take the coin for a
      // share.
      const symbol = symbolWithSlash(position.symbol, position.assetClass);
      const signed = requiredAmount(`size of ${symbol}`, position.qty);
      const quantity = signed.abs();
      // Shares cost no lookup. A coin that Alpaca doesn't know, or that has no minimum, gets the
      // bound 0, and no absolute size lies below that, so it stays. With a minimum of 0.001, a
      // rest of 0.0004 is dropped and exactly 0.001 is kept.
      const least = position.assetClass === 'crypto' ? (await assets.find(symbol))?.minOrderSize : undefined;
      if (quantity.lt(least ?? 0)) return [];
      const contract = contractOf(symbol, position.exchange);
      // Direction is told by `side` alone: a size of -5 leaves as "short" with quantity 5, and the
      // market value loses its sign too. Only the profit keeps one.
      return [
        {
          contract,
          currency: 'USD',
          side: position.side === 'short' || signed.isNegative() ? 'short' : 'long',
          quantity,
          avgCost: textOrZero(position.avgEntryPrice),
          marketPrice: textOrZero(position.currentPrice),
          marketValue: parsePlainDecimal(position.marketValue || 0)
            .abs()
            .toFixed(),
          unrealizedPnL: textOrZero(position.unrealizedPl),
          realizedPnL: '0',
          multiplier: contract.multiplier || '1',
          ...(contract.secType === 'OPT' && { notTradedHere: true }),
        },
      ];
    }),
  );
  return positions.flat();
}
