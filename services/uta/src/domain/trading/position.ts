import type { Contract } from '@corvask/ibkr/contract.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { isOption } from '@corvask/uta-protocol/holding.ts';
import { Decimal } from 'decimal.js';

export type DecimalInput = Decimal | string | null | undefined;

/** Nothing counts as zero; a text that is no number fails. */
export const toDecimal = (value: DecimalInput): Decimal => new Decimal(value || 0);

/** Units per contract: 1 when the contract names none. */
export function multiplierToDecimal(multiplier: string | null | undefined): Decimal {
  const value = toDecimal(multiplier);
  return value.isZero() ? new Decimal(1) : value;
}

export interface PositionMathInput {
  quantity: DecimalInput;
  marketPrice: DecimalInput;
  avgCost: DecimalInput;
  multiplier?: string | null | undefined;
  side: string;
}

export function derivePositionMath(input: PositionMathInput): Pick<Position, 'marketValue' | 'unrealizedPnL'> {
  const quantity = toDecimal(input.quantity);
  const price = toDecimal(input.marketPrice);
  const multiplier = multiplierToDecimal(input.multiplier);
  const gain = quantity.mul(price.sub(toDecimal(input.avgCost))).mul(multiplier);
  return {
    marketValue: quantity.mul(price).mul(multiplier).toString(),
    unrealizedPnL: (input.side === 'long' ? gain : gain.neg()).toString(),
  };
}

export const pnlOf = (input: PositionMathInput): string => derivePositionMath(input).unrealizedPnL;

/** A short position is a debt: what it is worth comes off the account's worth. */
export function aggregateAccountFromPositions(cash: DecimalInput, positions: readonly Pick<Position, 'side' | 'marketValue'>[]) {
  const totalMarketValue = positions.reduce(
    (total, { side, marketValue }) => (side === 'short' ? total.sub(toDecimal(marketValue)) : total.add(toDecimal(marketValue))),
    new Decimal(0),
  );
  return { netLiquidation: toDecimal(cash).add(totalMarketValue), totalMarketValue };
}

export type PositionInput = Omit<Position, 'marketValue' | 'unrealizedPnL' | 'multiplier'> &
  Partial<Pick<Position, 'marketValue' | 'unrealizedPnL' | 'multiplier'>>;

export function buildPosition(input: PositionInput): Position {
  const { contract, currency, side, quantity, avgCost, marketPrice, realizedPnL, avgCostSource, risk } = input;
  const multiplier = input.multiplier ?? (contract.multiplier || '1');
  refuseUnscaledOption(contract, multiplier);
  let { marketValue, unrealizedPnL } = input;
  if (marketValue === undefined || unrealizedPnL === undefined) {
    const derived = derivePositionMath({ ...input, multiplier });
    marketValue ??= derived.marketValue;
    unrealizedPnL ??= derived.unrealizedPnL;
  }
  return {
    contract,
    currency,
    side,
    quantity,
    avgCost,
    marketPrice,
    marketValue,
    unrealizedPnL,
    realizedPnL,
    multiplier,
    ...(avgCostSource !== undefined && { avgCostSource }),
    ...(risk !== undefined && { risk }),
  };
}

function refuseUnscaledOption(contract: Contract, multiplier: string): void {
  if (!isOption(contract) || (multiplier !== '1' && multiplier !== '')) return;
  throw new Error(
    `buildPosition: ${contract.secType} ${contract.symbol || '?'} has multiplier='${multiplier}' — upstream broker decode is missing the contract multiplier. Position values would be off by ~100x.`,
  );
}
