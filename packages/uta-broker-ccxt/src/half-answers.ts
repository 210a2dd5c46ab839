// The library reads an answer without its data as "nothing there": no money, no positions, no such order.
import { isRecord } from '@corvask/base/is-record.ts';
import { errors, type Exchange } from 'ccxt';
import { familyNameOf, type FamilyName } from './exchange-families.ts';

interface Answered {
  url: string;
  request: string;
  answer: unknown;
}

const firstOf = (list: unknown): unknown => (Array.isArray(list) ? (list as unknown[])[0] : undefined);
const holds = (record: unknown, name: string): boolean => isRecord(record) && isRecord(record[name]);
const lists = (record: unknown, name: string): boolean => isRecord(record) && Array.isArray(record[name]);

/** The sum comes with what it is the sum of. */
const holdsItsWorth = (balance: unknown): boolean =>
  lists(balance, 'details') && isRecord(balance) && (!(Number(balance['totalEq']) > 0) || firstOf(balance['details']) !== undefined);

/** What an answer of these exchanges has, once it is no error. */
const wholeness: Partial<Record<FamilyName, (answered: Answered) => boolean>> = {
  okx({ url, answer }) {
    if (!isRecord(answer) || !Array.isArray(answer['data'])) return false;
    if (url.includes('/account/balance')) return holdsItsWorth(firstOf(answer['data']));
    return !/\/trade\/order(-algo)?\?/.test(url) || answer['data'].length > 0;
  },
  bybit({ url, answer }) {
    if (!isRecord(answer) || !isRecord(answer['result'])) return false;
    const { list } = answer['result'];
    if (url.includes('/account/wallet-balance')) return lists(firstOf(list), 'coin');
    return !/\/(position\/list|order\/(realtime|history))/.test(url) || Array.isArray(list);
  },
  bitget: ({ url, answer }) =>
    isRecord(answer) && answer['data'] !== undefined && (!/\/(assets|accounts|all-position)\b/.test(url) || answer['data'] !== null),
  hyperliquid({ request, answer }) {
    if (request.includes('"spotClearinghouseState"')) return lists(answer, 'balances');
    if (request.includes('"clearinghouseState"')) return holds(answer, 'marginSummary') && lists(answer, 'assetPositions');
    return answer !== null;
  },
};

/** Has half an answer fail, as a lost one. */
export function refuseHalfAnswers(exchange: Exchange): void {
  const family = familyNameOf(exchange.id);
  const isWhole = family && wholeness[family];
  if (isWhole === undefined) return;
  const findErrors = exchange.handleErrors.bind(exchange);
  exchange.handleErrors = (...args) => {
    const isHandled = findErrors(...args);
    const [status, , url, , , , answer, , request] = args as unknown[];
    if (status !== 200 || isWhole({ url: String(url), request: typeof request === 'string' ? request : '', answer })) return isHandled;
    throw new errors.BadResponse(`${exchange.name} gave half an answer`);
  };
}
