// Any one answer may be that of a proxy, or half an answer. No account is worth less for it, nor off for good.
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch, type PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { ccxtBroker } from './ccxt-broker.ts';
import { bitgetAnswer, bybitAnswer, hyperliquidAnswer } from './exchange-answers-fixture.ts';
import { configSchema } from './exchange-settings.ts';
import { binanceAnswer, bitvavoAnswer, coinbaseAnswer, cryptocomAnswer, gateAnswer, krakenAnswer } from './worth-answers-fixture.ts';

const keys = { apiKey: 'an-api-key', secret: 'c2VjcmV0', password: 'a-password' };
const wallet = { walletAddress: `0x${'1'.repeat(40)}`, privateKey: `0x${'2'.repeat(64)}` };
const inDollars = { 'BTC/USD': '60000' };
const inTether = { 'BTC/USDT': '60000' };
const held = { USDT: '1000', BTC: '0.5' };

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

test.for<[exchange: string, answer: (request: PeerRequest) => unknown, worth: string]>([
  ['kraken', krakenAnswer(inDollars, { 'USD.F': '1000', 'XBT.F': '0.5' }), '31000'],
  ['binance', binanceAnswer(inTether, held), '31000'],
  [
    'coinbase',
    coinbaseAnswer(inDollars, [
      ['USD', '1000', '0'],
      ['BTC', '0.5', '0'],
    ]),
    '31000',
  ],
  ['gate', gateAnswer(inTether, held, 2), '31000'],
  ['cryptocom', cryptocomAnswer(inTether, held), '31000'],
  ['bitvavo', bitvavoAnswer({ 'BTC/EUR': '48000', 'USDC/EUR': '0.8' }, { EUR: '800', BTC: '0.5' }), '31000'],
  ['bybit', bybitAnswer, '1230'],
  ['bitget', bitgetAnswer, '1230'],
  ['hyperliquid', hyperliquidAnswer, '1230'],
])('at %s', async ([exchange, answer, worth]) => {
  const settings = configSchema.parse({ exchange, ...(exchange === 'hyperliquid' ? wallet : keys) });
  for (const foreignAnswer of foreignAnswers) {
    for (let struck = 0; ; struck += 1) {
      let count = 0;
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
