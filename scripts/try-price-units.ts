// Buys one of what may be quoted in cents, in pence or in percent, and compares the prices that the broker tells of it: each must mean the
// same, or it counts a hundred times.
import { setTimeout as pause } from 'node:timers/promises';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import type { ExpandFilters, IBroker } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';

/**
 * What to search for, and how to know it among the results. With `expand`, the result itself is
 * not bought but the first of its members.
 */
interface QuotedInstrument {
  name: string;
  pattern: string;
  /**
   * Is asked about the results of the search only, not about the members of an expanded one.
   */
  isWanted: (contract: Contract) => boolean;
  /** Where the search finds only what it belongs to. */
  expand?: ExpandFilters;
}

/**
 * Corn is quoted in cents a bushel, London shares in pence and bonds in percent of their face
 * value. The empty `expand` of the bond still leads to its members, as only a missing one skips
 * that step.
 */
const instruments: QuotedInstrument[] = [
  { name: 'a corn future', pattern: 'ZC', isWanted: ({ symbol }) => symbol === 'ZC', expand: { secType: 'FUT' } },
  { name: 'a share in London', pattern: 'VOD', isWanted: ({ currency, secType }) => currency === 'GBP' && secType === 'STK' },
  { name: 'a bond', pattern: 'IBM', isWanted: ({ secType }) => secType === 'BOND', expand: {} },
];

/**
 * Gives undefined when the search has no match, when the broker can't expand, and when the
 * expansion lists no contracts.
 */
async function findContract(broker: IBroker, { pattern, isWanted, expand }: QuotedInstrument): Promise<Contract | undefined> {
  const contract = (await broker.searchContracts(pattern)).map((result) => result.contract).find(isWanted);
  if (contract === undefined || expand === undefined) return contract;
  const members = await broker.expandContract?.(broker.getNativeKey(contract), expand);
  return members && 'contracts' in members ? members.contracts[0] : undefined;
}

/**
 * Buys, reads what the broker tells while the position is held, and sells again. The prices have
 * to be read before the sale, since the position may be gone after it. An error on the way is
 * thrown, and the caller leaves the instrument out.
 */
async function buyOne(broker: IBroker, contract: Contract): Promise<Record<string, Decimal>> {
  // The smallest quantity that the broker takes, or one where its details name none.
  const totalQuantity = new Decimal(Number((await broker.getContractDetails(contract))?.['minSize'] ?? 1));
  const quoted = new Decimal((await broker.getQuote(contract)).last);
  const bought = await broker.placeOrder(contract, copyOrder({ action: 'BUY', orderType: 'MKT', tif: 'DAY', totalQuantity }));
  if (!bought.success || !bought.orderId) throw new Error(bought.error);
  // Looks up to 20 times with half a second between, so for about ten seconds. Running out of
  // tries is no error yet: the check below decides.
  for (let tries = 0; tries < 20 && (await broker.getOrder(bought.orderId))?.orderState.status !== 'Filled'; tries += 1) await pause(500);
  const { avgFillPrice } = (await broker.getOrder(bought.orderId)) ?? {};
  const position = (await broker.getPositions()).find((held) => broker.getNativeKey(held.contract) === broker.getNativeKey(contract));
  // Without a fill there is nothing to compare. The order is cancelled first, so that it can't be
  // filled later with nobody there to sell.
  if (avgFillPrice === undefined || position === undefined) {
    await broker.cancelOrder(bought.orderId);
    throw new Error('it was not filled: is its exchange closed?');
  }
  const closed = await broker.closePosition(contract);
  if (!closed.success) throw new Error(`it could not be sold: ${closed.error}`);
  // Each entry is the price of one unit, got in another way. A market value of 22500 for one
  // contract with a multiplier of 5000 gives 4.5; a quote of 450 beside it would be in cents.
  return {
    quoted,
    paid: new Decimal(avgFillPrice),
    cost: new Decimal(position.avgCost),
    price: new Decimal(position.marketPrice),
    'worth for each unit': new Decimal(position.marketValue).div(position.quantity).div(position.multiplier),
  };
}

/** Throws when prices of one instrument are told in different units. What can't be bought at the moment is left out. */
export async function tryPriceUnits(broker: IBroker): Promise<void> {
  for (const instrument of instruments) {
    const contract = await findContract(broker, instrument);
    // An error becomes its text here, so a string means "left out", undefined "not found" and an
    // object the prices.
    const prices = contract && (await buyOne(broker, contract).catch((error: unknown) => String(error)));
    if (prices === undefined || typeof prices === 'string') {
      console.log(`       ${instrument.name} is left out: ${prices ?? 'it is not found'}`);
      continue;
    }
    const text = Object.entries(prices).map(([name, price]) => `${name} ${price.toFixed()}`);
    console.log(`       ${instrument.name}: ${text.join(', ')}`);
    const quoted = prices['quoted']!;
    // A fifth leaves room for the spread and for a moving market. Beside a quote of 4.5, a price
    // of 4.52 is off by 0.004, but 450 by 99; the other way round, 4.5 beside 450 is off by 0.99.
    if (Object.values(prices).some((price) => price.div(quoted).sub(1).abs().gt(0.2))) {
      throw new Error(`Prices of ${instrument.name} are told in different units`);
    }
  }
}
