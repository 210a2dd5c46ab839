import type { TradeHistoryEntry } from './history.ts';
import { parseNerithId } from './nerith-id.ts';

/** What was traded: "Bought BTC", or with an amount "Bought 2 BTC". What came or went by other ways is no trade. */
export function tradeWords({ side, contract, source, isFee }: TradeHistoryEntry, amount?: string): string {
  const name = contract.localSymbol ?? contract.symbol ?? parseNerithId(contract.nerithId ?? '')?.nativeKey;
  const coin = contract.symbol ?? name;
  const isTrade = source !== 'reconcile';
  if (isFee) return `Fee of the exchange, in ${coin}`;
  const what = [amount, isTrade ? name : coin].filter(Boolean).join(' ');
  if (isTrade) return `${side === 'SELL' ? 'Sold' : 'Bought'} ${what}`;
  return side === 'SELL' ? `${what} gone, not sold here` : `${what}, not bought here`;
}
