// Answers that say less than the library reads in them. To it, one without its data means "nothing there": no money, no positions, no
// such order. And one that a proxy has written in the exchange's place is the exchange's "no".
import { isRecord } from '@corvask/base/is-record.ts';
import type { Exchange } from 'ccxt';
import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { UnexplainedStatus } from './exchange-errors.ts';
import { familyNameOf, type FamilyName } from './exchange-families.ts';

interface AnsweredRequest {
  url: string;
  request: string;
  answer: unknown;
}

const firstOf = (list: unknown): unknown => (Array.isArray(list) ? (list as unknown[])[0] : undefined);
const hasRecord = (record: unknown, name: string): boolean => isRecord(record) && isRecord(record[name]);
const hasList = (record: unknown, name: string): boolean => isRecord(record) && Array.isArray(record[name]);

const hasAnyField = (record: unknown, ...fields: string[]): boolean =>
  isRecord(record) && fields.some((field) => record[field] !== undefined);

/** The sum comes with what it is the sum of. */
const holdsItsWorth = (balance: unknown): boolean =>
  hasList(balance, 'details') && isRecord(balance) && (!(Number(balance['totalEq']) > 0) || firstOf(balance['details']) !== undefined);

function isWholeAtBinance({ url, answer }: AnsweredRequest): boolean {
  if (/\/v3\/order\b/.test(url)) return hasAnyField(answer, 'orderId');
  if (/\/v3\/(openOrders|allOrders)\b/.test(url)) return Array.isArray(answer);
  return !/\/v3\/account\b/.test(url) || hasList(answer, 'balances');
}

/** Whether an answer of these exchanges, once it is no error, has all that it should. */
const wholeAnswerChecks: Partial<Record<FamilyName, (answered: AnsweredRequest) => boolean>> = {
  okx({ url, answer }) {
    if (!isRecord(answer) || !Array.isArray(answer['data'])) return false;
    if (url.includes('/account/balance')) return holdsItsWorth(firstOf(answer['data']));
    return !/\/trade\/order(-algo)?\?/.test(url) || answer['data'].length > 0;
  },
  bybit({ url, answer }) {
    if (!isRecord(answer) || !isRecord(answer['result'])) return false;
    const { list } = answer['result'];
    if (url.includes('/account/wallet-balance')) return hasList(firstOf(list), 'coin');
    return !/\/(position\/list|order\/(realtime|history)|instruments-info|tickers)/.test(url) || Array.isArray(list);
  },
  bitget: ({ url, answer }) =>
    isRecord(answer) && answer['data'] !== undefined && (!/\/(assets|accounts|all-position)\b/.test(url) || answer['data'] !== null),
  hyperliquid({ request, answer }) {
    if (request.includes('"spotClearinghouseState"')) return hasList(answer, 'balances');
    if (request.includes('"clearinghouseState"')) return hasRecord(answer, 'marginSummary') && hasList(answer, 'assetPositions');
    if (/"(frontendOpenOrders|userFills\w*)"/.test(request)) return Array.isArray(answer);
    if (/"(action|orderStatus)"/.test(request)) return hasAnyField(answer, 'status');
    return answer !== null;
  },
  kraken: ({ answer }) => isRecord(answer) && answer['result'] !== undefined,
  binance: isWholeAtBinance,
  mexc: isWholeAtBinance, // speaks alike
  coinbase({ url, answer }) {
    if (/\/brokerage\/orders\b/.test(url)) return hasAnyField(answer, 'success', 'results', 'orders', 'order');
    return !/\/brokerage\/accounts\b/.test(url) || hasList(answer, 'accounts');
  },
  kucoin: ({ url, answer }) => !/\/v1\/accounts(\?|$)/.test(url) || hasList(answer, 'data'),
  gate({ url, answer }) {
    if (url.includes('/unified/accounts')) return hasRecord(answer, 'balances');
    return !/\/spot\/(accounts|orders|price_orders|open_orders)/.test(url) || Array.isArray(answer) || hasAnyField(answer, 'id');
  },
  cryptocom({ url, answer }) {
    if (!url.endsWith('/user-balance')) return true;
    return hasRecord(answer, 'result') && hasList(firstOf((answer as { result: { data: unknown } }).result.data), 'position_balances');
  },
};

