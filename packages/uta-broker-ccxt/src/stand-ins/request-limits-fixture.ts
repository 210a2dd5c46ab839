// For tests: how many requests each exchange takes, by its documents, and what it says to one more. What an exchange counts by address only
// some documents tell; the words of most refusals are only remembered.
import type { Clock } from '@corvask/base/clock.ts';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { requestCounter } from '@corvask/testing/request-limit.ts';
import { familyNameOf, type FamilyName } from '../exchange-families.ts';

/** Requests that are counted together: at once after a quiet time, in which time one more, and which of them count for more than one. */
type Count = [requests: RegExp, atOnce: number, msPerRequest: number, costs?: [requests: RegExp, cost: number][]];

interface Limits {
  /** The first that fits a request counts it. Each address is counted by itself where `byAddress` is set. */
  counts: Count[];
  byAddress?: true;
  refusal: [status: number, answer: unknown];
}

/** Requests as `GET host/path?query body`. */
const limits: Record<FamilyName, Limits> = {
  binance: {
    counts: [
      [
        /./,
        6000,
        10,
        [
          [/openOrders\?(?!.*symbol=)|ticker\/24hr(?!\?symbol=)/, 80],
          [/account|exchangeInfo|allOrders/, 20],
          [/openOrders/, 6],
          [/GET .*order/, 4],
        ],
      ],
    ],
    refusal: [429, { code: -1003, msg: 'Too much request weight used; current limit is 6000 request weight per 1 MINUTE.' }],
  },
  bitfinex: { counts: [[/./, 90, 667]], byAddress: true, refusal: [429, ['error', 11_010, 'ratelimit: error']] },
  bitget: {
    counts: [
      [/position/, 5, 200],
      [/order|assets|accounts/, 10, 100],
      [/./, 20, 50],
    ],
    byAddress: true,
    refusal: [429, { code: '429', msg: 'Too many requests', data: null }],
  },
  bitstamp: { counts: [[/./, 400, 60]], refusal: [400, { status: 'error', reason: 'Request rate limit exceeded.', code: '400.002' }] },
  bitvavo: {
    counts: [
      [
        /./,
        1000,
        60,
        [
          [/(ordersOpen|ticker\/\w+)(?!\?market=)/, 25],
          [/balance|orders/, 5],
        ],
      ],
    ],
    refusal: [429, { errorCode: 105, error: 'Your IP or API key has been banned for not respecting the rate limit.' }],
  },
  bybit: {
    counts: [
      [/POST/, 20, 50],
      [/query-api/, 10, 100],
      [/./, 50, 20],
    ],
    byAddress: true,
    refusal: [200, { retCode: 10_006, retMsg: 'Too many visits. Exceeded the API Rate Limit.', result: {} }],
  },
  coinbase: {
    counts: [
      [/\/market\/|\/v2\/|\/time/, 10, 100],
      [/./, 30, 33],
    ],
    refusal: [429, { errors: [{ id: 'rate_limit_exceeded', message: 'Too many requests' }] }],
  },
  cryptocom: {
    counts: [
      [/public/, 100, 10],
      [/get-order-detail/, 30, 3.4],
      [/create-order|cancel-order/, 15, 6.7],
      [/./, 3, 34],
    ],
    byAddress: true,
    refusal: [429, { id: 1, code: 42_901, message: 'RATE_LIMIT_EXCEEDED' }],
  },
  gate: {
    counts: [
      [/POST .*orders/, 10, 100],
      [/./, 200, 50],
    ],
    byAddress: true,
    refusal: [429, { label: 'TOO_MANY_REQUESTS', message: 'Request Rate limit Exceeded' }],
  },
  gemini: {
    counts: [
      [/GET/, 7, 500],
      [/./, 15, 100],
    ],
    refusal: [429, { result: 'error', reason: 'RateLimit', message: 'Requests were made too frequently' }],
  },
  htx: {
    counts: [
      [/GET .*order/, 50, 40],
      [/market/, 10, 100],
      [/./, 100, 20],
    ],
    byAddress: true,
    refusal: [200, { status: 'error', 'err-code': 'rate-too-many-requests', 'err-msg': 'exceeded rate limit', data: null }],
  },
  hyperliquid: {
    counts: [
      [
        /./,
        1200,
        50,
        [
          [/\/exchange/, 1],
          [/"type":"(clearinghouseState|spotClearinghouseState|orderStatus|allMids|l2Book|exchangeStatus)"/, 2],
          [/./, 20],
        ],
      ],
    ],
    refusal: [429, null],
  },
  kraken: {
    counts: [
      [/public/, 15, 1000],
      [/AddOrder|CancelOrder/, Infinity, 1],
      [/./, 15, 3000, [[/TradesHistory|Ledgers/, 2]]],
    ],
    refusal: [200, { error: ['EAPI:Rate limit exceeded'] }],
  },
  kucoin: {
    counts: [
      [/\/market|symbols|currencies|timestamp/, 2000, 15, [[/allTickers/, 15]]],
      [
        /./,
        4000,
        7.5,
        [
          [/stop-order/, 8],
          [/accounts/, 5],
          [/GET/, 2],
        ],
      ],
    ],
    refusal: [429, { code: '429000', msg: 'Too many requests in a short period of time, please retry later' }],
  },
  mexc: {
    counts: [
      [
        /./,
        500,
        20,
        [
          [/ticker\/24hr(?!\?symbol=)/, 40],
          [/account|exchangeInfo|allOrders/, 10],
          [/openOrders/, 3],
          [/GET .*order/, 2],
        ],
      ],
    ],
    byAddress: true,
    refusal: [429, { code: 429, msg: 'Too Many Requests' }],
  },
  okx: {
    counts: [
      [/account\/config/, 5, 400],
      [/account|public\/time/, 10, 200],
      [/trade\/(order|orders-pending|cancel-order)\b/, 60, 33],
      [/./, 20, 100],
    ],
    byAddress: true,
    refusal: [429, { code: '50011', msg: 'Too Many Requests', data: [] }],
  },
};

/** Lets an exchange answer as many requests as it takes, counted by the clock of the test. Others have no limit that is known here. */
export function countedAnswers<R extends Pick<PeerRequest, 'method' | 'url' | 'body'>, T>(
  exchange: string,
  clock: Clock,
  answer: (request: R) => T,
): (request: R) => T | Response {
  const family = familyNameOf(exchange);
  if (family === undefined) return answer;
  const { counts, byAddress, refusal } = limits[family];
  const counters = new Map<string, ReturnType<typeof requestCounter>>();
  return (request) => {
    const { method, url, body } = request;
    const address = `${method} ${url.host}${url.pathname}`;
    const sent = `${address}${url.search} ${body}`;
    const count = counts.find(([requests]) => requests.test(sent))!;
    const [requests, atOnce, msPerRequest, costs = []] = count;
    const name = byAddress ? address : String(requests);
    const take = counters.get(name) ?? requestCounter({ atOnce, msPerRequest }, clock);
    counters.set(name, take);
    if (take(costs.find(([costly]) => costly.test(sent))?.[1])) return answer(request);
    const [status, words] = refusal;
    return Response.json(words, { status });
  };
}
