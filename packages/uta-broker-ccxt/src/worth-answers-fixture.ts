// For tests: what exchanges answer about markets, prices and balances, in the forms that they document.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';

/** The last price of each market, such as "SOL/USDT"; none while it is suspended. */
type Markets = Record<string, string | undefined>;

const time = 1_893_456_000_000;
const coinsOf = (symbol: string) => symbol.split('/') as [string, string];
const joined = (symbol: string, by: string) => symbol.replace('/', by);
const told = (markets: Markets) => Object.entries(markets).flatMap(([symbol, price]) => (price === undefined ? [] : [{ symbol, price }]));

type Request = Pick<PeerRequest, 'method' | 'url'>;

/** The answers by a part of the path; an unknown one names itself. */
function answering(answers: (request: Request) => Record<string, unknown>) {
  return (request: Request): unknown => {
    const path = request.url.pathname;
    const known = Object.entries(answers(request)).find(([part]) => path.endsWith(part));
    if (known === undefined) throw new Error(`The fixture does not know ${request.method} ${request.url.href}`);
    return known[1];
  };
}

const krakenId = (symbol: string) => joined(symbol, '').replace('BTC', 'XBT');

const krakenPair = (status: string) => (symbol: string) => {
  const [base, quote] = coinsOf(symbol.replace('BTC', 'XBT'));
  const steps = { pair_decimals: 2, lot_decimals: 8, ordermin: '0.0001', fees: [], fees_maker: [], leverage_buy: [] };
  return [krakenId(symbol), { altname: krakenId(symbol), base, quote, status, ...steps }] as const;
};

/** One that is suspended is in no list of prices, but can be asked for by name. */
export const krakenAnswer = (markets: Markets, balances: Record<string, string>, closed: Markets = {}) =>
  answering(({ url }) => {
    const wanted = url.searchParams.get('pair')?.split(',');
    const tickers = [...told(markets), ...(wanted === undefined ? [] : told(closed))].map(({ symbol, price }) => [krakenId(symbol), price]);
    const results = {
      'public/Time': { unixtime: time / 1000 },
      'public/Assets': {},
      'public/AssetPairs': Object.fromEntries([
        ...Object.keys(markets).map(krakenPair('online')),
        ...Object.keys(closed).map(krakenPair('cancel_only')),
      ]),
      'public/Ticker': Object.fromEntries(
        tickers
          .filter(([id = '']) => wanted === undefined || wanted.includes(id))
          .map(([id, price]) => [id, { a: [price], b: [price], c: [price], v: [], p: [], t: [], l: [], h: [] }]),
      ),
      'private/BalanceEx': Object.fromEntries(Object.entries(balances).map(([name, balance]) => [name, { balance, hold_trade: '0' }])),
    };
    return Object.fromEntries(Object.entries(results).map(([path, result]) => [path, { error: [], result }]));
  });

/** Takes one symbol at most when asked for prices. */
export const cryptocomAnswer = (markets: Markets, balances: Record<string, string>) =>
  answering(({ url }) => {
    const wanted = url.searchParams.get('instrument_name');
    const results = {
      'get-currency-networks': { currency_map: {} },
      'get-instruments': {
        data: Object.keys(markets).map((symbol) => {
          const [base_ccy, quote_ccy] = coinsOf(symbol);
          const steps = { quote_decimals: 2, quantity_decimals: 5, price_tick_size: '0.01', qty_tick_size: '0.00001' };
          return {
            symbol: joined(symbol, '_'),
            inst_type: 'CCY_PAIR',
            base_ccy,
            quote_ccy,
            tradable: true,
            expiry_timestamp_ms: 0,
            ...steps,
          };
        }),
      },
      'get-tickers': {
        data: told(markets)
          .map(({ symbol, price }) => ({ i: joined(symbol, '_'), a: price, b: price, k: price, t: time }))
          .filter(({ i }) => wanted === null || i === wanted),
      },
      'user-balance': {
        data: [
          {
            instrument_name: 'USD',
            position_balances: Object.entries(balances).map(([instrument_name, quantity]) => ({
              instrument_name,
              quantity,
              reserved_qty: '0',
            })),
          },
        ],
      },
    };
    return Object.fromEntries(Object.entries(results).map(([path, result]) => [path, { id: 1, code: 0, result }]));
  });

