// What the orders on one way of the price find once it has been on the other way and turns.
import { Decimal } from 'decimal.js';
import type { Turn } from './way-of-price.ts';

const zero = new Decimal(0);

/** What orders that follow each other do with what is left of a position. */
interface Part {
  adds: Decimal;
  /** However little there was, so much is left after them. */
  leaves: Decimal;
  /** Of less than that, one of them finds too little. */
  needs: Decimal;
}

const nothing: Part = { adds: zero, leaves: zero, needs: zero };

const largerOf = (one: Decimal, other: Decimal): Decimal => (other.gt(one) ? other : one);
const leftAfter = ({ adds, leaves }: Part, left: Decimal): Decimal => largerOf(leaves, left.add(adds));
const together = (one: Part, next: Part): Part => ({
  adds: one.adds.add(next.adds),
  leaves: leftAfter(next, one.leaves),
  needs: one.leaves.gte(next.needs) ? one.needs : largerOf(one.needs, next.needs.sub(one.adds)),
});

/**
 * The price may turn after each order on its way there, and has ended more of those on the way back by then. To ask anew each time costs little, also beside
 * hundreds of them: a tree keeps what neighbours do together. Its root is at 1, and below each part at n are those at 2n and 2n + 1.
 */
export class WayBack<O> {
  readonly #turns: readonly Turn<O>[];
  readonly #places: Map<O, number>;
  readonly #parts: Part[];

  constructor(turns: readonly Turn<O>[]) {
    this.#turns = turns;
    this.#places = new Map(turns.flatMap(({ group }, place) => group.map((one) => [one, place])));
    this.#parts = Array.from({ length: 2 ** Math.ceil(Math.log2(turns.length + 1) + 1) }, () => nothing);
    for (const [place, { group, size, opens, isReserved }] of turns.entries()) {
      const adds = isReserved ? zero : opens ? size : size.neg(); // what brings exits for all that it opens leaves the others what there was
      this.#put(place, { adds, leaves: zero, needs: opens || group.length === 0 ? zero : size });
    }
  }

  #put(place: number, part: Part): void {
    let at = this.#parts.length / 2 + place;
    this.#parts[at] = part;
    while ((at >>= 1) > 0) this.#parts[at] = together(this.#parts[2 * at]!, this.#parts[2 * at + 1]!);
  }

  /** It has ended before the price turns, or with its position. */
  end(one: O): void {
    const place = this.#places.get(one);
    if (place !== undefined) this.#put(place, nothing);
  }

  /** The exits that are for more than they find where the price turns with so much of the position left. Each is given once. */
  findTooLarge(leftAtTurn: Decimal): O[] {
    const tooLarge: O[] = [];
    while (leftAtTurn.lt(this.#parts[1]!.needs)) {
      let [at, left] = [1, leftAtTurn];
      while (2 * at < this.#parts.length) {
        at *= 2;
        const first = this.#parts[at]!;
        if (left.gte(first.needs)) [at, left] = [at + 1, leftAfter(first, left)];
      }
      const place = at - this.#parts.length / 2;
      tooLarge.push(...this.#turns[place]!.group);
      this.#put(place, { ...this.#parts[at]!, needs: zero });
    }
    return tooLarge;
  }
}
