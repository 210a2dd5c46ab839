// What a contract must say before anything is traded or valued with it.
import { Contract } from '@corvask/ibkr/contract.ts';
import { SEC_TYPES, type SecType } from '@corvask/ibkr/sec-type.ts';
import { UNSET_DOUBLE } from '@corvask/ibkr/unset.ts';
import { isOption } from '@corvask/uta-protocol/holding.ts';

type ContractField = keyof Contract;

/**
 * Problems are reported in this order. An empty string counts as missing here.
 */
const universalFields = ['symbol', 'secType', 'exchange', 'currency'] as const;
const optionFields: ContractField[] = ['lastTradeDateOrContractMonth', 'strike', 'right', 'multiplier'];
/** What a security type needs beside the fields that every contract has. */
export const SECTYPE_REQUIREMENTS: Partial<Record<SecType, ContractField[]>> = {
  OPT: optionFields,
  FOP: optionFields,
  FUT: ['lastTradeDateOrContractMonth', 'multiplier'],
};

/**
 * The case counts: "STK" is known, "stk" is not. The cast lets includes take any string.
 */
export const isSecType = (text: string): text is SecType => (SEC_TYPES as readonly string[]).includes(text);

/** A strike of 0 is a strike. */
export function hasContractField(contract: Contract, field: ContractField): boolean {
  const value: unknown = contract[field];
  // An empty multiplier is missing, while a strike is missing only as undefined, null or
  // UNSET_DOUBLE. A plain truth test would refuse an option with strike 0.
  return typeof value === 'string' ? value !== '' : value !== undefined && value !== null && value !== UNSET_DOUBLE;
}

export type ContractCheck = { ok: true } | { ok: false; errors: string[] };

/** Names every problem, not just the first. */
export function validateContract(contract: Contract): ContractCheck {
  const errors: string[] = [];
  const { secType, right } = contract;
  for (const field of universalFields) {
    // An empty secType is reported once, as required, and not a second time as unknown.
    if (!contract[field]) errors.push(`${field} is required`);
    else if (field === 'secType' && !isSecType(secType)) {
      errors.push(`secType "${secType}" is not a known SecType (allowed: ${SEC_TYPES.join(', ')})`);
    }
  }
  // Only a known type can be looked up. One without an entry, such as STK, needs nothing more.
  if (isSecType(secType)) {
    for (const field of SECTYPE_REQUIREMENTS[secType] ?? []) {
      if (!hasContractField(contract, field)) errors.push(`${secType} requires ${field}`);
    }
  }
  // An empty right is left to the loop above, so that it is not reported twice. "call" becomes
  // "CALL" and passes, "X" is refused.
  if (isOption(contract) && right && !['C', 'P', 'CALL', 'PUT'].includes(right.toUpperCase())) {
    errors.push(`${secType} right must be C/P/CALL/PUT (got "${right}")`);
  }
  return errors.length === 0 ? { ok: true } : { ok: false, errors };
}

export function assertContract(contract: Contract): void {
  const check = validateContract(contract);
  if (!check.ok) throw new Error(`Invalid contract: ${check.errors.join('; ')}`);
}

/**
 * The four common fields must be given. The nerithId cannot be, as it is made from an account and
 * the broker's key.
 */
export type ContractInput = Pick<Contract, 'symbol' | 'secType' | 'exchange' | 'currency'> & Partial<Omit<Contract, 'nerithId'>>;

/** A whole and valid contract, or a failure that names everything it lacks. */
export function buildContract(input: ContractInput): Contract {
  const contract = new Contract();
  contract.symbol = input.symbol;
  contract.secType = input.secType;
  contract.exchange = input.exchange;
  contract.currency = input.currency;
  contract.localSymbol = input.localSymbol ?? input.symbol;
  // Fields are copied by name, so a new one reaches the contract only when it is listed. An empty
  // string gives way to the default of the class.
  for (const field of ['lastTradeDateOrContractMonth', 'right', 'multiplier', 'primaryExchange', 'tradingClass', 'description'] as const) {
    contract[field] = input[field] || contract[field];
  }
  // Here ?? is needed: with || a given strike of 0 would be replaced by the default of the class.
  contract.strike = input.strike ?? contract.strike;
  contract.conId = input.conId ?? contract.conId;
  // Comes last, because it must judge the contract with its defaults filled in.
  assertContract(contract);
  return contract;
}
