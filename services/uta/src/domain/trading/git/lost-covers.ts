// Written options that have lost what covered them, such as the shares that a stop has sold: from then on they can cost any amount.
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { isAtMarket } from '@corvask/uta-protocol/holding.ts';
import { multiplierOf } from '@corvask/uta-protocol/order-money.ts';
import { obligationOf, rights, type Obligation } from '@corvask/uta-protocol/written-options.ts';
import { Decimal } from 'decimal.js';
import { toDecimal } from '../position.ts';
import type { LedgerOrders } from './ledger-orders.ts';
import { isOwnersDecision } from './observation-commits.ts';
import { statusOf } from './order-record.ts';

/** What the options of one kind that are written for a symbol oblige to, beyond what covers them. */
export interface OpenObligation extends Obligation {
  right: 'C' | 'P';
  /** Those that lack cover. */
  contracts: Contract[];
  /** Any of the written ones. */
  contract: Contract;
  /** In shares, or whatever the options are for. */
  written: Decimal;
}

interface Loss {
  commit: GitCommit<WireOrder>;
  /** How much had no cover before. It's no news any more once that is so again. */
  uncoveredBefore: Decimal;
}

const zero = new Decimal(0);

export class LostCovers {
  readonly #orders: Pick<LedgerOrders, 'fills' | 'orderNamedBy'>;
  /** By symbol and kind, as it is after the newest commit. */
  #obligations = new Map<string, OpenObligation>();
  /** What they come from. A commit changes few positions: the others needn't be looked at again. */
  #bySymbol = new Map<string, { sizes: Decimal[]; obligations: [string, OpenObligation][] }>();
  readonly #losses = new Map<string, Loss>();

  constructor(orders: Pick<LedgerOrders, 'fills' | 'orderNamedBy'>) {
    this.#orders = orders;
  }

