import { Contract } from '@corvask/ibkr/contract.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { isCombination, signedSize, type HeldPosition } from '@corvask/uta-protocol/holding.ts';
import { Decimal } from 'decimal.js';

/**
 * Coins have fees and interest: `CostBook` and `WalletPositions` see to them. Money that was changed is no position: it lies among the cash. Of a
 * combination its legs are held.
 */
export const isCounted = ({ contract }: { contract: Partial<Contract> }): boolean =>
  contract.secType !== 'CRYPTO' && contract.secType !== 'CASH' && !isCombination(contract) && Boolean(contract.nerithId);

const zero = new Decimal(0);

/** Some exchanges tell long and short apart, or what stands on a margin of its own. */
export const sizesOf = (
  positions: readonly Pick<HeldPosition | Position, 'contract' | 'side' | 'quantity'>[],
  keyOf = ({ nerithId = '' }: Pick<Contract, 'nerithId'>): string => nerithId,
): Map<string, Decimal> =>
  new Map([...Map.groupBy(positions, ({ contract }) => keyOf(contract))].map(([key, rows]) => [key, Decimal.sum(...rows.map(signedSize))]));

/**
 * How much the ledger can account for of each position: what was held when it began to count, what its orders have filled since, and what it
 * has heard of all else. Below zero for short positions.
 */
export class PositionBook {
  #sizes: Map<string, Decimal> | undefined;
  /** By `nerithId`, what was traded: a broker may list it only later. */
  readonly tradedContracts = new Map<string, Contract>();
  /** The time of the commit that tells with what it began. */
  storedAt: string | undefined;

  get isOpen(): boolean {
    return this.#sizes !== undefined;
  }

  /** Counts from these positions on. */
  open(positions: readonly Position[], storedAt?: string): void {
    this.storedAt = storedAt;
    this.#sizes = sizesOf(positions.filter(isCounted));
  }

  close(): void {
    this.#sizes = undefined;
    this.storedAt = undefined;
  }

  add(contract: Partial<Contract>, change: Decimal): void {
    const { nerithId = '' } = contract;
    if (!isCounted({ contract })) return;
    if (contract.symbol) this.tradedContracts.set(nerithId, Object.assign(new Contract(), contract));
    if (!this.#sizes) return;
    const size = this.sizeOf(nerithId).add(change);
    if (size.isZero()) this.#sizes.delete(nerithId);
    else this.#sizes.set(nerithId, size);
  }

  sizeOf(nerithId: string): Decimal {
    return this.#sizes?.get(nerithId) ?? zero;
  }

  /** How much more is held than the ledger can account for; less is below 0. Nothing while it doesn't count, and of what is never counted. */
  driftOf(contract: Partial<Contract>, positions: readonly Position[]): Decimal | undefined {
    const { nerithId = '' } = contract;
    return this.isOpen && isCounted({ contract }) ? (sizesOf(positions).get(nerithId) ?? zero).sub(this.sizeOf(nerithId)) : undefined;
  }

  /** Whether these positions are all that it counts, and no more. */
  accountsFor(positions: readonly Position[]): boolean {
    const sizes = sizesOf(positions);
    return sizes.size === this.#sizes?.size && [...sizes].every(([nerithId, size]) => size.eq(this.sizeOf(nerithId)));
  }

  /** The instruments that are held as far as the ledger knows. */
  get nerithIds(): string[] {
    return [...(this.#sizes?.keys() ?? [])];
  }
}
