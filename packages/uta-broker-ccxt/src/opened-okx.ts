// For tests: a broker at the stand-in of OKX.
import type { Clock } from '@corvask/base/clock.ts';
import { okxExchange, okxKeys } from '@corvask/testing/okx-exchange.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { ccxtBroker } from './ccxt-broker.ts';
import { configSchema } from './exchange-settings.ts';

const speed = 50;

/** Real time, but fifty times as fast: a minute of looking for an order lasts a second. */
export const fastClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now() * speed,
  after(ms, task) {
    const timer = setTimeout(task, ms / speed);
    return () => clearTimeout(timer);
  },
};

type Options = Parameters<typeof okxExchange>[0];

/** Not connected yet. `changed` are settings other than those that fit the exchange. */
export function okxBroker(options: Options = {}, changed: object = {}) {
  const okx = okxExchange(options);
  const { fetch, requests } = peerFetch(okx.answer);
  const settings = configSchema.parse({ exchange: 'okx', ...okxKeys, demoTrading: options?.demo ?? false, ...changed });
  return { okx, requests, broker: ccxtBroker({ id: 'okx', label: 'OKX', settings, fetch, clock: fastClock }) };
}

export async function openOkx(options: Options = {}) {
  const opened = okxBroker(options);
  await opened.broker.init();
  return opened;
}
