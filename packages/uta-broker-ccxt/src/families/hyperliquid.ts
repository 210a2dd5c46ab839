import {
  oneWallet,
  rawOrder,
  takesProfit,
  rememberAnswer,
  type ExchangeFamily,
  type Params,
  type FamilyLibrary,
  defaultFamily,
} from '../exchange-family.ts';

interface Token {
  name: string;
  index: number;
}
interface SpotMeta {
  tokens: Token[];
  universe: { tokens: number[] }[];
}

/** Hyperliquid lists several coins of one name. A coin keeps the name if it is the only one traded under it; the others add their number. */
function numberSharedNames(library: FamilyLibrary): void {
  const owners = new Map<string, Set<number>>();
  const mapping = library.options['spotCurrencyMapping'] as Record<string, string>;
  const codeOf = (name: string) => library.safeCurrencyCode(Object.hasOwn(mapping, name) ? mapping[name] : name) as string;
  const dollar = 0;
  const nameOf = (name: string, index: number) => {
    const claims = owners.get(codeOf(name));
    return index === dollar || (claims?.size === 1 && claims.has(index)) ? name : `${name}@${index}`;
  };
  const ask = library.publicPostInfo.bind(library);
  library.publicPostInfo = async (params) => {
    const answer = await ask(params);
    if (params['type'] === 'spotMetaAndAssetCtxs') {
      const [{ tokens, universe }] = answer as [SpotMeta];
      const traded = new Set(universe.flatMap((market) => market.tokens));
      owners.clear();
      for (const { name, index } of tokens) {
        if (traded.has(index)) owners.set(codeOf(name), (owners.get(codeOf(name)) ?? new Set()).add(index));
      }
      for (const token of tokens) token.name = nameOf(token.name, token.index);
    } else if (params['type'] === 'spotClearinghouseState') {
      const { balances } = answer as { balances: { coin: string; token?: number }[] };
      for (const balance of balances) {
        // What was bet on an outcome has no number.
        if (balance.token !== undefined) balance.coin = nameOf(balance.coin, balance.token);
      }
    }
    return answer;
  };
}

export const hyperliquid: ExchangeFamily = {
  ...defaultFamily,
  savedRequestsMs: 30_000,
  options: { fetchMarkets: { types: ['spot', 'swap'] }, builderFee: false, approvedBuilderFee: false },
  readsNoCurrencies: true,
  balancesIncludeProfit: true,
  marketNeedsPrice: true,
  limitsPriceDigits: true,
  correctLibrary(exchange) {
    const library = exchange as FamilyLibrary;
    // On connecting, the library signs a fee for its makers with the owner's key.
    Object.assign(library, { initializeClient: () => Promise.resolve(true) });
    // It knows the names of stops, and takes a take profit for an order with a limit.
    Object.assign(library, { parseOrderType: (name = '') => (name.endsWith('market') ? 'market' : 'limit') });
    numberSharedNames(library);
    const isUnified = rememberAnswer(async () => {
      const kind = String(await library.publicPostInfo({ type: 'userAbstraction', user: library.walletAddress }));
      return /^"?(unifiedAccount|portfolioMargin)"?$/.test(kind);
    });
    library.isUnifiedEnabled = async (_method, _address, _refresh, params = {}) => [await isUnified(), params as Params];
  },
  async wallets(exchange) {
    const [isUnified] = await (exchange as FamilyLibrary).isUnifiedEnabled('fetchBalance');
    if (isUnified) return oneWallet([{}]);
    return [
      { id: 'spot', balanceParams: [{ type: 'spot' }], positionParams: [] },
      { id: 'derivatives', balanceParams: [{ type: 'swap' }], positionParams: [{}] },
    ];
  },
  missingTerms(order) {
    const { order: terms = rawOrder(order) } = rawOrder(order) as { order?: Params }; // one that is asked for by its id comes with its state around it
    return { takesProfit: order.takeProfitPrice !== undefined, endsWithPosition: terms['isPositionTpsl'] === true };
  },
  clientIdOf: (id) => `0x${id}`,
  fetchByClientId: (exchange, id, symbol) => exchange.fetchOrder(undefined as never, symbol, { clientOrderId: id }),
  replacementParams: (id) => ({ clientOrderId: id }),
  changeRequest({ order, onlyReduces, endsWithPosition }, type, triggerPrice) {
    if (endsWithPosition) return undefined; // it makes a new order, which would need a quantity, and not belong to the position any more
    const triggerName = takesProfit(order.orderType) ? 'takeProfitPrice' : 'stopLossPrice';
    return {
      type,
      params: { ...(triggerPrice !== undefined && { [triggerName]: triggerPrice }), ...(onlyReduces && { reduceOnly: true }) },
    };
  },
};
