// Any one answer may be that of a proxy, or half an answer. No account is worth less for it, nor off for good.
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch, type PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { ccxtBroker } from './ccxt-broker.ts';
import { configSchema } from './exchange-settings.ts';
import { binanceAnswers } from './stand-ins/binance-fixture.ts';
import { bitgetAnswers } from './stand-ins/bitget-fixture.ts';
import { unifiedBitgetAnswers } from './stand-ins/bitget-unified-fixture.ts';
import { bitvavoAnswers } from './stand-ins/bitvavo-fixture.ts';
import { bybitAnswers } from './stand-ins/bybit-fixture.ts';
import { coinbaseAnswers } from './stand-ins/coinbase-fixture.ts';
import { cryptocomAnswers } from './stand-ins/cryptocom-fixture.ts';
import { gateAnswers } from './stand-ins/gate-fixture.ts';
import { hyperliquidAnswers } from './stand-ins/hyperliquid-fixture.ts';
import { krakenAnswers } from './stand-ins/kraken-fixture.ts';
import { kucoinAnswers } from './stand-ins/kucoin-fixture.ts';
import { mexcAnswers } from './stand-ins/mexc-fixture.ts';
import { OrderBook } from './stand-ins/order-book-fixture.ts';

const keys = { apiKey: 'an-api-key', secret: 'c2VjcmV0', password: 'a-password' };
const wallet = { walletAddress: `0x${'1'.repeat(40)}`, privateKey: `0x${'2'.repeat(64)}` };

const foreignAnswers: (() => Response)[] = [
  () => Response.json({}),
  () => new Response('null'),
  () => new Response(''),
  () => new Response('<html>', { status: 502 }),
  () => new Response('Too many requests', { status: 429 }),
  () => Response.json({ message: 'Forbidden' }, { status: 403 }),
  () => Response.json({ error: 'upstream' }),
  () => Response.json({ code: 502, message: 'Bad gateway' }),
];

test.for<[exchange: string, answersOf: (book: OrderBook) => (request: PeerRequest) => unknown, worth: string]>([
  ['binance', binanceAnswers, '1200'],
  ['bitget', bitgetAnswers, '1230'],
  ['bitget', unifiedBitgetAnswers, '1230'],
  ['bitvavo', bitvavoAnswers, '1200'],
  ['bybit', bybitAnswers(), '1230'],
  ['coinbase', coinbaseAnswers, '1200'],
  ['cryptocom', cryptocomAnswers, '1200'],
  ['gate', gateAnswers, '1200'],
  ['hyperliquid', hyperliquidAnswers, '1230'],
  ['kraken', krakenAnswers, '1200'],
  ['kucoin', kucoinAnswers, '1200'],
  ['mexc', mexcAnswers, '1200'],
])('at %s', async ([exchange, answersOf, worth]) => {
  const settings = configSchema.parse({ exchange, ...(exchange === 'hyperliquid' ? wallet : keys) });
  for (const foreignAnswer of foreignAnswers) {
    for (let struck = 0; ; struck += 1) {
      let count = 0;
      const answer = answersOf(new OrderBook());
      const { fetch } = peerFetch((request) => (count++ === struck ? foreignAnswer() : answer(request)));
      const broker = ccxtBroker({ id: 'a', label: 'A', fetch, clock: eagerClock(), settings });
      const read = async () => {
        await broker.init();
        return (await broker.getAccount()).netLiquidation;
      };
      const first = await read().catch((error: { permanent?: boolean }) => error);
      if (typeof first === 'string') expect(first).toBe(worth);
      else expect(first.permanent).toBe(false);
      if (count <= struck) break;
      expect(await read()).toBe(worth);
    }
  }
});
