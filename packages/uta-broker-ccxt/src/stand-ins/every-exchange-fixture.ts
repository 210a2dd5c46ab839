// For tests: a stand-in for every family of exchanges and its regional houses, and what a proxy may answer in their place.
import { generateKeyPairSync } from 'node:crypto';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { binanceAnswers } from './binance-fixture.ts';
import { bitfinexAnswers } from './bitfinex-fixture.ts';
import { bitgetAnswers } from './bitget-fixture.ts';
import { bitstampAnswers } from './bitstamp-fixture.ts';
import { bitvavoAnswers } from './bitvavo-fixture.ts';
import { bybitAnswers } from './bybit-fixture.ts';
import { coinbaseAnswers } from './coinbase-fixture.ts';
import { cryptocomAnswers } from './cryptocom-fixture.ts';
import { gateAnswers } from './gate-fixture.ts';
import { geminiAnswers } from './gemini-fixture.ts';
import { htxAnswers } from './htx-fixture.ts';
import { hyperliquidAnswers } from './hyperliquid-fixture.ts';
import { krakenAnswers } from './kraken-fixture.ts';
import { kucoinAnswers, oldKucoinAnswers, unifiedKucoinAnswers } from './kucoin-fixture.ts';
import { mexcAnswers } from './mexc-fixture.ts';
import { okxAnswers } from './okx-fixture.ts';
import { unifiedBitgetAnswers } from './bitget-unified-fixture.ts';
import type { ExchangeBook, Fields } from './exchange-book-fixture.ts';

/**
 * One object shared by the rows that name it, so a change made through one row would show in the
 * others. Coinbase, Gemini and Hyperliquid have keys of another form and bring their own.
 */
const keys = { apiKey: 'an-api-key', secret: 'YS1zZWNyZXQ=', password: 'a-password' };
/**
 * Coinbase's requests are signed with an elliptic curve key, so its secret has to be one that can
 * be parsed, not just some text. The encodings make the result PEM text instead of a key object.
 * The key is new each time this module loads, so no test can expect a fixed signature.
 */
const { privateKey } = generateKeyPairSync('ec', {
  namedCurve: 'prime256v1',
  privateKeyEncoding: { type: 'sec1', format: 'pem' },
  publicKeyEncoding: { type: 'spki', format: 'pem' },
});
/**
 * Only the lengths matter here: 40 hex digits for an address of 20 bytes, 64 for a key of 32. The
 * address is not derived from the key. This privateKey is a member of its own and has nothing to
 * do with the constant above.
 */
const wallet = { walletAddress: `0x${'1'.repeat(40)}`, privateKey: `0x${'2'.repeat(64)}` };

export interface ExchangeRow {
  /**
   * Not unique: kucoin has three rows and bitget two, with different answers each, so a test that
   * needs a distinct title or key must add something to it. Regional houses such as binanceus have
   * a name of their own but share the answers of their family.
   */
  exchange: string;
  answers: (book: ExchangeBook) => (request: PeerRequest) => unknown;
  /**
   * The market in the library's form, base before quote, such as "SOL/USDC"; a contract adds the
   * coin it settles in, as in "SOL/USDC:USDC". Rows without it leave the market to whoever reads
   * them.
   */
  key?: string;
  /**
   * Loosely typed because the forms differ: an apiKey with a secret, with or without a password,
   * or a wallet's address with its private key.
   */
  keys: object;
  /**
   * A decimal amount as text. It belongs to the row and not to the answers: bybit has one, while
   * bybiteu, with the same answers, has none.
   */
  worth?: string;
  /** How it tells of a stop that the owner has placed there himself. Without it, a limit holds his coins in the day of this exchange. */
  stop?: Fields;
  /** The status and the answer by which it refuses an order for more than there is. */
  refusal: [status: number, answer: object];
  /** The name of the book that the orders are in. */
  bookMarket?: string;
  /** Open orders are listed for one market at a time, and the exchange doesn't tell for which. */
  listsByMarket?: true;
  /** The library has no way to buy for an amount of money there. */
  takesNoMoney?: true;
}

