// For tests: a broker at the stand-in of an exchange, which takes as many requests as the real one.
import type { Clock } from '@corvask/base/clock.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch, type PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { ccxtBroker } from './ccxt-broker.ts';
import { configSchema } from './exchange-settings.ts';
import { countedAnswers } from './stand-ins/request-limits-fixture.ts';

interface Options<C extends Clock> {
  id?: string;
  exchange: string;
  /** The other settings. */
  keys?: object | undefined;
  answer: (request: PeerRequest) => unknown;
  clock?: C;
}

const usualKeys = { apiKey: 'an-api-key', secret: 'YS1zZWNyZXQ=' };

/** Not connected yet. */
export function unopenedExchange<C extends Clock = ReturnType<typeof eagerClock>>(options: Options<C>) {
  const { id = 'x', exchange, keys = usualKeys, answer, clock = eagerClock() as Clock as C } = options;
  const { fetch, requests } = peerFetch(countedAnswers(exchange, clock, answer));
  const settings = configSchema.parse({ exchange, ...keys });
  /** As after a restart: it remembers nothing. */
  const connectAgain = () => ccxtBroker({ id, label: id.toUpperCase(), fetch, clock, settings });
  return { broker: connectAgain(), connectAgain, requests, clock };
}

export async function openExchange<C extends Clock = ReturnType<typeof eagerClock>>(options: Options<C>) {
  const opened = unopenedExchange(options);
  await opened.broker.init();
  return opened;
}
