// One account at Alpaca: American shares, funds and coins.
import type { Clock } from '@corvask/base/clock.ts';
import type { ContractDetails } from '@corvask/ibkr/contract.ts';
import type { BrokerCapabilities, IBroker } from '@corvask/uta-protocol/broker.ts';
import { AlpacaClient } from './alpaca-client.ts';
import type { AlpacaSettings } from './alpaca-settings.ts';
import { readAccount, readPositions } from './holdings.ts';
import { tradedContractOf, contractOf, assetCatalog, stepsOf, symbolOf } from './instruments.ts';
import { readBars, readOrderBook, readQuote } from './market-data.ts';
import { readOptionChain, readOptionContracts } from './option-research.ts';
import { orderAbilities } from './order-form.ts';
import { alpacaOrders } from './orders.ts';

export const BROKER_ENGINE = 'alpaca';

export interface AlpacaBrokerOptions {
  id: string;
  label: string;
  settings: AlpacaSettings;
  fetch: typeof globalThis.fetch;
  clock: Clock;
}

/**
 * Worked out once as the module loads, from the same abilities that `orderAbilities` hands out, so
 * the two can't disagree. The sets drop a type that several abilities share.
 */
const capabilities: BrokerCapabilities = {
  supportedSecTypes: [...new Set(orderAbilities.flatMap(({ secTypes }) => secTypes))],
  supportedOrderTypes: [...new Set(orderAbilities.flatMap(({ orderTypes }) => orderTypes))],
  historicalBars: { supported: true, quality: 'iex', qualityBySecType: { STK: 'iex', CRYPTO: 'realtime' } },
};

/**
 * Builds one client and one catalog and hands both to the orders, so the pace of requests, the
 * health of the key and the remembered assets are shared within an account and kept apart between
 * accounts.
 */
export function alpacaBroker({ id, label, settings, fetch, clock }: AlpacaBrokerOptions): IBroker {
  const client = new AlpacaClient(settings, { fetch, clock });
  const assets = assetCatalog(client, clock);
  const orders = alpacaOrders(client, assets, clock);
  // Undefined until `getAccount` has succeeded once. A later failure leaves the number that was
  // read before.
  let accountNumber: string | undefined;
  // Goes through `client.read`, so a good answer counts for the key's health and a failure arrives
  // as a `BrokerError`.
  const readClock = () => client.read((api) => api.trading.clock.legacyClock());

  return {
    brokerEngine: BROKER_ENGINE,
    id,
    label,
    async init() {
      // The time itself is dropped. What counts is that Alpaca answered with this key: a refusal
      // or a lost connection makes `init` reject.
      await readClock();
    },
    close: () => Promise.resolve(),
    adoptOrderIds(orderIds) {
      // An empty set proves nothing about the key, so it notes no answer.
      if (orderIds.size > 0) client.keyHealth.noteAnswer(); // the key has worked before
      orders.adoptOrderIds(orderIds);
    },
    // Reads nothing by itself: the next search or lookup asks Alpaca again.
    refreshCatalog: async () => assets.forget(),

    searchContracts: async (pattern) =>
      (await assets.search(pattern)).map(({ symbol, exchange, name }) => ({
        contract: Object.assign(contractOf(symbol, exchange), { description: name }),
      })),
    async getContractDetails(query): Promise<ContractDetails | null> {
      const asset = await assets.find(symbolOf(query));
      if (asset === undefined) return null;
      // A share has no minimum here, so `minSize` is left out, and its tick falls back to 0.01
      // unless the asset names an increment.
      const { quantityStep, minQuantity } = stepsOf(asset);
      return {
        contract: contractOf(asset.symbol, asset.exchange),
        longName: asset.name,
        minTick: asset.priceIncrement ?? '0.01',
        ...(quantityStep !== undefined && { sizeIncrement: String(quantityStep) }),
        ...(minQuantity !== undefined && { minSize: String(minQuantity) }),
      };
    },
    assetClassFor: ({ secType }) => (secType === 'CRYPTO' ? 'crypto' : 'equity'),

    placeOrder: orders.place,
    modifyOrder: orders.modify,
    cancelOrder: orders.cancel,
    closePosition: orders.close,
    requestProblem: orders.requestProblem,
    getOrder: orders.read,
    findSentOrder: orders.findSentOrder,
    remembersSentOrders: true,

    // Each order needs these before and after it, and pages share the answers, so they are few.
    getOrders: (orderIds) => client.urgently(() => orders.readAll(orderIds)),
    getOpenOrders: () => client.urgently(orders.listOpen),
    async getAccount() {
      // Renamed because the outer variable has the same name. The rest is returned without the
      // number, which callers get from `accountNumber()`.
      const { accountNumber: number, ...account } = await client.urgently(() => readAccount(client));
      accountNumber = number;
      return account;
    },
    accountNumber: () => accountNumber,
    // The urgency also covers the lookups of coins that `readPositions` makes, since they run in
    // the same async context.
    getPositions: () => client.urgently(() => readPositions(client, assets)),

    // Market data is asked outside `urgently`, so it waits behind what orders and holdings need.
    getQuote: (contract) => readQuote(client, contract),
    getHistorical: (contract, params) => readBars(client, contract, params),
    getOrderBook: (contract, limit) => readOrderBook(client, contract, limit),
    getOptionContracts: (symbol, filters) => readOptionContracts(client, symbol, filters),
    getOptionChain: (symbol, filters) => readOptionChain(client, symbol, filters),
    async getMarketClock() {
      const { isOpen, nextOpen, nextClose } = await readClock();
      return { isOpen, nextOpen, nextClose };
    },

    getCapabilities: () => capabilities,
    orderAbilities: () => orderAbilities,
    getNativeKey: symbolOf,
    resolveNativeKey: tradedContractOf,
  };
}
