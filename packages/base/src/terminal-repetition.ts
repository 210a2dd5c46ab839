interface Emulator {
  readonly cols: number;
  readonly rows: number;
}
/** Its parser, which it keeps to itself. */
interface EmulatorCore {
  registerCsiHandler(id: { final: string }, handler: (sequence: { params: Int32Array }) => boolean): void;
}

/**
 * The emulator, in a page as on the server, does each repetition that a sequence asks for, up to two thousand million: hours in
 * which nothing else goes on. More than a screen is never seen.
 */
export function limitRepetition(terminal: Emulator): void {
  const { _core: core } = terminal as unknown as { _core: EmulatorCore };
  const limit = (finals: string, most: () => number) => {
    for (const final of finals) {
      core.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0] ?? 0, most());
        return false;
      });
    }
  };
  limit('LMST^', () => terminal.rows);
  limit('IZ', () => terminal.cols);
  limit('b', () => terminal.rows * terminal.cols);
}
