// Written options that have lost what covered them, such as the shares that a stop has sold: from then on they can cost any amount.
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { multiplierOf } from '@corvask/uta-protocol/order-money.ts';
import { obligationOf, type Obligation } from '@corvask/uta-protocol/written-options.ts';
import { Decimal } from 'decimal.js';
import type { LedgerFills } from './fills.ts';
import { isOwnersDecision } from './observation-commits.ts';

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
  readonly #fills: Pick<LedgerFills, 'positionBook' | 'positions'>;
  /** By symbol and kind, as it is after the newest commit. */
  #obligations = new Map<string, OpenObligation>();
  readonly #losses = new Map<string, Loss>();

  constructor(fills: Pick<LedgerFills, 'positionBook' | 'positions'>) {
    this.#fills = fills;
  }

  /** Those that are still without the cover that they had, each with the commit that told of its loss. */
  get obligations(): { commit: GitCommit<WireOrder>; obligation: OpenObligation }[] {
    return [...this.#losses].map(([key, { commit }]) => ({ commit, obligation: this.#obligations.get(key)! }));
  }

  /** `fills` have the commit before it comes here. */
  addCommit(commit: GitCommit<WireOrder>): void {
    const before = this.#obligations;
    this.#obligations = this.#readObligations();
    for (const [key, { uncoveredBefore }] of this.#losses)
      if (!this.#obligations.get(key)?.quantity.gt(uncoveredBefore)) this.#losses.delete(key);
    for (const [key, { quantity, written, contract }] of this.#obligations) {
      const { quantity: uncoveredBefore = zero, written: writtenBefore = zero } = before.get(key) ?? {};
      // Whoever writes an option without cover knows that, and so does the owner who has sold the cover here: he was warned.
      const isLoss = quantity.sub(uncoveredBefore).gt(Decimal.max(0, written.sub(writtenBefore)));
      if (isLoss && !isOwnersTrade(commit, contract)) this.#losses.set(key, { uncoveredBefore, ...this.#losses.get(key), commit });
    }
  }

  #readObligations(): Map<string, OpenObligation> {
    const { positionBook, positions } = this.#fills;
    const held = positionBook.nerithIds.flatMap((nerithId) => {
      const [contract, size] = [positions.get(nerithId)?.contract, positionBook.sizeOf(nerithId)];
      return contract ? [{ contract, side: size.lt(0) ? ('short' as const) : ('long' as const), quantity: size.abs() }] : [];
    });
    const written = held.filter(({ contract, side }) => contract.right && side === 'short');
    const obligations = new Map<string, OpenObligation>();
    for (const { contract, quantity } of written) {
      const right = contract.right.startsWith('C') ? 'C' : 'P';
      const key = `${right} ${contract.symbol}`;
      const known = obligations.get(key) ?? {
        ...obligationOf(held, contract.symbol, right),
        right,
        contract,
        contracts: [],
        written: zero,
      };
      const units = quantity.mul(multiplierOf(contract.multiplier));
      const isCovered = known.byOption.get(contract)?.barePart.isZero();
      const contracts = isCovered ? known.contracts : [...known.contracts, contract];
      obligations.set(key, { ...known, contracts, written: known.written.add(units) });
    }
    return obligations;
  }
}

const isOwnersTrade = (commit: GitCommit<WireOrder>, { symbol }: Contract): boolean =>
  isOwnersDecision(commit) && commit.operations.some((one) => 'contract' in one && one.contract.symbol === symbol);