export const binanceAnswer = (markets: Markets, balances: Record<string, string>) =>
  answering(() => ({
    'v3/time': { serverTime: time },
    'capital/config/getall': [],
    'margin/allPairs': [],
    'margin/isolated/allPairs': [],
    'v3/exchangeInfo': {
      symbols: Object.keys(markets).map((symbol) => {
        const [baseAsset, quoteAsset] = coinsOf(symbol);
        return { symbol: joined(symbol, ''), status: 'TRADING', baseAsset, quoteAsset, permissions: ['SPOT'], filters: [] };
      }),
    },
    'v1/exchangeInfo': { symbols: [] },
    'ticker/24hr': told(markets).map(({ symbol, price }) => ({ symbol: joined(symbol, ''), lastPrice: price })),
    'v3/account': { balances: Object.entries(balances).map(([asset, free]) => ({ asset, free, locked: '0' })) },
  }));

/** Wallets come 100 a page; what is told of each one is what is free, and what orders hold. */
export const coinbaseAnswer = (markets: Markets, balances: [coin: string, free: string, hold: string][]) =>
  answering(({ url }) => {
    const start = Number(url.searchParams.get('cursor') ?? 0);
    const products = Object.entries(markets).map(([symbol, price]) => {
      const [base_currency_id, quote_currency_id] = coinsOf(symbol);
      const steps = { base_increment: '0.00000001', quote_increment: '0.01', base_min_size: '0.00000001', price_increment: '0.01' };
      return {
        product_id: joined(symbol, '-'),
        price,
        base_currency_id,
        quote_currency_id,
        product_type: 'SPOT',
        status: 'online',
        ...steps,
      };
    });
    return {
      'v2/time': { data: { epoch: time / 1000 } },
      currencies: { data: [] },
      'currencies/crypto': { data: [] },
      'exchange-rates': { data: { rates: {} } },
      transaction_summary: { fee_tier: {} },
      'market/products': { products: url.searchParams.get('product_type') === 'FUTURE' ? [] : products },
      'brokerage/accounts': {
        accounts: balances.slice(start, start + 100).map(([currency, value, held]) => ({
          currency,
          type: 'ACCOUNT_TYPE_CRYPTO',
          available_balance: { value, currency },
          hold: { value: held, currency },
        })),
        has_next: start + 100 < balances.length,
        cursor: String(start + 100),
      },
    };
  });

/** `mode` 2 is a unified account, whose spot wallet is empty. */
export const gateAnswer = (markets: Markets, balances: Record<string, string>, mode = 1) =>
  answering(({ url }) => ({
    'spot/time': { server_time: time },
    'account/detail': { user_id: 1, key: { mode } },
    'margin/currency_pairs': [],
    'spot/currencies': [],
    'spot/currency_pairs': Object.keys(markets).map((symbol) => {
      const [base, quote] = coinsOf(symbol);
      return { id: joined(symbol, '_'), base, quote, fee: '0.2', amount_precision: 3, precision: 2, trade_status: 'tradable' };
    }),
    'usdt/contracts': [],
    'btc/contracts': [],
    'options/underlyings': [],
    'spot/tickers': told(markets)
      .map(({ symbol, price }) => ({ currency_pair: joined(symbol, '_'), last: price }))
      .filter(({ currency_pair }) => [currency_pair, null].includes(url.searchParams.get('currency_pair'))),
    'unified/accounts': {
      balances: Object.fromEntries(
        Object.entries(balances).map(([coin, available]) => [coin, { available, freeze: '0', equity: available }]),
      ),
    },
    'spot/accounts': mode === 2 ? [] : Object.entries(balances).map(([currency, available]) => ({ currency, available, locked: '0' })),
  }));

function bitvavoTickers(markets: Markets, wanted: string | null) {
  const tickers = told(markets).map(({ symbol, price }) => ({ market: joined(symbol, '-'), last: price }));
  return wanted === null ? tickers : tickers.find(({ market }) => market === wanted);
}

export const bitvavoAnswer = (markets: Markets, balances: Record<string, string>) =>
  answering(({ url }) => ({
    'v2/time': { time },
    assets: [],
    markets: Object.keys(markets).map((symbol) => {
      const [base, quote] = coinsOf(symbol);
      return {
        market: joined(symbol, '-'),
        base,
        quote,
        status: 'trading',
        tickSize: '0.01',
        quantityDecimals: '8',
        notionalDecimals: '2',
      };
    }),
    'ticker/24h': bitvavoTickers(markets, url.searchParams.get('market')),
    balance: Object.entries(balances).map(([symbol, available]) => ({ symbol, available, inOrder: '0' })),
  }));
