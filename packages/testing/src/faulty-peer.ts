// What can go wrong on the way to a broker and back, for the stand-ins that are asked over HTTP.
import { STATUS_CODES } from 'node:http';
import type { OutsideRequest } from './outside-world.ts';

/** As `peerFetch` and `outsideWorld` give it. */
export interface BrokerRequest extends Omit<OutsideRequest, 'headers'> {
  headers: Headers | OutsideRequest['headers'];
  signal?: AbortSignal | undefined;
}

export interface PeerFault {
  /** Which ones it strikes, by names such as "POST trade/order". */
  request: RegExp;
  /** "after": the broker has done what was asked. Default "before". */
  when?: 'before' | 'after';
  /**
   * away: no connection comes about; drop: it breaks; hang: no answer ever; a number: that status, with a page instead of an answer; text:
   * that answer.
   */
  act: 'away' | 'drop' | 'hang' | number | { text: string; status?: number };
  /** How often it strikes; once by default. */
  times?: number;
}

export function faultyPeer() {
  const requests: string[] = [];
  const faults: PeerFault[] = [];
  const delayedAnswers: { request: RegExp; until: Promise<void> }[] = [];

  /** Uses up one fault that a test has set for this request: fails, or gives its answer. Undefined where none is set. */
  async function faultResponse(name: string, when: 'before' | 'after', signal?: AbortSignal): Promise<Response | undefined> {
    const fault = faults.find((waiting) => waiting.request.test(name) && (waiting.when ?? 'before') === when);
    if (fault === undefined) return undefined;
    fault.times = (fault.times ?? 1) - 1;
    if (fault.times <= 0) faults.splice(faults.indexOf(fault), 1);
    const { act } = fault;
    if (act === 'away')
      throw new TypeError('fetch failed', { cause: Object.assign(new Error('no such name'), { syscall: 'getaddrinfo' }) });
    if (act === 'drop') throw new TypeError('fetch failed', { cause: new Error('other side closed') });
    if (act === 'hang') {
      await new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error)));
    }
    if (typeof act === 'object') return new Response(act.text, { status: act.status ?? 200 });
    const [status, headers] = [Number(act), { 'content-type': 'text/html' }];
    return new Response('<html><body>Sorry</body></html>', { status, statusText: STATUS_CODES[status] ?? '', headers });
  }

  return {
    /** Gives the answer of `act`, unless something goes wrong. */
    async answer(name: string, signal: AbortSignal | undefined, act: () => Response): Promise<Response> {
      requests.push(name);
      const broken = await faultResponse(name, 'before', signal);
      if (broken !== undefined) return broken;
      const reply = act();
      const waiting = delayedAnswers.findIndex(({ request }) => request.test(name));
      if (waiting >= 0) await delayedAnswers.splice(waiting, 1)[0]?.until;
      return (await faultResponse(name, 'after', signal)) ?? reply;
    },
    /** For the stand-in to hand out. */
    controls: {
      /** What was asked for, such as "POST trade/order". */
      requests,
      fail: (fault: PeerFault) => void faults.push({ ...fault }),
      /** The next such request is looked at right away, and answered then. */
      delayAnswer: (request: RegExp, until: Promise<void>) => void delayedAnswers.push({ request, until }),
      heal: () => void faults.splice(0),
    },
  };
}
