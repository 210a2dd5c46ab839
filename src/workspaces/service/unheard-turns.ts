import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { repeatedWithinMs } from '@corvask/uta-protocol/ledger.ts';

const MAX_TURNS = 100;

interface StartedTurn {
  taskId: string;
}

/**
 * The turns of which their askers have not heard, since their command had ended before, by a time limit or with their program. They run it
 * again as it stands, and get the turn that is there: a second one might trade once more.
 */
export class UnheardTurns {
  readonly #turns = new Map<string, { turn: StartedTurn; until: number }>();

  /** `command` says who asks for what. What is given lasts until the command ends; `signal` tells then whether it was heard. */
  async startOnce(
    command: readonly unknown[],
    signal: AbortSignal | undefined,
    start: () => Promise<StartedTurn>,
  ): Promise<{ turn: StartedTurn } & Disposable> {
    const key = JSON.stringify(command);
    const earlier = this.#turns.get(key);
    this.#turns.delete(key);
    const turn = earlier !== undefined && Date.now() < earlier.until ? earlier.turn : await start();
    const end = () => {
      if (signal?.aborted) this.#turns.set(key, { turn, until: Date.now() + repeatedWithinMs });
      forgetOldest(this.#turns, MAX_TURNS);
    };
    return { turn, [Symbol.dispose]: end };
  }
}
