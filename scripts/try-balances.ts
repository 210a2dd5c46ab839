// Reads the accounts at exchanges whose keys the environment names, and tells what the engine makes of them beside what the exchange
// says. Nothing is ordered, so keys of real accounts do.
import { systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { readBalances } from '@corvask/uta-broker-ccxt/balances.ts';
import { CoinPrices } from '@corvask/uta-broker-ccxt/coin-prices.ts';
import { ExchangeClient } from '@corvask/uta-broker-ccxt/exchange-client.ts';
import { configSchema } from '@corvask/uta-broker-ccxt/exchange-settings.ts';
import { accountOf, readHoldings } from '@corvask/uta-broker-ccxt/holdings.ts';
import type { Exchange } from 'ccxt';

/**
 * Answers come without types, so a field stays `unknown` until the code that reads it casts it.
 */
type Rows = Record<string, unknown>[];
/** The library's methods for single requests, which its types leave out. */
type Requests = Exchange & Record<string, (params?: object) => Promise<unknown>>;
/**
 * Gets the library's client, not the engine's, and what it resolves to is printed as JSON. A
 * question that rejects ends the trial of its account, so one whose refusal is the answer has to
 * catch it itself.
 */
type Question = (exchange: Requests) => Promise<unknown>;
/** What the documents of an exchange leave open. */
export type Questions = Record<string, Question>;

/**
 * `keys` holds the names of variables, not the keys themselves: `{ apiKey: 'KRAKEN_KEY' }` says
 * that the setting `apiKey` is read from `KRAKEN_KEY`. The caller looks the values up before it
 * connects.
 */
export interface ExchangeAccount {
  exchange: string;
  /** Its settings, and the variables that hold them. */
  keys: Record<string, string>;
  questions?: Questions;
}

/**
 * Gives a value once, in the order of its first appearance: rows of the types main, trade and main
 * give main and trade. A row without the field adds `undefined`, which JSON shows as null. No rows
 * give an empty list.
 */
const values = (rows: unknown, field: string): unknown[] => [...new Set((rows as Rows).map((row) => row[field]))];
/**
 * The type is fixed when the list below is built, and the wallet's address is read only when the
 * question is asked, because there is no client before that.
 */
const hyperliquidWallet =
  (type: string): Question =>
  (exchange) =>
    exchange['publicPostInfo']!({ type, user: exchange.walletAddress });

/**
 * Tried from top to bottom. An entry without questions still gets the lines that `printAccount`
 * writes by itself. The name of a question is printed as it stands, before its answer.
 */
export const exchangeAccounts: ExchangeAccount[] = [
  {
    exchange: 'kraken',
    keys: { apiKey: 'KRAKEN_KEY', secret: 'KRAKEN_SECRET' },
    questions: {
      // It looks at such an order and doesn't take it. The price is one that nobody pays.
      'what an account in Germany is told of a sale for Tether': (exchange) =>
        exchange['privatePostAddOrder']!({
          pair: 'XBTUSDT',
          type: 'sell',
          ordertype: 'limit',
          price: '9000000',
          volume: '0.0001',
          validate: true,
        }).catch(errorMessage),
    },
  },
  {
    exchange: 'binance',
    keys: { apiKey: 'BINANCE_KEY', secret: 'BINANCE_SECRET' },
    questions: {
      'markets that the account may trade': async (exchange) => ((await exchange['privateGetAccount']!()) as Rows[number])['permissions'],
      'what BTC/USDT and BTC/EUR want; the engine takes it for one of each set': async (exchange) => {
        const { symbols } = (await exchange['publicGetExchangeInfo']!({ symbols: '["BTCUSDT","BTCEUR"]' })) as { symbols: Rows };
        return symbols.map(({ symbol, permissionSets }) => ({ symbol, permissionSets }));
      },
    },
  },
  {
    exchange: 'coinbase',
    keys: { apiKey: 'COINBASE_KEY', secret: 'COINBASE_SECRET' },
    questions: {
      'portfolios whose wallets this key sees': async (exchange) => {
        const { accounts } = (await exchange['v3PrivateGetBrokerageAccounts']!()) as { accounts: Rows };
        return values(accounts, 'retail_portfolio_id');
      },
      'terms of the orders that wait; how is one told that was placed there with both exits?': async (exchange) => {
        const { orders } = (await exchange['v3PrivateGetBrokerageOrdersHistoricalBatch']!({ order_status: 'OPEN' })) as { orders: Rows };
        return orders.map((order) => order['order_configuration']);
      },
      'what a wrong key is told': (exchange) => {
        // A second client of the same class gets the spoilt key, so the one that was passed in
        // keeps its own for whatever is asked next. The refusal is caught and becomes the answer;
        // uncaught, it would count as a failure of the whole account.
        const wrong = new (exchange.constructor as new (settings: object) => Requests)({
          apiKey: `${exchange.apiKey}x`,
          secret: exchange.secret,
        });
        return wrong['v3PrivateGetBrokerageAccounts']!().catch(errorMessage);
      },
    },
  },
  {
    exchange: 'kucoin',
    keys: { apiKey: 'KUCOIN_KEY', secret: 'KUCOIN_SECRET', password: 'KUCOIN_PASSPHRASE' },
    questions: {
      'kinds of its wallets; the engine counts "trade_hf" or "trade"': async (exchange) => {
        const { data } = (await exchange['privateGetAccounts']!()) as { data: Rows };
        return values(data, 'type');
      },
    },
  },
  {
    exchange: 'gate',
    keys: { apiKey: 'GATE_KEY', secret: 'GATE_SECRET' },
    questions: {
      'a unified account': async (exchange) => exchange['loadUnifiedStatus']!(),
      'coins in the spot wallet, which should be empty if it is one': async (exchange) =>
        values(await exchange['privateSpotGetAccounts']!(), 'currency'),
    },
  },
  {
    exchange: 'cryptocom',
    keys: { apiKey: 'CRYPTOCOM_KEY', secret: 'CRYPTOCOM_SECRET' },
    questions: {
      'kinds of its open orders; is a stop among them that was placed there before?': async (exchange) => {
        const { result } = (await exchange['v1PrivatePostPrivateGetOpenOrders']!()) as { result: { data: Rows } };
        return values(result.data, 'order_type');
      },
    },
  },
  {
    exchange: 'bitstamp',
    keys: { apiKey: 'BITSTAMP_KEY', secret: 'BITSTAMP_SECRET' },
    questions: {
      'what it tells of one order; the engine takes the side and the price from those that wait': async (exchange) => {
        const trades = (await exchange['privatePostUserTransactions']!()) as Rows;
        // Takes the first row that names an order, and passes over those that don't. If there is
        // none, the next line answers by itself instead of asking for an order without an id.
        const id = trades.find((trade) => trade['order_id'])?.['order_id'];
        return id === undefined ? 'no order yet' : exchange['privatePostOrderStatus']!({ id });
      },
      'what it tells of those that wait; is a stop among them that was placed there before?': (exchange) =>
        exchange['privatePostOpenOrdersAll']!(),
    },
  },
  { exchange: 'bitfinex', keys: { apiKey: 'BITFINEX_KEY', secret: 'BITFINEX_SECRET' } },
  { exchange: 'bitvavo', keys: { apiKey: 'BITVAVO_KEY', secret: 'BITVAVO_SECRET' } },
  { exchange: 'htx', keys: { apiKey: 'HTX_KEY', secret: 'HTX_SECRET' } },
  { exchange: 'mexc', keys: { apiKey: 'MEXC_KEY', secret: 'MEXC_SECRET' } },
  {
    exchange: 'hyperliquid',
    keys: { walletAddress: 'HYPERLIQUID_WALLET' },
    questions: {
      'kind of the account': hyperliquidWallet('userAbstraction'),
      'money of the spot wallet; does it hold what open positions have won?': hyperliquidWallet('spotClearinghouseState'),
      'money of the perpetual wallet; is it told a second time?': hyperliquidWallet('clearinghouseState'),
    },
  },
];

/**
 * Settings that don't fit the schema throw before a request is made. The client is handed out only
 * once `connect` has ended, so callers can ask at once.
 */
export async function connectToExchange(settings: object): Promise<ExchangeClient> {
  const client = new ExchangeClient(configSchema.parse(settings), { fetch, clock: systemClock });
  await client.connect();
  return client;
}

/** Asks the exchange itself, past the engine. */
export async function printAnswers({ exchange }: ExchangeClient, questions: Questions): Promise<void> {
  // Each answer is awaited before the next question is asked, so they appear in the order of the
  // list, and those already printed stay when a later one fails.
  for (const [name, ask] of Object.entries(questions)) console.log(`       ${name}: ${JSON.stringify(await ask(exchange))}`);
}

/**
 * Prints the engine's view first, then the balances and markets as the library tells them, and the
 * questions last. An error isn't caught here: the lines up to it stay, and the caller reports the
 * failure.
 */
export async function printAccount(settings: object, questions: Questions = {}): Promise<void> {
  const client = await connectToExchange(settings);
  const holdings = await readHoldings(client, new CoinPrices(client, systemClock));
  // A coin with a `priceStatus` is taken for one without a price; priced coins leave that field
  // empty.
  const unpriced = holdings.coins.flatMap(({ code, priceStatus }) => (priceStatus ? [code] : []));
  console.log(`       account: ${accountOf(holdings).netLiquidation} USD; without a price: ${unpriced.join(', ') || 'nothing'}`);

  const exchange = client.exchange as Requests;
  const { total } = (await exchange.fetchBalance()) as unknown as { total: Record<string, string> };
  // Amounts are compared as numbers, so '0' and '0.00' both drop out. The names stay as the
  // library gives them, for comparison with the engine's.
  const held = Object.entries(total).flatMap(([name, amount]) => (Number(amount) === 0 ? [] : [name]));
  // The engine's own count of the same account, under its own coin names. A name above without a
  // counterpart here points to money that the engine doesn't count.
  const coins = [...(await readBalances(client))].flatMap(([coin, amount]) => (amount.total.isZero() ? [] : [coin]));
  console.log(`       balances: ${held.join(', ')}; counted as ${coins.join(', ')}`);
  // Only an explicit `false` counts, so a market whose state the library leaves undefined isn't
  // listed. `info` is the exchange's own row, and its `status` is the exchange's word for the
  // state.
  const closed = Object.values(exchange.markets ?? {}).flatMap((market) => (market?.active === false ? [market.info as Rows[number]] : []));
  console.log(`       states of markets that are not open: ${values(closed, 'status').join(', ') || 'none'}`);
  await printAnswers(client, questions);
}
