import { CodedError } from '@corvask/base/error-code.ts';

export class HeadlessCapacityError extends CodedError<'capacity'> {
  override name = 'HeadlessCapacityError';
  readonly limit: number;
  constructor(limit: number) {
    super('capacity', `headless capacity reached (${limit} tasks running)`);
    this.limit = limit;
  }
}

export const MAX_CONCURRENT_HEADLESS = 8;

/** How many headless runs there may be at once, in all workspaces together. */
export class HeadlessPlaces {
  readonly limit: number;
  #usedCount = 0;

  constructor(limit: number = MAX_CONCURRENT_HEADLESS) {
    this.limit = limit;
  }

  get usedCount(): number {
    return this.#usedCount;
  }

  get isFull(): boolean {
    return this.#usedCount >= this.limit;
  }

  /** Throws `HeadlessCapacityError` while no place is free. */
  assertFree(): void {
    if (this.isFull) throw new HeadlessCapacityError(this.limit);
  }

  /** Takes a place, or throws like `assertFree`. Gives the way to free it again, of which only the first call counts. */
  reserve(): () => void {
    this.assertFree();
    this.#usedCount += 1;
    let isReserved = true;
    return () => {
      if (isReserved) this.#usedCount -= 1;
      isReserved = false;
    };
  }
}