type OriginCheck = (answer: Record<string, unknown>, status: number) => boolean;

const hasNumberIn =
  (name: string): OriginCheck =>
  (answer) =>
    /^-?\d+$/.test(String(answer[name]));
const isText = (value: unknown): boolean => typeof value === 'string';
/** For exchanges whose answers have a form in common only when they say no. */
const whenRefusing =
  (check: OriginCheck): OriginCheck =>
  (answer, status) =>
    status < 400 || check(answer, status);

/** Whether the exchange has written an answer, and no proxy: it has the form in which the exchange says yes and no. */
const exchangeAnswerChecks: Record<FamilyName, OriginCheck> = {
  okx: hasNumberIn('code'),
  bybit: hasNumberIn('retCode'),
  bitget: hasNumberIn('code'),
  kucoin: hasNumberIn('code'),
  cryptocom: ({ method }) => isText(method),
  htx: ({ status }) => isText(status),
  bitfinex: () => false, // all that it says are lists
  bitstamp: ({ error, status, reason }) => error === undefined && (status !== 'error' || reason !== undefined),
  kraken: ({ error }) => Array.isArray(error),
  hyperliquid: ({ error }) => error === undefined, // it has "status" and "response"
  coinbase: ({ error, message, error_description: description }) => error === undefined || isText(message) || isText(description),
  binance: whenRefusing(hasNumberIn('code')),
  mexc: whenRefusing(hasNumberIn('code')),
  gate: whenRefusing(({ label }) => isText(label)),
  bitvavo: whenRefusing(hasNumberIn('errorCode')),
  gemini: whenRefusing(({ result, reason }) => result === 'error' && isText(reason)),
};

/** Proxies repeat the status of an answer as its code. Only Crypto.com has codes of that size. */
const repeatsStatus = (family: FamilyName | undefined, { code }: Record<string, unknown>): boolean =>
  family !== 'cryptocom' && Number(code) >= 400 && Number(code) < 600;

/** Whether the exchange itself has written an answer. */
function isWrittenByExchange(family: FamilyName | undefined, status: number, answer: unknown): boolean {
  if (isRecord(answer) && repeatsStatus(family, answer)) return false;
  if (family === undefined) return status < 400 || answer !== undefined;
  if (Array.isArray(answer)) return status < 400 || answer[0] === 'error'; // as Bitfinex refuses
  if (!isRecord(answer)) return family === 'hyperliquid' && status < 400; // which also answers with words
  return exchangeAnswerChecks[family](answer, status);
}

/** Whether a request was made with the owner's key. */
const isSigned = (url: unknown, headers: unknown, body: unknown): boolean =>
  /auth|key|sign/i.test(Object.keys(headers ?? {}).join()) || /\b(api_?key|signature)\b/i.test(`${String(url)} ${String(body)}`);

/** At exchanges of no known family. Their empty lists may be right. */
const saysSomething = ({ answer }: AnsweredRequest): boolean =>
  Array.isArray(answer) || (isRecord(answer) && Object.keys(answer).some((name) => !['error', 'code', 'message'].includes(name)));

/** Has half an answer fail, as a lost one, and what a proxy writes in place of the exchange. */
export function refuseHalfAnswers(exchange: Exchange): void {
  const family = familyNameOf(exchange.id);
  const isWhole = (family && wholeAnswerChecks[family]) ?? saysSomething;
  const findErrors = exchange.handleErrors.bind(exchange);
  exchange.handleErrors = (...args) => {
    const [status, reason, url, , , body, answer, headers, request] = args as [number, ...unknown[]];
    const isFromExchange = isWrittenByExchange(family, status, answer);
    const isHandled = isFromExchange ? findErrors(...args) : undefined;
    if (isHandled === undefined && status >= 400) {
      const words = answer === undefined ? '' : `: ${String(body)}`;
      const isKeyRefused = (status === 401 || status === 403) && isSigned(url, headers, request);
      throw new UnexplainedStatus(`${exchange.name} answered ${`${status} ${String(reason)}`.trim()}${words}`, { status, isKeyRefused });
    }
    const asked = { url: String(url), request: typeof request === 'string' ? request : '', answer };
    if (isFromExchange && (status !== 200 || isWhole(asked))) return isHandled;
    throw new errors.BadResponse(`${exchange.name} gave half an answer`);
  };
}
