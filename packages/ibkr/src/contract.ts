import { UNSET_DOUBLE } from './unset.ts';

/** One instrument. A new record is empty: texts "", `strike` unset, `conId` 0. */
export class Contract {
  /** "account id|native key"; set by the account that hands the contract out. */
  declare nerithId?: string;
  symbol = '';
  secType = '';
  exchange = '';
  currency = '';
  /** The broker's own symbol. */
  localSymbol = '';
  lastTradeDateOrContractMonth = '';
  strike = UNSET_DOUBLE;
  right = '';
  multiplier = '';
  primaryExchange = '';
  tradingClass = '';
  description = '';
  conId = 0;
  /**
   * Of a combination, such as a roll or a spread: what it trades, each on the side for who buys it. Who sells it trades them the other way round. `ratio`:
   * how many for each, such as 100 shares beside a call.
   */
  declare legs?: { conId: number; action: string; ratio: number }[];
  /** Of an option on an index: nothing is delivered, and only the difference is paid. */
  declare isCashSettled?: true;
}

/** For filling in fields of a contract that another part has given out and still uses. */
export const copyContract = (contract: Contract): Contract => Object.assign(new Contract(), contract);

export interface ContractDescription {
  contract: Contract;
  derivativeSecTypes?: string[];
}

/** Further scalar fields of the broker are passed through. */
export interface ContractDetails {
  contract: Contract;
  longName?: string;
  [field: string]: unknown;
}
