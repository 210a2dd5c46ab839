// Where exchanges differ in ways that the library does not hide.
import { errors, type Exchange, type Order } from 'ccxt';

export type Params = Record<string, unknown>;

/** Money that is kept apart. */
export interface Wallet {
  id: 'default' | 'spot' | 'derivatives';
  /** What is asked for to see all that is in it. */
  balances: Params[];
  positions: Params[];
}

export interface ExchangeHabits {
  /** The library's own settings for this exchange. */
  options?: Params;
  /** Corrects what the library does behind the caller's back. */
  mend?: (exchange: Exchange) => void;
  /** The list of coins needs a signed request, and tells nothing that the markets don't. */
  readsNoCurrencies?: true;
  wallets: (exchange: Exchange) => Promise<Wallet[]>;
  /** Balances hold what open positions have won and lost. */
  countsProfit?: true;
  /** Perpetuals can be traded; elsewhere they are market data only. */
  perpetuals?: true;

  /** Whether long and short are kept apart, where the library cannot tell. */
  isHedged?: (exchange: Exchange, symbol: string) => Promise<boolean>;

  /** The lists that open orders are in. */
  openOrderLists: Params[];
  /** Whether an order from a list of all kinds is a conditional one. */
  isConditional?: (order: Order) => boolean;
  fetchOrder: (exchange: Exchange, id: string, symbol: string, isConditional: boolean) => Promise<Order>;
  findByClientId: (exchange: Exchange, id: string, symbol: string, isConditional: boolean) => Promise<Order>;
  /** How an order carries our id, which has 32 hexadecimal digits. */
  clientId: (id: string, isConditional: boolean) => Params;
  /** A changed order keeps what it has filled. Elsewhere a new one may take its place, for the whole quantity once more. */
  changesInPlace?: true;
  /** How a conditional order gets another trigger. */
  changedTrigger: (type: string, triggerPrice: string) => { type: string; params: Params };
  /** The order that a conditional one has become once it was set off. */
  successor?: (order: Order) => string | undefined;
  /** The conditional order that this plain one was before. */
  predecessor?: (order: Order) => string | undefined;
  /** For how long it remembers an order that ended without a fill; for good where nothing is said. */
  remembersForMs?: number;
  /** Whether a conditional order has become a plain one under the same id. */
  wasSetOff?: (order: Order) => boolean;

  /** A market order is a limit order at a price that allows for some slippage. */
  marketNeedsPrice?: true;
  /** Allowed prices have so many digits instead of a step. */
  countsPriceDigits?: true;
  /** Coins can be bought at the market by their number, whatever the library says. */
  buysByQuantity?: true;
  attachesNoExits?: true;
  /** Trailing orders have an id by which they can be followed. */
  followsTrailing?: true;
}

const text = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined);
const info = (order: Order) => order.info as Record<string, unknown>;
const one = (positions: Params[]): Wallet[] => [{ id: 'default', balances: [{}], positions }];
const triggerParams = (isConditional: boolean) => (isConditional ? { trigger: true } : {});

/** What every exchange is taken for that has no preset. */
const usual: ExchangeHabits = {
  wallets: async () => one([]),
  openOrderLists: [{}],
  clientId: (id) => ({ clientOrderId: id }),
  changedTrigger: (type, triggerPrice) => ({ type, params: { triggerPrice, trigger: true } }),
  fetchOrder: (exchange, id, symbol, isConditional) => exchange.fetchOrder(id, symbol, triggerParams(isConditional)),
  // Asked for one by our id, some would answer with another order.
  async findByClientId(exchange, id, symbol, isConditional) {
    for (const list of ['fetchOpenOrders', 'fetchClosedOrders', 'fetchOrders'] as const) {
      if (exchange.has[list] !== true) continue;
      const orders = await exchange[list](symbol, undefined, undefined, triggerParams(isConditional));
      const found = orders.find(({ clientOrderId }) => clientOrderId?.includes(id));
      if (found !== undefined) return found;
    }
    throw new errors.OrderNotFound(id);
  },
};

