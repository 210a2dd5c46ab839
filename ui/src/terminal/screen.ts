import { limitRepetition } from '@corvask/base/terminal-repetition.ts';
import { FitAddon } from '@xterm/addon-fit';
import { WebglAddon } from '@xterm/addon-webgl';
import { Terminal } from '@xterm/xterm';
import { askToConfirm } from '../dialog.tsx';
import { onColourChange } from '../appearance.ts';
import { hasTouchScreen } from '../touch.ts';
import { terminalTheme } from './colours.ts';
import type { Attached, LinkedScreen } from './link.ts';

interface ScreenOptions {
  /** What the owner types, and what the terminal itself answers to a program. */
  onInput: (data: Uint8Array) => void;
  onResize: (cols: number, rows: number) => void;
}

/** Only the emulator's internals tell typed input from its own answers to a program. */
interface EmulatorCore {
  coreService: { onUserInput: (listener: () => void) => unknown };
}

const encoder = new TextEncoder();

/** A terminal as the owner sees it, as large as its box. */
export class TerminalScreen implements LinkedScreen {
  readonly #terminal: Terminal;
  readonly #cleanups: (() => void)[] = [];
  #webgl: WebglAddon | undefined;
  #releaseCtrlKey: (() => void) | undefined;
  /** Output that is shown again. Queries in it were answered when it was new: a second answer would be typed into the program that runs now. */
  #replaysRunning = 0;

  constructor(box: HTMLElement, { onInput, onResize }: ScreenOptions) {
    const terminal = new Terminal({
      fontFamily: 'ui-monospace, monospace',
      fontSize: matchMedia('(width < 720px)').matches ? 12 : 14,
      scrollback: 10_000,
      scrollbar: { width: 8 },
      theme: terminalTheme(),
      minimumContrastRatio: 4.5,
      vtExtensions: { kittyKeyboard: true },
      allowProposedApi: true,
      linkHandler: { activate: (_event, address) => void openLink(address) },
    });
    this.#terminal = terminal;
    limitRepetition(terminal);
    let isTyped = false;
    (terminal as unknown as { _core: EmulatorCore })['_core'].coreService.onUserInput(() => (isTyped = true));
    terminal.onData((data) => {
      const wasTyped = isTyped;
      isTyped = false;
      if (wasTyped && data.length === 1 && this.#releaseCtrlKey !== undefined) this.press(data, data.toUpperCase().charCodeAt(0));
      else if (wasTyped || this.#replaysRunning === 0) onInput(encoder.encode(data));
    });
    terminal.onBinary((data) => onInput(Uint8Array.from(data, (character) => character.charCodeAt(0))));
    terminal.onResize(({ cols, rows }) => onResize(cols, rows));
    // Every other key goes to the program, and programs that ask for whole key strokes would get these as well.
    terminal.attachCustomKeyEventHandler(({ key, ctrlKey, shiftKey, metaKey }) => {
      const isCopy = ctrlKey && key === 'c' && terminal.hasSelection();
      const isPaste = shiftKey && (key === 'Insert' || (ctrlKey && key.toLowerCase() === 'v'));
      const isOfSystem = metaKey && key.length === 1; // on a Mac it copies and pastes
      const isWayOut = shiftKey && key === 'F6'; // the browser's own
      return !isCopy && !isPaste && !isOfSystem && !isWayOut;
    });
    terminal.open(box);
    box.addEventListener('copy', () => terminal.clearSelection()); // the next Ctrl+C is for the program again

    const fit = new FitAddon();
    terminal.loadAddon(fit);
    fit.fit();
    const size = new ResizeObserver(() => fit.fit());
    size.observe(box);
    document.addEventListener('visibilitychange', this.#choosePainter);
    this.#choosePainter();
    onTap(box, () => terminal.focus());
    this.#cleanups.push(
      () => size.disconnect(),
      () => document.removeEventListener('visibilitychange', this.#choosePainter),
      onColourChange(() => (terminal.options.theme = terminalTheme())),
      () => terminal.dispose(),
    );
  }

  get cols(): number {
    return this.#terminal.cols;
  }

  get rows(): number {
    return this.#terminal.rows;
  }

  draw(screen: Uint8Array, { kittyKeyboardFlags, colorSchemeUpdatesSubscribed }: Attached): void {
    this.#terminal.write('\x1bc'); // begins anew, after whatever is still to be shown
    this.catchUp(screen);
    // Modes of the terminal that the drawn screen does not set.
    this.#terminal.write(`\x1b[=${kittyKeyboardFlags};1u${colorSchemeUpdatesSubscribed ? '\x1b[?2031h' : ''}`);
    if (!hasTouchScreen()) this.#terminal.focus();
  }

  catchUp(missed: Uint8Array): void {
    this.#replaysRunning += 1;
    this.#terminal.write(missed, () => (this.#replaysRunning -= 1));
  }

  write(output: Uint8Array): Promise<void> {
    return new Promise((resolve) => this.#terminal.write(output, resolve));
  }

  /** As if it came from a keyboard: which bytes it means depends on what the program has set. */
  press(key: string, keyCode: number, { shiftKey = false } = {}): void {
    const ctrlKey = this.#releaseCtrlKey !== undefined;
    this.holdCtrlKey(undefined);
    for (const type of ['keydown', 'keyup']) {
      this.#terminal.textarea?.dispatchEvent(new KeyboardEvent(type, { key, keyCode, shiftKey, ctrlKey, cancelable: true }));
    }
  }

  /** Makes the next key one with Ctrl, and tells when it has come. */
  holdCtrlKey(onReleased: (() => void) | undefined): void {
    this.#releaseCtrlKey?.();
    this.#releaseCtrlKey = onReleased;
  }

  close(): void {
    for (const end of this.#cleanups) end();
  }

  /** A browser allows few graphics contexts and takes away the oldest ones, so a hidden page gives up its own. */
  readonly #choosePainter = (): void => {
    this.#webgl?.dispose();
    this.#webgl = undefined;
    if (document.hidden) return;
    const webgl = new WebglAddon();
    try {
      this.#terminal.loadAddon(webgl);
    } catch {
      return; // slower, and all the same to the eye
    }
    webgl.onContextLoss(() => {
      webgl.dispose();
      this.#webgl = undefined;
    });
    this.#webgl = webgl;
  };
}

/** The emulator takes touches for scrolling, and leaves no clicks of them. */
function onTap(box: HTMLElement, callback: () => void): void {
  let start: Touch | undefined;
  box.addEventListener('touchstart', ({ changedTouches }) => (start = changedTouches[0]), { passive: true });
  box.addEventListener('touchend', ({ changedTouches: [end] }) => {
    if (start && end && Math.hypot(end.clientX - start.clientX, end.clientY - start.clientY) < 10) callback();
  });
}

/** The text of a link can say anything. */
async function openLink(address: string): Promise<void> {
  if (!/^(https?:|mailto:)/i.test(address)) return;
  if (await askToConfirm({ title: 'Open this link?', text: address, yes: 'Open' })) open(address, '_blank', 'noreferrer');
}