  /** Those that are still without the cover that they had, each with the commit that told of its loss. */
  get obligations(): { commit: GitCommit<WireOrder>; obligation: OpenObligation }[] {
    return [...this.#losses].map(([key, { commit }]) => ({ commit, obligation: this.#obligations.get(key)! }));
  }

  /** `LedgerOrders` has the commit before it comes here. */
  addCommit(commit: GitCommit<WireOrder>): void {
    const before = this.#obligations;
    this.#obligations = this.#readObligations();
    for (const [key, { uncoveredBefore }] of this.#losses)
      if (!this.#obligations.get(key)?.quantity.gt(uncoveredBefore)) this.#losses.delete(key);
    for (const [key, obligation] of this.#obligations) {
      if (obligation === before.get(key)) continue;
      const { quantity, written, contract } = obligation;
      const { quantity: uncoveredBefore = zero, written: writtenBefore = zero } = before.get(key) ?? {};
      // Whoever writes an option without cover knows that, and so does the owner who has sold the cover here: he was warned.
      const planned = this.#plannedGap(commit, obligation);
      if (planned?.gt(0)) this.#losses.delete(key);
      const known = planned?.isZero() ? zero : Decimal.max(0, written.sub(writtenBefore));
      const isLoss = quantity.sub(uncoveredBefore).gt(known);
      if (isLoss && !this.#isOwnersTrade(commit, contract)) this.#losses.set(key, { uncoveredBefore, ...this.#losses.get(key), commit });
    }
    for (const { key, quantity } of this.#unboughtCovers(commit)) {
      const uncovered = this.#obligations.get(key)?.quantity ?? zero;
      if (uncovered.gt(0) && !this.#losses.has(key))
        this.#losses.set(key, { uncoveredBefore: Decimal.max(0, uncovered.sub(quantity)), commit });
    }
  }

  /**
   * Purchases that have ended without having bought what was to cover an option which the same commit has written, or the option in whose place that
   * one was to be: by the key of their obligations, with what they haven't bought. The owner was warned before he cancelled one.
   */
  #unboughtCovers(commit: GitCommit<WireOrder>): { key: string; quantity: Decimal }[] {
    const sizeOf = ({ nerithId = '' }: Contract) => this.#orders.fills.positionBook.sizeOf(nerithId);
    return [...commit.results.keys()].flatMap((index) => {
      const order = this.#orders.orderNamedBy(commit, index);
      const { endedIn, cancelledBy, origin, terms, told } = order ?? {};
      const isMissed = order && endedIn === commit && order.commit !== commit && !order.replacedBy && statusOf(order) !== 'filled';
      if (!isMissed || origin?.side !== 'BUY' || (cancelledBy && isOwnersDecision(cancelledBy))) return [];
      const { symbol, nerithId, right, multiplier } = origin.contract;
      const covered = right ? right.charAt(0) : 'C'; // shares cover calls
      const isWritten = ({ contract }: { contract: Contract }) =>
        contract.symbol === symbol && contract.right?.startsWith(covered) && contract.nerithId !== nerithId && sizeOf(contract).lt(0);
      if (!order.commit?.operations.some((one) => one.action === 'placeOrder' && one.order.action === 'SELL' && isWritten(one))) return [];
      const ordered = toDecimal(terms?.order.totalQuantity ?? origin.closedQuantity ?? sizeOf(origin.contract).abs());
      return [{ key: `${covered} ${symbol}`, quantity: ordered.sub(toDecimal(told?.filledQty)).mul(multiplierOf(multiplier)) }];
    });
  }

  /**
   * Where the commit tells of an option that the owner has written: how much was to be without cover once all had filled that was sent with it. It may have
   * waited for its price until the shares were gone.
   */
  #plannedGap(commit: GitCommit<WireOrder>, { right, contract: { symbol }, quantity }: OpenObligation): Decimal | undefined {
    const isForIt = ({ contract }: { contract: Contract }) => contract.symbol === symbol;
    const sale = [...commit.results.keys()]
      .map((index) => this.#orders.orderNamedBy(commit, index))
      .find((order) => order?.terms?.order.action === 'SELL' && isForIt(order.terms) && order.terms.contract.right?.startsWith(right));
    const sentIn = sale?.commit;
    if (!sentIn || !isOwnersDecision(sentIn)) return undefined;
    const orders = sentIn.operations.flatMap((one, index) =>
      one.action === 'placeOrder' && isForIt(one) ? { ...one, index, now: this.#orders.orderNamedBy(sentIn, index) } : [],
    );
    const isPurchaseToCome = orders.some(({ order, now }) => order.action === 'BUY' && now && statusOf(now) === 'submitted');
    if (sentIn === commit || isPurchaseToCome) return quantity;
    const toCome = orders
      .filter(({ index }) => sentIn.results[index]?.status !== 'filled')
      .map(({ contract, order }) => ({
        contract,
        side: order.action === 'SELL' ? ('short' as const) : ('long' as const),
        quantity: toDecimal(order.totalQuantity),
      }));
    return obligationOf([...sentIn.stateAfter.positions, ...toCome], symbol, right).quantity;
  }

  /** Whether the owner has traded the symbol here by this commit, or it tells that what he has sent at the market was filled later. */
  #isOwnersTrade(commit: GitCommit<WireOrder>, { symbol }: Contract): boolean {
    if (isOwnersDecision(commit)) return commit.operations.some((one) => 'contract' in one && one.contract.symbol === symbol);
    return commit.results.some((_, index) => {
      const order = this.#orders.orderNamedBy(commit, index);
      const isAtOnce = order?.terms ? isAtMarket(order.terms.order) : order?.origin?.isClose;
      return isAtOnce && order?.origin?.contract.symbol === symbol && order.commit !== undefined && isOwnersDecision(order.commit);
    });
  }

  #readObligations(): Map<string, OpenObligation> {
    const { positionBook, positions } = this.#orders.fills;
    const held = positionBook.nerithIds.flatMap((nerithId) => {
      const contract = positions.get(nerithId)?.contract;
      return contract ? [{ contract, size: positionBook.sizeOf(nerithId) }] : [];
    });
    const before = this.#bySymbol;
    this.#bySymbol = new Map();
    for (const [symbol, holdings] of Map.groupBy(held, ({ contract }) => contract.symbol)) {
      const known = before.get(symbol);
      const isSame = known?.sizes.length === holdings.length && holdings.every(({ size }, index) => size === known.sizes[index]);
      const sizes = holdings.map(({ size }) => size);
      this.#bySymbol.set(symbol, isSame ? known : { sizes, obligations: openObligationsOf(symbol, holdings) });
    }
    return new Map([...this.#bySymbol.values()].flatMap(({ obligations }) => obligations));
  }
}

function openObligationsOf(symbol: string, holdings: readonly { contract: Contract; size: Decimal }[]): [string, OpenObligation][] {
  const held = holdings.map(({ contract, size }) => ({
    contract,
    side: size.lt(0) ? ('short' as const) : ('long' as const),
    quantity: size.abs(),
  }));
  return rights.flatMap((right) => {
    const written = held.filter(({ contract, side }) => contract.right?.startsWith(right) && side === 'short');
    const [first] = written;
    if (!first) return [];
    const obligation = obligationOf(held, symbol, right);
    const contracts = written.flatMap(({ contract }) => (obligation.byOption.get(contract)?.barePart.isZero() ? [] : contract));
    const units = written.map(({ contract, quantity }) => quantity.mul(multiplierOf(contract.multiplier)));
    return [[`${right} ${symbol}`, { ...obligation, right, contracts, contract: first.contract, written: Decimal.sum(...units) }]];
  });
}
