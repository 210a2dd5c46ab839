// For tests: a broker at the stand-in of OKX.
import { okxExchange, okxKeys } from '@corvask/testing/okx-exchange.ts';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { unopenedExchange } from './opened-exchange-fixture.ts';

type Options = Parameters<typeof okxExchange>[0];

/** Not connected yet. `changed` are settings other than those that fit the exchange. */
export function unopenedOkx(options: Options = {}, changed: object = {}) {
  const okx = okxExchange(options);
  // Regional houses have addresses of their own.
  const answer = (request: PeerRequest) =>
    okx.answer({ ...request, url: new URL(request.url.pathname + request.url.search, 'https://www.okx.com') });
  const keys = { ...okxKeys, demoTrading: options.demo ?? false, ...changed };
  return { okx, ...unopenedExchange({ id: 'okx', exchange: 'okx', keys, answer }) };
}

export async function openOkx(options: Options = {}) {
  const opened = unopenedOkx(options);
  await opened.broker.init();
  return opened;
}
