// What the runtime and the thread that mirrors its terminals share. Output is never sent: the thread reads the replay
// buffer itself, and a shared number says how far it has been filled.
import type { TerminalViewAttributes } from './view-attributes.ts';

/** Numbers shared for each terminal. Positions are kept modulo 2^32. */
export const sharedIndex = {
  /** The position after the newest output. */
  tail: 0,
  /** The position up to which the mirror has read. */
  read: 1,
  /** 1 while the terminal is held until the mirror has caught up. */
  paused: 2,
} as const;

/** The first of the numbers shared by all: 1 while the thread sleeps, and has to be woken for new output. */
export const ASLEEP = 0;

/** The thread is woken at once for so much output, and does not go to sleep before it. Less waits a moment for more. */
export const WAKE_BYTES = 64 << 10;

export interface MirrorOpening {
  cols: number;
  rows: number;
  attributes: TerminalViewAttributes | undefined;
  /** Output of an earlier process, to be shown first. */
  restored: Uint8Array | undefined;
  buffer: SharedArrayBuffer;
  sharedState: SharedArrayBuffer;
}

export type MirrorCommand =
  | { type: 'resize'; cols: number; rows: number }
  | { type: 'attributes'; attributes: TerminalViewAttributes }
  /** Whether the mirror answers what the program asks from here on. */
  | { type: 'answering'; answering: boolean }
  /** Asks for a `view`. */
  | { type: 'view'; withScreen: boolean }
  | { type: 'close' };

export interface MirrorMessage {
  id: number;
  /** The mirror does it between two bytes of the output, before the one at this position. */
  at: number;
  command: MirrorCommand | ({ type: 'open' } & MirrorOpening);
}

/** What a page has to know of a terminal that it begins to show. */
export interface MirrorView {
  /** Draws the screen with its scrollback. */
  screen: Uint8Array | undefined;
  kittyKeyboardFlags: number;
  colorSchemeUpdatesSubscribed: boolean;
}

export interface MirrorReport {
  id: number;
  report:
    | { type: 'reply'; text: string }
    | { type: 'view'; view: MirrorView }
    | { type: 'caught-up' }
    /** The emulator could not go on. */
    | { type: 'failed'; message: string };
}
