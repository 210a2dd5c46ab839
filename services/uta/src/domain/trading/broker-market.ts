import type { Contract, ContractDescription, ContractDetails } from '@corvask/ibkr/contract.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type {
  ContractExpansion,
  ExpandFilters,
  HistoricalBar,
  HistoricalBarParams,
  IBroker,
  MarketClock,
  Quote,
} from '@corvask/uta-protocol/broker.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';
import type { BrokerConnection } from './broker-connection.ts';
import type { ContractIdentity } from './contract-identity.ts';

export interface BrokerMarketOptions {
  broker: IBroker;
  connection: Pick<BrokerConnection, 'callThatMayBeRefused' | 'call' | 'callThatMayStayLocal'>;
  identity: ContractIdentity;
}

const namesIn = (question: object): string => JSON.stringify(Object.values(question));

/** What a broker knows of instruments and their prices. Every contract carries its identity in the account. */
export class BrokerMarket {
  readonly #broker: IBroker;
  readonly #connection: BrokerMarketOptions['connection'];
  readonly #identity: ContractIdentity;

  constructor({ broker, connection, identity }: BrokerMarketOptions) {
    this.#broker = broker;
    this.#connection = connection;
    this.#identity = identity;
  }

  /**
   * Comes before an order for an instrument: the owner approves it by what the broker calls it, and not every engine can tell that from
   * the key alone.
   */
  async learnInstrument(nerithId: string): Promise<void> {
    const contract = this.#identity.resolve(nerithId);
    if (!contract.secType) await this.getContractDetails(contract);
  }

  async getQuote(contract: Contract): Promise<Quote> {
    const full = this.#identity.completeFromId(contract);
    return this.#connection.callThatMayBeRefused(() => this.#broker.getQuote(full), namesIn(full));
  }

  async getContractDetails(query: Contract): Promise<ContractDetails | null> {
    const full = this.#identity.completeFromId(query);
    return (await this.#connection.callThatMayStayLocal(() => this.#broker.getContractDetails(full), namesIn(full))) ?? null;
  }

  async searchContracts(pattern: string): Promise<ContractDescription[]> {
    return this.#connection.callThatMayStayLocal(() => this.#broker.searchContracts(pattern), pattern);
  }

  async getHistorical(contract: Contract, params: HistoricalBarParams): Promise<HistoricalBar[]> {
    const read = this.#broker.getHistorical?.bind(this.#broker);
    if (!read) throw this.#unsupported('historical bars');
    const full = this.#identity.completeFromId(contract);
    return this.#connection.callThatMayBeRefused(() => read(full, params), namesIn(full) + namesIn(params));
  }

  getMarketClock(): Promise<MarketClock> {
    return this.#connection.call(() => this.#broker.getMarketClock());
  }

  /** Opens a directory, such as an option chain, into its contracts. Its key names nothing to trade, so it is not resolved. */
  async expandContract(nerithId: string, filters: ExpandFilters): Promise<ContractExpansion> {
    const expand = this.#broker.expandContract?.bind(this.#broker);
    if (!expand) throw this.#unsupported('contract expansion');
    const parsed = parseNerithId(nerithId);
    if (!parsed) throw new BrokerError('CONFIG', `Invalid nerithId "${nerithId}" — expected format: accountId|nativeKey`);
    const { utaId, nativeKey } = parsed;
    const { id } = this.#broker;
    if (utaId !== id) throw new BrokerError('CONFIG', `nerithId "${nerithId}" belongs to UTA "${utaId}", not "${id}".`);
    const expansion = await this.#connection.callThatMayBeRefused(() => expand(nativeKey, filters), namesIn({ ...filters, nativeKey }));
    if (!('contracts' in expansion)) return expansion;
    return { ...expansion, contracts: expansion.contracts.map(this.#identity.stamp) };
  }

  /** Whatever the account's health: a market that is missing from the list may be why the account can't be read. */
  async refreshCatalog(): Promise<void> {
    await this.#broker.refreshCatalog?.();
  }

  #unsupported(what: string): BrokerError {
    return new BrokerError('CONFIG', `Account "${this.#broker.label}" does not support ${what}.`);
  }
}
