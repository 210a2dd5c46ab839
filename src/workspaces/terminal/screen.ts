// A terminal without a display: it reads all that a program writes and can draw its screen anew.
import { limitRepetition } from '@corvask/base/terminal-repetition.ts';
import serializer from '@xterm/addon-serialize/lib/addon-serialize.js';
import emulator, { type IBufferCell, type Terminal } from '@xterm/headless';
import { installTerminalViewAttributeResponder, terminalColorSchemeUpdateSequence } from './colour-answers.ts';
import type { TerminalViewAttributes } from './view-attributes.ts';

const SCROLLBACK_ROWS = 10_000;

export interface ScreenOptions {
  cols: number;
  rows: number;
  attributes?: TerminalViewAttributes | undefined;
  /** Takes what a terminal answers to a program's questions. */
  onQueryReply: (text: string) => void;
}

/** What the emulator keeps to itself: its parser without a queue, and modes that its serializer leaves out. */
interface EmulatorCore {
  writeSync(data: Uint8Array): void;
  coreService: {
    kittyKeyboard: { flags: number };
    decPrivateModes: { colorSchemeUpdates?: boolean; cursorStyle?: 'block' | 'underline' | 'bar'; cursorBlink?: boolean };
  };
  mouseStateService: { activeEncoding: string };
  buffer: { scrollTop: number; scrollBottom: number };
}

export class HeadlessTerminalSnapshot {
  readonly #terminal: Terminal;
  readonly #core: EmulatorCore;
  readonly #serializer = new serializer.SerializeAddon();
  readonly #colours: { clearColorOverrides: () => void };
  readonly #reply: (text: string) => void;
  #attributes: TerminalViewAttributes | undefined;

  constructor({ cols, rows, attributes, onQueryReply }: ScreenOptions) {
    this.#reply = onQueryReply;
    this.#terminal = new emulator.Terminal({
      cols,
      rows,
      scrollback: SCROLLBACK_ROWS,
      vtExtensions: { kittyKeyboard: true },
      allowProposedApi: true,
      logLevel: 'off',
    });
    this.#core = (this.#terminal as unknown as { _core: EmulatorCore })['_core'];
    this.#terminal.loadAddon(this.#serializer);
    this.#terminal.onData(onQueryReply);
    this.#colours = installTerminalViewAttributeResponder(this.#terminal.parser, () => this.#attributes, onQueryReply);
    limitRepetition(this.#terminal);
    if (attributes !== undefined) this.setViewAttributes(attributes);
  }

  write(bytes: Uint8Array): void {
    this.#core.writeSync(bytes);
  }

  resize(cols: number, rows: number): void {
    this.#terminal.resize(cols, rows);
  }

  setViewAttributes(attributes: TerminalViewAttributes): void {
    const before = this.#attributes;
    this.#attributes = attributes;
    this.#terminal.options.cursorStyle = attributes.cursorStyle;
    this.#terminal.options.cursorBlink = attributes.cursorBlink;
    this.#colours.clearColorOverrides();
    const changed = before !== undefined && before.colorSchemeMode !== attributes.colorSchemeMode;
    if (changed && this.colorSchemeUpdatesSubscribed) this.#reply(terminalColorSchemeUpdateSequence(attributes.colorSchemeMode));
  }

  get kittyKeyboardFlags(): number {
    return this.#core.coreService.kittyKeyboard.flags;
  }

  get colorSchemeUpdatesSubscribed(): boolean {
    return this.#core.coreService.decPrivateModes.colorSchemeUpdates === true;
  }

  /** Draws the same screen, with its scrollback, in a fresh terminal of the same size. */
  draw(): string {
    const drawn = this.#serializer.serialize({ scrollback: SCROLLBACK_ROWS });
    // A program's full screen begins in the colours that are set when it opens.
    const clean = drawn.replace('\x1b[?1049h', '\x1b[0m$&');
    return clean + this.#colouredEnd() + this.#furtherModes() + this.#cursorInRegion();
  }

  /** The serializer stops at the last character, while an editor colours the rest of its screen too. */
  #colouredEnd(): string {
    const { buffer, rows, cols } = this.#terminal;
    const cells = (row: number) => Array.from({ length: cols }, (_, x) => buffer.active.getLine(buffer.active.baseY + row)?.getCell(x));
    const colour = backgroundOf(cells(rows - 1).at(-1));
    if (colour === '') return '';
    let top = rows;
    while (top > 0 && cells(top - 1).every((cell) => cell?.getChars() === '' && backgroundOf(cell) === colour)) top -= 1;
    return top === rows ? '' : `\x1b7\x1b[${top + 1};1H\x1b[${colour}m\x1b[J\x1b8`;
  }

  /** Setting a scroll region moves the cursor, and the serializer does that last. */
  #cursorInRegion(): string {
    const { scrollTop, scrollBottom } = this.#core.buffer;
    const { originMode } = this.#terminal.modes;
    if (!originMode && scrollTop === 0 && scrollBottom === this.#terminal.rows - 1) return '';
    const { cursorX, cursorY } = this.#terminal.buffer.active;
    return `\x1b[${cursorY - (originMode ? scrollTop : 0) + 1};${cursorX + 1}H`;
  }

  /** A mouse in the wrong encoding types garbage into the program. */
  #furtherModes(): string {
    const { cursorStyle, cursorBlink } = this.#core.coreService.decPrivateModes;
    const encoding = { SGR: '\x1b[?1006h', SGR_PIXELS: '\x1b[?1016h' }[this.#core.mouseStateService.activeEncoding] ?? '';
    if (cursorStyle === undefined) return encoding;
    return `${encoding}\x1b[${{ block: 2, underline: 4, bar: 6 }[cursorStyle] - (cursorBlink ? 1 : 0)} q`;
  }
}

/** As a colour sequence names it; empty for the terminal's own. */
function backgroundOf(cell: IBufferCell | undefined): string {
  const colour = cell?.getBgColor() ?? 0;
  if (cell?.isBgRGB()) return `48;2;${colour >> 16};${(colour >> 8) & 255};${colour & 255}`;
  return cell?.isBgPalette() ? `48;5;${colour}` : '';
}