/** What each says to an order for more than there is, and of a stop that the owner has placed there himself. */
const words = {
  binance: {
    refusal: [400, { code: -2010, msg: 'Account has insufficient balance for requested action.' }],
    stop: { type: 'STOP_LOSS_LIMIT', stopPrice: '80', price: '79' },
  },
  kraken: { refusal: [200, { error: ['EOrder:Insufficient funds'] }], stop: { ordertype: 'stop-loss', price: '80' } },
  coinbase: {
    refusal: [200, { success: false, error_response: { error: 'INSUFFICIENT_FUND', message: 'Insufficient balance in source account' } }],
    stop: {
      order_type: 'STOP_LIMIT',
      order_configuration: { stop_limit_stop_limit_gtc: { base_size: '2', limit_price: '79', stop_price: '80' } },
    },
  },
  kucoin: { refusal: [200, { code: '200004', msg: 'Balance insufficient!' }], stop: { stop: 'loss', stopPrice: '80' } },
  gate: {
    refusal: [400, { label: 'BALANCE_NOT_ENOUGH', message: 'Not enough balance' }],
    stop: { trigger: { price: '80', rule: '<=', expiration: 2_592_000 } },
  },
  mexc: { refusal: [400, { code: 30_004, msg: 'Insufficient position' }] },
  bybit: { refusal: [200, { retCode: 170_131, retMsg: 'Insufficient balance.', result: {} }] },
  bitget: {
    refusal: [400, { code: '43012', msg: 'Insufficient balance', data: null }],
    stop: { triggerPrice: '80', triggerType: 'fill_price' },
  },
  hyperliquid: {
    refusal: [
      200,
      { status: 'ok', response: { type: 'order', data: { statuses: [{ error: 'Insufficient margin to place order. asset=0' }] } } },
    ],
  },
  cryptocom: {
    refusal: [400, { id: 1, method: 'private/create-order', code: 306, message: 'INSUFFICIENT_AVAILABLE_BALANCE' }],
    stop: { order_type: 'STOP_LOSS', ref_price: '80', limit_price: '0' },
  },
  bitstamp: {
    refusal: [
      400,
      { status: 'error', reason: { __all__: ['You have only 10.00 USD available. Check your account balance for details.'] } },
    ],
  },
  bitfinex: {
    refusal: [500, ['error', 10_001, 'Invalid order: not enough exchange balance for 1.0 SOLUSD at 90.0']],
    stop: { 8: 'EXCHANGE STOP', 16: 80 },
  },
  gemini: {
    refusal: [406, { result: 'error', reason: 'InsufficientFunds', message: 'Failed to place buy order: insufficient funds' }],
    stop: { type: 'exchange stop limit', stop_price: '80.00', price: '79.00' },
  },
  bitvavo: {
    refusal: [400, { errorCode: 216, error: 'You do not have sufficient balance to complete this operation.' }],
    stop: { orderType: 'stopLoss', triggerPrice: '80' },
  },
  okx: {
    refusal: [
      200,
      { code: '1', msg: 'All operations failed', data: [{ ordId: '', sCode: '51008', sMsg: 'Order failed. Insufficient USDT balance.' }] },
    ],
  },
  htx: {
    refusal: [
      200,
      {
        status: 'error',
        'err-code': 'account-frozen-balance-insufficient-error',
        'err-msg': 'trade account balance is not enough, left: `0.0027`',
        data: null,
      },
    ],
    stop: { type: 'sell-stop-limit', 'stop-price': '80', operator: 'lte', price: '79' },
  },
} satisfies Record<string, Pick<ExchangeRow, 'refusal' | 'stop'>>;

/**
 * The words are spread last, so they win over a refusal or stop written earlier in a row. The
 * unified rows of kucoin and bitget take only the refusal from them, which leaves these rows
 * without a stop. Bybit's answers take options before the book, hence the extra call there; a row
 * that passed the bare function would hand the book in as options.
 */
