import type { Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { IBroker, Position } from '@corvask/uta-protocol/broker.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import { accountIdStorage } from './current-account.ts';

const seconds = 1000;
const usualTimeLimit = 20 * seconds;
const timeLimits: Partial<Record<PropertyKey, number>> = {
  init: 60 * seconds,
  getHistorical: 60 * seconds,
  refreshCatalog: 300 * seconds,
  // Nothing else can be done meanwhile, such as cancelling an order. What was sent is looked for afterwards.
  placeOrder: 45 * seconds,
  modifyOrder: 45 * seconds,
  closePosition: 45 * seconds,
  cancelOrder: 45 * seconds,
} satisfies Partial<Record<keyof IBroker, number>>;

/** How long a list of positions or orders may be: each commit keeps them all. No account of one owner comes near. */
const maxRows = 5000;
const limitedLists = new Set(['getPositions', 'getOrders', 'getOpenOrders', 'getEndedStops'] satisfies (keyof IBroker)[] as string[]);
const recordReadings = new Set([
  'getPositions',
  'getOrder',
  'getOrders',
  'getOpenOrders',
  'getEndedStops',
  'getQuote',
  'getContractDetails',
  'searchContracts',
] satisfies (keyof IBroker)[] as string[]);

interface InstrumentRecord {
  contract: Contract;
}

/**
 * The same broker, but every call ends: one without an answer in time fails as lost, and what it still brings is ignored. A list of more
 * positions or orders than the process could go through beside its other work is an error as well. Every position, order, price or
 * description of an instrument that it tells goes through `complete`, and each list of all positions then to `notePositions`.
 */
export function timeLimitedBroker(
  broker: IBroker,
  clock: Clock,
  complete = (record: InstrumentRecord) => record,
  notePositions: (positions: Position[]) => void = () => undefined,
): IBroker {
  const completeAnswer = (answer: InstrumentRecord | InstrumentRecord[] | null | undefined) =>
    Array.isArray(answer) ? answer.map((record) => complete(record)) : answer && complete(answer);
  // The broker is the prototype only, since the methods of a frozen one could not be replaced.
  return new Proxy(Object.create(broker) as IBroker, {
    get(_, name) {
      const member: unknown = Reflect.get(broker, name);
      if (typeof member !== 'function') return member;
      return (...args: unknown[]): unknown => {
        const answer: unknown = accountIdStorage.run(broker.id, () => Reflect.apply(member, broker, args) as unknown);
        if (!isPromise(answer)) return answer;
        const limited = withinLimits(Promise.resolve(answer), String(name), clock);
        if (!recordReadings.has(String(name))) return limited;
        const completed = limited.then((value) => completeAnswer(value as InstrumentRecord));
        if (name !== 'getPositions' || args[0] !== undefined) return completed;
        return completed.then((positions) => {
          notePositions(positions as Position[]);
          return positions;
        });
      };
    },
    set: (_, name, value) => Reflect.set(broker, name, value),
  });
}

/** Packs may bring a promise class of their own. */
const isPromise = (value: unknown): value is PromiseLike<unknown> => isRecord(value) && typeof value['then'] === 'function';

/** The answer, if it comes in time and is no list of more than `maxRows`; else fails. */
async function withinLimits(answer: Promise<unknown>, name: string, clock: Clock): Promise<unknown> {
  const limit = timeLimits[name] ?? usualTimeLimit;
  if (await endsWithin(answer, limit, clock)) {
    const value = await answer;
    if (!limitedLists.has(name) || !Array.isArray(value) || value.length <= maxRows) return value;
    throw new BrokerError('UNKNOWN', `${name} brought ${value.length} rows, and at most ${maxRows} can be read`);
  }
  throw new BrokerError('NETWORK', `No answer to ${name} within ${limit / seconds}s`);
}
