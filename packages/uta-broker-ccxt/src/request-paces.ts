import type { Clock } from '@corvask/base/clock.ts';
import { requestPace } from '@corvask/uta-protocol/request-pace.ts';
import type { ExchangeFamily } from './exchange-family.ts';

/** What other questions leave to orders, of the requests that an exchange takes. */
const shareForOrders = 0.4;
/** Who counts by address, counts the requests of a second or two. */
const countedMs = 1000;

/** A pace for all that the exchange counts together. An order is in a hurry with each of them, but for what is asked without a key. */
export function requestPaces(family: ExchangeFamily, msPerRequest: number, clock: Clock) {
  const credit = family.savedRequestsMs ?? Math.max(1000, 5 * msPerRequest);
  const refusesForMs = family.countsAddressesApart ? countedMs : 0;
  const createPace = () => requestPace({ msPerRequest, clock, credit, shareForOrders, refusesForMs });
  const usualPace = createPace();
  const publicPace = family.countsPublicApart ? createPace() : usualPace;
  const paces = new Map([['', usualPace]]);

  return {
    /** For requests to this address. */
    of(address: string, isSigned: boolean): typeof usualPace {
      if (!isSigned) return publicPace;
      const name = family.countsAddressesApart ? address : '';
      const pace = paces.get(name) ?? createPace();
      paces.set(name, pace);
      return pace;
    },
    isInHurry: usualPace.isInHurry,
    hurry: () => paces.forEach((pace) => pace.hurry()),
    endHurry: () => paces.forEach((pace) => pace.endHurry()),
    saveForSale: () => Promise.all([...paces.values()].map((pace) => pace.saveForSale())),
  };
}
