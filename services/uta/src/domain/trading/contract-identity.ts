// Outside an account every instrument is named "account id|native key". The native key is the broker's own and may hold a "|".
import { copyContract, type Contract } from '@corvask/ibkr/contract.ts';
import { UNSET_DOUBLE, UNSET_INTEGER } from '@corvask/ibkr/unset.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';

const isSetValue = (value: unknown): boolean =>
  value !== undefined && value !== null && value !== '' && value !== 0 && value !== UNSET_INTEGER && value !== UNSET_DOUBLE;

/** The identities of one account. Every contract it gives is a copy: the broker's own records stay as they are. */
export function contractIdentity(accountId: string, broker: Pick<IBroker, 'getNativeKey' | 'resolveNativeKey'>) {
  /** Replaces whatever identity the contract carried. */
  const stampNerithId = (contract: Contract): Contract =>
    Object.assign(copyContract(contract), { nerithId: `${accountId}|${broker.getNativeKey(contract)}` });

  /** The full contract that a caller's identity names, under the identity that the broker gives it: "aapl" may be its "AAPL". */
  const resolve = (nerithId: string): Contract => {
    const parsed = parseNerithId(nerithId);
    if (parsed === undefined) {
      throw new BrokerError(
        'CONFIG',
        `Invalid nerithId "${nerithId}". Use searchContracts to get a valid contract identifier (expected format: "accountId|nativeKey").`,
      );
    }
    if (parsed.utaId !== accountId) {
      throw new BrokerError('CONFIG', `nerithId "${nerithId}" belongs to UTA "${parsed.utaId}", not "${accountId}".`);
    }
    return stampNerithId(broker.resolveNativeKey(parsed.nativeKey));
  };

  /** Adds what the identity tells to a contract without a symbol. What the caller has set, wins. */
  const expandNerithIdIfNeeded = (contract: Contract): Contract => {
    const { nerithId, ...given } = contract;
    if (!nerithId || contract.symbol || contract.localSymbol) return contract;
    return Object.assign(resolve(nerithId), Object.fromEntries(Object.entries(given).filter(([, value]) => isSetValue(value))));
  };

  /** A copy of a record whose contract carries its identity. */
  const stampRecord = <T extends { contract: Contract }>(record: T): T => ({ ...record, contract: stampNerithId(record.contract) });

  return { stamp: stampNerithId, stampRecord, resolve, expandNerithIdIfNeeded };
}
export type ContractIdentity = ReturnType<typeof contractIdentity>;
