import { filledMembers } from '@corvask/base/filled-members.ts';
import type { Clock } from '@corvask/base/clock.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { IBroker, OpenOrder } from '@corvask/uta-protocol/broker.ts';

/** From the owner's press until his order leaves, one look counts for so long. */
const lookCountsMs = 1000;

/** What waits in a market beside an order that is about to go out, or has just gone. */
export class OrdersBeside {
  readonly #broker: Pick<IBroker, 'getOpenOrders'>;
  readonly #clock: Pick<Clock, 'elapsed'>;
  readonly #opensPosition: (orderId: string) => boolean | undefined;
  #lastLook: { nerithId: string | undefined; askedAt: number; answer: Promise<OpenOrder[]> } | undefined;

  constructor(
    broker: Pick<IBroker, 'getOpenOrders'>,
    clock: Pick<Clock, 'elapsed'>,
    /** As the ledger knows it. Of an entry that has just filled, it doesn't know yet that its exits wait for it no more. */
    opensPosition: (orderId: string) => boolean | undefined = () => undefined,
  ) {
    this.#broker = broker;
    this.#clock = clock;
    this.#opensPosition = opensPosition;
  }

  /** As it is behind an order that has gone out. The next one looks anew. */
  readonly list = async (contract: Contract): Promise<OpenOrder[]> => {
    const orders = (await this.#broker.getOpenOrders?.(contract)) ?? [];
    return orders.map((one) => ({ ...one, ...filledMembers({ opensPosition: this.#opensPosition(one.orderId) }) }));
  };

  /** As it is now. */
  readonly read = (contract: Contract): Promise<OpenOrder[]> => {
    const answer = this.list(contract);
    this.#lastLook = { nerithId: contract.nerithId, askedAt: this.#clock.elapsed(), answer };
    return answer;
  };

  /** The same for the next step of an order, for which the answer of the step before it will do. */
  readonly readAgain = async (contract: Contract): Promise<OpenOrder[]> => {
    const { nerithId, askedAt, answer } = this.#lastLook ?? {};
    const isRecent = nerithId === contract.nerithId && this.#clock.elapsed() - (askedAt ?? -Infinity) < lookCountsMs;
    return (isRecent ? await answer?.catch(() => undefined) : undefined) ?? this.read(contract);
  };

  /** Something goes out, which may change them. */
  forget(): void {
    this.#lastLook = undefined;
  }
}
