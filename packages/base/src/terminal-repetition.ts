interface Emulator {
  readonly cols: number;
  readonly rows: number;
}
/** Its parser and its lines, which it keeps to itself. */
interface EmulatorCore {
  buffer: { lines: { get(index: number): object | undefined } };
  registerCsiHandler(id: { final: string }, handler: (sequence: { params: Int32Array }) => boolean): void;
}

interface Line {
  /** The cells that hold more than one character. */
  _combined: Record<number, string>;
  addCodepointToCell: (this: Line, cell: number, ...character: unknown[]) => void;
}

/** No letter of any language has so many accents. */
const MAX_COMBINED = 32;
const limitedLines = new WeakSet<Line>();

/** All accents of a letter go to its cell, which else grows until there is no memory left. */
function limitCombining({ buffer }: EmulatorCore): void {
  const lines = Object.getPrototypeOf(buffer.lines.get(0)) as Line;
  if (limitedLines.has(lines)) return;
  limitedLines.add(lines);
  const add = lines.addCodepointToCell;
  lines.addCodepointToCell = function addUpTo(this: Line, cell, ...character) {
    if ((this['_combined'][cell]?.length ?? 0) < MAX_COMBINED) add.call(this, cell, ...character);
  };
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
  limitCombining(core);
}
