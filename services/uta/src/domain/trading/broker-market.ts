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

interface BrokerMarketOptions {
  broker: IBroker;
  connection: Pick<BrokerConnection, 'callThatMayBeRefused' | 'callBroker' | 'callThatMayStayLocal'>;
  identity: ContractIdentity;
}

const namesIn = (question: object): string => JSON.stringify(Object.values(question));

/** What a broker knows of instruments and their prices. Every contract carries its identity in the account. */
export function brokerMarket({ broker, connection, identity }: BrokerMarketOptions) {
  const unsupported = (what: string) => new BrokerError('CONFIG', `Account "${broker.label}" does not support ${what}.`);

  async function getContractDetails(query: Contract): Promise<ContractDetails | null> {
    const full = identity.expandNerithIdIfNeeded(query);
    return (await connection.callThatMayStayLocal(() => broker.getContractDetails(full), namesIn(full))) ?? null;
  }

  return {
    getContractDetails,

    /**
     * Comes before an order for an instrument: the owner approves it by what the broker calls it, and not every engine can tell that from
     * the key alone.
     */
    async learnInstrument(nerithId: string): Promise<void> {
      const contract = identity.resolve(nerithId);
      if (!contract.secType) await getContractDetails(contract);
    },

    async getQuote(contract: Contract): Promise<Quote> {
      const full = identity.expandNerithIdIfNeeded(contract);
      return connection.callThatMayBeRefused(() => broker.getQuote(full), namesIn(full));
    },

    searchContracts: (pattern: string): Promise<ContractDescription[]> =>
      connection.callThatMayStayLocal(() => broker.searchContracts(pattern), pattern),

    async getHistorical(contract: Contract, params: HistoricalBarParams): Promise<HistoricalBar[]> {
      const read = broker.getHistorical?.bind(broker);
      if (!read) throw unsupported('historical bars');
      const full = identity.expandNerithIdIfNeeded(contract);
      return connection.callThatMayBeRefused(() => read(full, params), namesIn(full) + namesIn(params));
    },

    getMarketClock: (): Promise<MarketClock> => connection.callBroker(() => broker.getMarketClock()),

    /** Opens a directory, such as an option chain, into its contracts. Its key names nothing to trade, so it is not resolved. */
    async expandContract(nerithId: string, filters: ExpandFilters): Promise<ContractExpansion> {
      const expand = broker.expandContract?.bind(broker);
      if (!expand) throw unsupported('contract expansion');
      const parsed = parseNerithId(nerithId);
      if (!parsed) throw new BrokerError('CONFIG', `Invalid nerithId "${nerithId}" — expected format: accountId|nativeKey`);
      const { utaId, nativeKey } = parsed;
      if (utaId !== broker.id) throw new BrokerError('CONFIG', `nerithId "${nerithId}" belongs to UTA "${utaId}", not "${broker.id}".`);
      const expansion = await connection.callThatMayBeRefused(() => expand(nativeKey, filters), namesIn({ ...filters, nativeKey }));
      if (!('contracts' in expansion)) return expansion;
      return { ...expansion, contracts: expansion.contracts.map(identity.stamp) };
    },

    /** Whatever the account's health: a market that is missing from the list may be why the account can't be read. */
    async refreshCatalog(): Promise<void> {
      await broker.refreshCatalog?.();
    },
  };
}
export type BrokerMarket = ReturnType<typeof brokerMarket>;
