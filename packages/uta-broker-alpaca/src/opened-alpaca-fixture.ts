// For tests: a broker at the stand-in of Alpaca.
import { alpacaExchange, alpacaKeys, type AlpacaOptions } from '@corvask/testing/alpaca-exchange.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { alpacaBroker } from './alpaca-broker.ts';
import { configSchema } from './alpaca-settings.ts';

/** Not connected yet. `changed` are settings other than those that fit the account. */
export function unopenedAlpaca(options: AlpacaOptions = {}, changed: object = {}) {
  const clock = eagerClock();
  const alpaca = alpacaExchange({ clock, ...options });
  const { fetch, requests } = peerFetch(alpaca.answer);
  const settings = configSchema.parse({ ...alpacaKeys, paper: options.paper ?? true, ...changed });
  const connect = (brokerFetch: typeof fetch) => alpacaBroker({ id: 'alpaca', label: 'Alpaca', settings, fetch: brokerFetch, clock });
  /** One more connection to the same account, and how to cut it: then nothing goes out or comes back. */
  function connectCuttable() {
    let isCut = false;
    const cuttableFetch: typeof fetch = async (...request) => {
      const answer = isCut ? undefined : await fetch(...request);
      if (answer === undefined || isCut) throw new TypeError('fetch failed');
      return answer;
    };
    return { broker: connect(cuttableFetch), cut: () => void (isCut = true) };
  }
  return { alpaca, requests, clock, broker: connect(fetch), connectAgain: () => connect(fetch), connectCuttable };
}

export async function openAlpaca(options: AlpacaOptions = {}) {
  const opened = unopenedAlpaca(options);
  await opened.broker.init();
  return opened;
}