const askByClientId: ExchangeHabits['findByClientId'] = (exchange, id, symbol, isConditional) =>
  exchange.fetchOrder(undefined as never, symbol, { clientOrderId: id, ...triggerParams(isConditional) });

const gateId = (id: string) => id.slice(0, 26);

/** Takes shorter ids. */
const gate: ExchangeHabits = {
  ...usual,
  clientId: (id) => ({ clientOrderId: gateId(id) }),
  findByClientId: (exchange, id, symbol, isConditional) => usual.findByClientId(exchange, gateId(id), symbol, isConditional),
};

const okx: ExchangeHabits = {
  ...usual,
  findByClientId: askByClientId,
  options: { fetchMarkets: { types: ['spot', 'swap', 'future'] }, createOrder: 'privatePostTradeOrder' },
  readsNoCurrencies: true,
  wallets: async () => one([{}]),
  countsProfit: true,
  perpetuals: true,
  followsTrailing: true,
  changesInPlace: true,
  remembersForMs: 2 * 60 * 60_000,
  openOrderLists: [{}, ...['trigger', 'conditional', 'oco', 'move_order_stop'].map((ordType) => ({ trigger: true, ordType }))],
  // Without the usual field the library adds one of its makers.
  clientId: (id, isConditional) => ({ clientOrderId: id, ...(isConditional && { algoClOrdId: id }) }),
  successor: (order) => (info(order)['state'] === 'effective' ? text(info(order)['ordId']) : undefined),
  predecessor: (order) => text(info(order)['algoId']),
  changedTrigger: (_, triggerPrice) => ({ type: 'trigger', params: { newTriggerPx: triggerPrice } }),
};

const bybitLists = [{ type: 'spot' }, { type: 'swap', settleCoin: 'USDT' }, { type: 'swap', settleCoin: 'USDC' }];

async function bybitOrder(
  exchange: Exchange,
  lists: ('fetchOpenOrders' | 'fetchCanceledAndClosedOrders')[],
  symbol: string,
  wanted: Params,
): Promise<Order> {
  for (const list of lists) {
    const [order] = await exchange[list](symbol, undefined, undefined, wanted);
    if (order !== undefined) return order;
  }
  throw new errors.OrderNotFound(JSON.stringify(wanted));
}

const bybit: ExchangeHabits = {
  ...usual,
  options: { fetchMarkets: { types: ['spot', 'linear', 'inverse'] } },
  readsNoCurrencies: true,
  wallets: async () => one([{ settleCoin: 'USDT' }, { settleCoin: 'USDC' }, { subType: 'inverse' }]),
  perpetuals: true,
  buysByQuantity: true,
  changesInPlace: true,
  openOrderLists: bybitLists,
  isConditional: (order) => !['', 'UNKNOWN'].includes(text(info(order)['stopOrderType']) ?? ''),
  wasSetOff: (order) => info(order)['orderStatus'] !== 'Untriggered',
  // The newest 500 orders are in one list, all others in another.
  fetchOrder: (exchange, id, symbol) =>
    exchange.fetchOrder(id, symbol, { acknowledged: true }).catch((error: unknown) => {
      if (error instanceof errors.OrderNotFound) return bybitOrder(exchange, ['fetchCanceledAndClosedOrders'], symbol, { orderId: id });
      throw error;
    }),
  findByClientId: (exchange, id, symbol) =>
    bybitOrder(exchange, ['fetchOpenOrders', 'fetchCanceledAndClosedOrders'], symbol, { orderLinkId: id }),
  changedTrigger: (type, triggerPrice) => ({ type, params: { triggerPrice } }),
};

type Unified = Exchange & {
  handleUTAAndParams: (params: Params, method: string, missing?: boolean) => Promise<[boolean, Params]>;
  privateUtaGetV3AccountSettings: () => Promise<{ data: { holdMode?: string; posMode?: string } }>;
  isUnifiedEnabled: (method: string, ...more: unknown[]) => Promise<[boolean, Params]>;
  publicPostInfo: (params: Params) => Promise<unknown>;
};

/** Remembers what an exchange has said about the account, and asks again after a failure. The library takes a failure for a no. */
function remembered(ask: () => Promise<boolean>): () => Promise<boolean> {
  let answer: boolean | undefined;
  return async () => (answer ??= await ask());
}

