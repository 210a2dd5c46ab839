// For tests: a stand-in for every family of exchanges and its regional houses, and what a proxy may answer in their place.
import { generateKeyPairSync } from 'node:crypto';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { binanceAnswers } from './binance-fixture.ts';
import { bitgetAnswers } from './bitget-fixture.ts';
import { bybitAnswers } from './bybit-fixture.ts';
import { coinbaseAnswers } from './coinbase-fixture.ts';
import { cryptocomAnswers } from './cryptocom-fixture.ts';
import { gateAnswers } from './gate-fixture.ts';
import { hyperliquidAnswers } from './hyperliquid-fixture.ts';
import { krakenAnswers } from './kraken-fixture.ts';
import { kucoinAnswers, oldKucoinAnswers, unifiedKucoinAnswers } from './kucoin-fixture.ts';
import { mexcAnswers } from './mexc-fixture.ts';
import { unifiedBitgetAnswers } from './bitget-unified-fixture.ts';
import type { ExchangeBook } from './exchange-book-fixture.ts';

const keys = { apiKey: 'an-api-key', secret: 'YS1zZWNyZXQ=', password: 'a-password' };
const { privateKey } = generateKeyPairSync('ec', {
  namedCurve: 'prime256v1',
  privateKeyEncoding: { type: 'sec1', format: 'pem' },
  publicKeyEncoding: { type: 'spki', format: 'pem' },
});
const wallet = { walletAddress: `0x${'1'.repeat(40)}`, privateKey: `0x${'2'.repeat(64)}` };

export interface ExchangeRow {
  exchange: string;
  answers: (book: ExchangeBook) => (request: PeerRequest) => unknown;
  key?: string;
  keys: object;
  worth?: string;
  /** The name of the book that the orders are in. */
  bookMarket?: string;
  /** Open orders are listed for one market at a time, and the exchange doesn't tell for which. */
  listsByMarket?: true;
  /** The library has no way to buy for an amount of money there. */
  takesNoMoney?: true;
}

export const exchangeRows: ExchangeRow[] = [
  { exchange: 'binance', keys, answers: binanceAnswers },
  { exchange: 'binanceus', keys, answers: binanceAnswers },
  { exchange: 'kraken', keys, answers: krakenAnswers, key: 'SOL/USD' },
  { exchange: 'coinbase', answers: coinbaseAnswers, key: 'SOL/USDC', keys: { apiKey: 'organizations/a/apiKeys/b', secret: privateKey } },
  { exchange: 'kucoin', keys, answers: kucoinAnswers },
  { exchange: 'kucoin', keys, answers: oldKucoinAnswers },
  { exchange: 'kucoin', keys, answers: unifiedKucoinAnswers, listsByMarket: true },
  { exchange: 'gate', keys, answers: gateAnswers },
  { exchange: 'gateeu', keys, answers: gateAnswers },
  { exchange: 'mexc', keys, answers: mexcAnswers, listsByMarket: true },
  { exchange: 'bybit', keys, answers: bybitAnswers(), worth: '1230', bookMarket: 'spot' },
  { exchange: 'bybiteu', keys, answers: bybitAnswers(), bookMarket: 'spot' },
  { exchange: 'bitget', keys, answers: bitgetAnswers, worth: '1230' },
  { exchange: 'bitget', keys, answers: unifiedBitgetAnswers, worth: '1230' },
  { exchange: 'hyperliquid', answers: hyperliquidAnswers, key: 'SOL/USDC:USDC', keys: wallet, worth: '1230', takesNoMoney: true },
  { exchange: 'cryptocom', keys, answers: cryptocomAnswers, takesNoMoney: true },
];

const failOnTheWay = (): never => {
  throw new TypeError('fetch failed');
};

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
