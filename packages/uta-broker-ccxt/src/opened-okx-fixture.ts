// For tests: a broker at the stand-in of OKX.
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { okxExchange, okxKeys } from '@corvask/testing/okx-exchange.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { ccxtBroker } from './ccxt-broker.ts';
import { configSchema } from './exchange-settings.ts';

type Options = Parameters<typeof okxExchange>[0];

/** Not connected yet. `changed` are settings other than those that fit the exchange. */
export function unopenedOkx(options: Options = {}, changed: object = {}) {
  const okx = okxExchange(options);
  // Regional houses have addresses of their own.
  const { fetch, requests } = peerFetch((request) =>
    okx.answer({ ...request, url: new URL(request.url.pathname + request.url.search, 'https://www.okx.com') }),
  );
  const settings = configSchema.parse({ exchange: 'okx', ...okxKeys, demoTrading: options.demo ?? false, ...changed });
  const clock = eagerClock();
  /** As after a restart: it remembers nothing. */
  const connectAgain = () => ccxtBroker({ id: 'okx', label: 'OKX', settings, fetch, clock });
  return { okx, requests, clock, connectAgain, broker: connectAgain() };
}

export async function openOkx(options: Options = {}) {
  const opened = unopenedOkx(options);
  await opened.broker.init();
  return opened;
}
