// Any one answer may be that of a proxy, or half an answer. No account is worth less for it, nor off for good.
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { ccxtBroker } from './ccxt-broker.ts';
import { configSchema } from './exchange-settings.ts';
import { exchangeRows, foreignAnswers } from './stand-ins/every-exchange-fixture.ts';
import { ExchangeBook } from './stand-ins/exchange-book-fixture.ts';

test.for(exchangeRows)('at $exchange', async ({ exchange, keys, answers: answersOf, worth = '1200' }) => {
  const settings = configSchema.parse({ exchange, ...keys });
  for (const foreignAnswer of foreignAnswers) {
    for (let struck = 0; ; struck += 1) {
      let count = 0;
      const answer = answersOf(new ExchangeBook());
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
