// The wallets of one connection. An order cannot be taken back, so each one names its wallet.
import type { Contract } from '@corvask/ibkr/contract.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { IBroker, SubAccountInfo } from '@corvask/uta-protocol/broker.ts';

export class SubAccounts {
  readonly #broker: IBroker;
  /** Does not change while the connection lives. */
  #subAccounts: SubAccountInfo[] | undefined;
  #loading: Promise<SubAccountInfo[]> | undefined;

  constructor(broker: IBroker) {
    this.#broker = broker;
    if (!broker.listSubAccounts) this.#subAccounts = this.#singleAccount();
  }

  /** Asks the broker until it has answered once. */
  async list(): Promise<SubAccountInfo[]> {
    if (this.#subAccounts) return this.#subAccounts;
    this.#loading ??= this.#load().finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  /** The wallet that an order goes to; none when there is only one. The broker finds it by the contract alone. */
  resolveForWrite(contract: Contract, selector: string | null | undefined): string | undefined {
    const account = `Account "${this.#broker.label}"`;
    if (!this.#subAccounts) {
      this.list().catch(() => undefined);
      throw new BrokerError('CONNECTING', `${account} does not know its sub-accounts yet. Try again shortly.`);
    }
    if (this.#subAccounts.length <= 1) return undefined;
    const ids = this.#subAccounts.map(({ id }) => id).join(', ');
    const expected = this.#broker.subAccountForContract?.(contract);
    const instrument = contract.secType || 'this instrument';
    if (!selector) {
      const kinds = this.#subAccounts.map(({ id, kind }) => `${id} [${kind}]`).join(', ');
      const choice = expected ? `="${expected}" (where ${instrument} trades).` : ` set to one of: ${ids}.`;
      throw new BrokerError('CONFIG', `${account} has multiple sub-accounts (${kinds}). Re-issue this write with subAccountId${choice}`);
    }
    if (!this.#subAccounts.some(({ id }) => id === selector)) {
      throw new BrokerError('CONFIG', `${account}: unknown sub-account "${selector}". Valid sub-accounts: ${ids}.`);
    }
    if (expected && expected !== selector) {
      const mistake = `${instrument} trades in sub-account "${expected}", not "${selector}"`;
      throw new BrokerError('CONFIG', `${account}: ${mistake}. Re-issue with subAccountId="${expected}".`);
    }
    return selector;
  }

  /** For an order that the owner has read: what it is for tells its wallet, where the broker knows that. Gives only one that was named. */
  resolveAsRead(contract: Contract, selector: string | null | undefined): string | undefined {
    const wallet = this.resolveForWrite(contract, selector || this.#broker.subAccountForContract?.(contract));
    return selector ? wallet : undefined;
  }

  async #load(): Promise<SubAccountInfo[]> {
    const found = (await this.#broker.listSubAccounts?.()) ?? [];
    this.#subAccounts = found.length > 0 ? found : this.#singleAccount();
    return this.#subAccounts;
  }

  #singleAccount(): SubAccountInfo[] {
    return [{ id: 'default', label: this.#broker.label, kind: 'unified' }];
  }
}
