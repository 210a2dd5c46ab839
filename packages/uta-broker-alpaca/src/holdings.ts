import type { AccountInfo, Position } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import type { AlpacaClient } from './alpaca-client.ts';
import { describedContract, symbolFrom, type Assets } from './instruments.ts';

const text = (amount: string | null | undefined): string => new Decimal(amount || 0).toFixed();
const size = (amount: string | null | undefined): Decimal => new Decimal(amount || 0).abs();

export async function readAccount(client: AlpacaClient): Promise<AccountInfo> {
  const { currency, equity, cash, buyingPower, initialMargin, maintenanceMargin } = await client.read((api) =>
    api.trading.account.getAccount(),
  );
  return {
    baseCurrency: currency ?? 'USD',
    netLiquidation: text(equity),
    totalCashValue: text(cash),
    unrealizedPnL: '0', // the positions tell
    buyingPower: text(buyingPower),
    initMarginReq: text(initialMargin),
    maintMarginReq: text(maintenanceMargin),
  };
}

/** What is left of a coin and too little to be sold is no position; it counts in the account's worth all the same. */
export async function readPositions(client: AlpacaClient, assets: Assets): Promise<Position[]> {
  const held = await client.read((api) => api.trading.positions.getAllOpenPositions());
  const positions = await Promise.all(
    held.map(async (position): Promise<Position[]> => {
      const symbol = symbolFrom(position.symbol, position.assetClass);
      const quantity = size(position.qty);
      const least = position.assetClass === 'crypto' ? (await assets.find(symbol))?.minOrderSize : undefined;
      if (quantity.lt(least ?? 0)) return [];
      const contract = describedContract(symbol, position.exchange);
      return [
        {
          contract,
          currency: 'USD',
          side: position.side === 'short' ? 'short' : 'long',
          quantity,
          avgCost: text(position.avgEntryPrice),
          marketPrice: text(position.currentPrice),
          marketValue: size(position.marketValue).toFixed(),
          unrealizedPnL: text(position.unrealizedPl),
          realizedPnL: '0',
          multiplier: contract.multiplier || '1',
        },
      ];
    }),
  );
  return positions.flat();
}