export const exchangeRows: ExchangeRow[] = [
  { exchange: 'binance', keys, answers: binanceAnswers, ...words.binance },
  { exchange: 'binanceus', keys, answers: binanceAnswers, ...words.binance },
  { exchange: 'kraken', keys, answers: krakenAnswers, key: 'SOL/USD', ...words.kraken },
  {
    exchange: 'coinbase',
    answers: coinbaseAnswers,
    key: 'SOL/USDC',
    keys: { apiKey: 'organizations/a/apiKeys/b', secret: privateKey },
    ...words.coinbase,
  },
  { exchange: 'okx', keys, answers: okxAnswers, ...words.okx },
  { exchange: 'myokx', keys, answers: okxAnswers, ...words.okx },
  { exchange: 'kucoin', keys, answers: kucoinAnswers, ...words.kucoin },
  { exchange: 'kucoin', keys, answers: oldKucoinAnswers, ...words.kucoin },
  { exchange: 'kucoin', keys, answers: unifiedKucoinAnswers, listsByMarket: true, refusal: words.kucoin.refusal },
  { exchange: 'gate', keys, answers: gateAnswers, ...words.gate },
  { exchange: 'gateeu', keys, answers: gateAnswers, ...words.gate },
  { exchange: 'mexc', keys, answers: mexcAnswers, listsByMarket: true, ...words.mexc },
  { exchange: 'bybit', keys, answers: bybitAnswers(), worth: '1230', bookMarket: 'spot', ...words.bybit },
  { exchange: 'bybiteu', keys, answers: bybitAnswers(), bookMarket: 'spot', ...words.bybit },
  { exchange: 'bitget', keys, answers: bitgetAnswers, worth: '1230', ...words.bitget },
  { exchange: 'bitget', keys, answers: unifiedBitgetAnswers, worth: '1230', refusal: words.bitget.refusal },
  {
    exchange: 'hyperliquid',
    answers: hyperliquidAnswers,
    key: 'SOL/USDC:USDC',
    keys: wallet,
    worth: '1230',
    takesNoMoney: true,
    ...words.hyperliquid,
  },
  { exchange: 'cryptocom', keys, answers: cryptocomAnswers, takesNoMoney: true, ...words.cryptocom },
  {
    exchange: 'bitfinex',
    keys,
    answers: bitfinexAnswers,
    key: 'SOL/USD',
    takesNoMoney: true,
    ...words.bitfinex,
  },
  {
    exchange: 'gemini',
    answers: geminiAnswers,
    key: 'SOL/USD',
    keys: { apiKey: 'account-key', secret: 'a-secret' },
    takesNoMoney: true,
    ...words.gemini,
  },
  {
    exchange: 'bitvavo',
    keys,
    answers: bitvavoAnswers,
    key: 'SOL/EUR',
    worth: '1500',
    takesNoMoney: true,
    ...words.bitvavo,
  },
  { exchange: 'htx', keys, answers: htxAnswers, ...words.htx },
  { exchange: 'bitstamp', keys, answers: bitstampAnswers, key: 'SOL/USD', takesNoMoney: true, ...words.bitstamp },
];

/**
 * Throws where the others answer, as fetch rejects with a TypeError when no response arrives. Its
 * type of never lets it stand in a list of functions that give a Response.
 */
const failOnTheWay = (): never => {
  throw new TypeError('fetch failed');
};

/**
 * Functions and not ready responses, because a body can be read only once and each use needs a new
 * one. They run from a failed connection through bodies that are empty, cut off or not JSON to
 * refusals with a status of their own. The last two, like the empty object and null, come with
 * status 200, so a caller that looks only at the status would take them for the exchange's answer.
 */
export const foreignAnswers: (() => Response)[] = [
  failOnTheWay,
  () => Response.json({}),
  () => new Response('null'),
  () => new Response(''),
  () => new Response('{"'),
  () => new Response('<html>', { status: 502 }),
  () => new Response('Too many requests', { status: 429 }),
  () => Response.json({ message: 'Forbidden' }, { status: 403 }),
  () => Response.json({ message: 'Not found' }, { status: 404 }),
  () => Response.json({ error: 'upstream' }),
  () => Response.json({ code: 502, message: 'Bad gateway' }),
];
