// Any one answer may be that of a proxy, or half an answer. No account is worth less for it, nor off for good.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { unopenedExchange } from './opened-exchange-fixture.ts';
import { exchangeRows, foreignAnswers } from './stand-ins/every-exchange-fixture.ts';
import { ExchangeBook } from './stand-ins/exchange-book-fixture.ts';

test.for(exchangeRows)('at $exchange', async ({ exchange, keys, answers: answersOf, worth = '1200' }) => {
  for (const foreignAnswer of foreignAnswers) {
    for (let struck = 0; ; struck += 1) {
      let count = 0;
      const answer = answersOf(new ExchangeBook());
      const strike = (request: PeerRequest) => (count++ === struck ? foreignAnswer() : answer(request));
      const { broker } = unopenedExchange({ exchange, keys, answer: strike });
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
