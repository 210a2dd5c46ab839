import type { Contract } from '@corvask/ibkr/contract.ts';

export interface ContractSearchHit {
  /** The account that can trade or quote it. */
  source: string;
  contract: Contract;
  derivativeSecTypes?: string[];
  /** Present when the broker tells. */
  assetClass?: string;
}