const futures = ['USDT-FUTURES', 'USDC-FUTURES'].map((productType) => ({ type: 'swap', productType }));

const bitget: ExchangeHabits = {
  ...usual,
  findByClientId: askByClientId,
  readsNoCurrencies: true,
  countsProfit: true,
  perpetuals: true,
  mend(exchange) {
    const library = exchange as Unified;
    const isUnified = remembered(() =>
      library.privateUtaGetV3AccountSettings().then(
        () => true,
        (error: unknown) => {
          if (error instanceof errors.PermissionDenied) return false;
          if (error instanceof errors.ExchangeError && !(error instanceof errors.AuthenticationError)) return false;
          throw error;
        },
      ),
    );
    const original = library.handleUTAAndParams.bind(library);
    library.handleUTAAndParams = async (params, method, missing) => {
      if (method === 'fetchMarkets' || !library.checkRequiredCredentials(false)) return [false, params];
      library.options['uta'] = await isUnified();
      return original(params, method, missing);
    };
  },
  async wallets(exchange) {
    const [isUnified] = await (exchange as Unified).handleUTAAndParams({}, 'fetchBalance');
    if (isUnified) return [{ id: 'default', balances: [{}], positions: futures }];
    return [
      { id: 'spot', balances: [{ type: 'spot' }], positions: [] },
      { id: 'derivatives', balances: futures, positions: futures },
    ];
  },
  async isHedged(exchange, symbol) {
    const library = exchange as Unified;
    const [isUnified] = await library.handleUTAAndParams({}, 'fetchBalance');
    const { data } = isUnified ? await library.privateUtaGetV3AccountSettings() : { data: (await library.fetchLeverage(symbol)).info };
    return [data.holdMode, data.posMode].includes('hedge_mode');
  },
  openOrderLists: [{ type: 'spot' }, ...futures],
};

const hyperliquid: ExchangeHabits = {
  ...usual,
  options: { fetchMarkets: { types: ['spot', 'swap'] }, builderFee: false, approvedBuilderFee: false },
  readsNoCurrencies: true,
  countsProfit: true,
  perpetuals: true,
  marketNeedsPrice: true,
  countsPriceDigits: true,
  buysByQuantity: true,
  attachesNoExits: true, // the library would give them the id of the order
  mend(exchange) {
    const library = exchange as Unified;
    // On connecting, the library signs a fee for its makers with the owner's key.
    Object.assign(library, { initializeClient: () => Promise.resolve(true) });
    const isUnified = remembered(
      async () =>
        String(await library.publicPostInfo({ type: 'userAbstraction', user: library.walletAddress })).replaceAll('"', '') ===
        'unifiedAccount',
    );
    library.isUnifiedEnabled = async (_method, _address, _refresh, params = {}) => [await isUnified(), params as Params];
  },
  async wallets(exchange) {
    const [isUnified] = await (exchange as Unified).isUnifiedEnabled('fetchBalance');
    if (isUnified) return one([{}]);
    return [
      { id: 'spot', balances: [{ type: 'spot' }], positions: [] },
      { id: 'derivatives', balances: [{ type: 'swap' }], positions: [{}] },
    ];
  },
  clientId: (id) => ({ clientOrderId: `0x${id}` }),
  findByClientId: (exchange, id, symbol) => exchange.fetchOrder(undefined as never, symbol, { clientOrderId: `0x${id}` }),
  fetchOrder: (exchange, id, symbol) => exchange.fetchOrder(id, symbol),
  changedTrigger: (type, triggerPrice) => ({ type, params: { stopLossPrice: triggerPrice } }),
};

const habits = new Map(Object.entries({ okx, bybit, bitget, hyperliquid, gate }));

export const habitsOf = (exchange: string): ExchangeHabits => habits.get(exchange) ?? usual;

/** Some exchanges list the open orders of one symbol only. Those with a preset list all, whatever the library says. */
export const listsOpenOrders = (exchange: Exchange): boolean =>
  habits.has(exchange.id) || exchange.featureValueByType('spot', undefined, 'fetchOpenOrders', 'symbolRequired') !== true;
