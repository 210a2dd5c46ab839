import type { Clock } from '@corvask/base/clock.ts';

const refusalDoubtedForMs = 60_000;

/**
 * What the refusal of a key means for the account: "CONFIG" for a wrong one, which only the owner can change, "NETWORK" for a trouble
 * that passes. Brokers refuse good keys while their login is out of order, so one that has worked is never wrong.
 */
export function keyHealth(clock: Pick<Clock, 'elapsed'>) {
  let hasWorked = false;
  let refusedSince: number | undefined;
  return {
    noteAnswer(): void {
      hasWorked = true;
    },
    /** `isFromBroker`: the broker itself has refused it. A proxy may have written any other refusal, and is believed after a while. */
    codeOfRefusal(isFromBroker: boolean): 'CONFIG' | 'NETWORK' {
      if (hasWorked) return 'NETWORK';
      refusedSince ??= clock.elapsed();
      return isFromBroker || clock.elapsed() - refusedSince >= refusalDoubtedForMs ? 'CONFIG' : 'NETWORK';
    },
  };
}
