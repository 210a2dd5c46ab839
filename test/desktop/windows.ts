// Windows and their pages. What runs a page is exchangeable: a script context in this process, or Chromium.
import { EventEmitter } from 'node:events';
import type {
  BrowserWindow as Real,
  BrowserWindowConstructorOptions,
  MouseInputEvent,
  Rectangle,
  WindowOpenHandlerResponse,
} from 'electron';
import { invokeFromPage, sendFromPage } from './messages.ts';
import type { Outcome, PageMessage, ShellMessage } from './page-side.ts';
import { openScriptPage } from './script-page.ts';
import { session, type Session } from './sessions.ts';
import { system } from './system.ts';

/** What runs a page. It reports to the contents that it was opened for. */
export interface Page {
  /** Until the page has loaded; rejects with the browser's word for the failure, such as ERR_CONNECTION_REFUSED. */
  load: (url: string) => Promise<void>;
  /**
   * Carries two kinds of message: something said on a channel, and the answer to a question of the
   * page, which bears the id of its `ask`.
   */
  send: (message: ShellMessage) => void;
  /**
   * A script that fails does not reject: the outcome then holds a `failure`, which
   * `executeJavaScript` turns into an error.
   */
  evaluate: (script: string, hasGesture: boolean) => Promise<Outcome>;
  capture: () => Promise<Buffer>;
  input: (event: MouseInputEvent) => void;
  resize: (width: number, height: number) => void;
  forgetHistory: () => void;
  crash: () => void;
  close: () => void;
}
/**
 * An object, so that `open` can be replaced. Each contents calls it once, when its page is first
 * needed, so a replacement must be in place before that.
 */
export const pages = { open: openScriptPage as (contents: WebContents, size: { width: number; height: number }) => Page };

/** An event that its listeners may prevent. */
export function preventable<Details extends object>(details: Details) {
  // `preventDefault` writes to this very object. Whoever emits it has to read `defaultPrevented`
  // from it after the listeners have run.
  const event = { ...details, defaultPrevented: false, preventDefault: () => void (event.defaultPrevented = true) };
  return event;
}

let frames = 0;
export class WebFrame {
  readonly routingId = ++frames;
  readonly contents: WebContents;
  readonly parent: WebFrame | null;
  url: string;
  constructor(contents: WebContents, url = '', parent: WebFrame | null = null) {
    this.contents = contents;
    this.url = url;
    this.parent = parent;
  }
  get top(): WebFrame {
    return this.parent?.top ?? this;
  }
  get origin(): string {
    const { protocol, host, origin } = new URL(this.url);
    return origin === 'null' ? `${protocol}//${host}` : origin;
  }
}

/** The browser's numbers for them. */
const loadFailures: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_UNKNOWN_URL_SCHEME: -302,
  ERR_EMPTY_RESPONSE: -324,
};

/** On a scaled screen a window takes whole pixels, and tells the whole length that holds them. */
const roundedLength = (length: number) => Math.ceil(Math.ceil(length * system.scaleFactor) / system.scaleFactor);

let windows = 0;
export class WebContents extends EventEmitter {
  readonly id = ++windows;
  readonly session: Session;
  readonly mainFrame = new WebFrame(this);
  readonly preferences: NonNullable<BrowserWindowConstructorOptions['webPreferences']>;
  readonly isTransparent: boolean;
  readonly #size: { width: number; height: number };
  #openHandler: (details: { url: string }) => WindowOpenHandlerResponse = () => ({ action: 'allow' });
  /**
   * Stays undefined until something needs a page. A window that only gets an address written to
   * its main frame never starts one.
   */
  #page: Page | undefined;
  #isDestroyed = false;

  constructor({ webPreferences = {}, transparent = false, width = 800, height = 600 }: BrowserWindowConstructorOptions) {
    super();
    this.preferences = webPreferences;
    this.isTransparent = transparent;
    this.#size = { width, height };
    this.session = webPreferences.session
      ? (webPreferences.session as unknown as Session)
      : session.fromPartition(webPreferences.partition ?? '');
  }

  get page(): Page {
    // Comes before the `??=`, so that a destroyed contents cannot open a page again.
    if (this.#isDestroyed) throw new TypeError('Object has been destroyed');
    return (this.#page ??= pages.open(this, this.#size));
  }
  isDestroyed = () => this.#isDestroyed;
  getURL = () => this.mainFrame.url;
  async loadURL(url: string): Promise<void> {
    try {
      await this.page.load(url);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      // ERR_CONNECTION_REFUSED becomes -102, and a reason outside the table -2. An aborted load
      // leaves the address as it was.
      const errno = loadFailures[reason] ?? -2;
      if (reason !== 'ERR_ABORTED') this.mainFrame.url = url; // the browser says there what is wrong
      // Emitted before the error is thrown, so listeners have run by the time the caller learns of
      // the failure.
      this.emit('did-fail-load', preventable({}), errno, reason, url, true, 1, this.mainFrame.routingId);
      throw Object.assign(new Error(`${reason} (${errno}) loading '${url}'`), { code: reason, errno, url });
    }
  }
  send(channel: string, ...args: unknown[]): void {
    system.sent.push({ url: this.getURL(), channel, args });
    // `#page` and not `page`: sending must not start a page. The message is recorded above even
    // when there is none.
    this.#page?.send({ channel, args });
  }
  async executeJavaScript(script: string, hasGesture = false): Promise<unknown> {
    const outcome = await this.page.evaluate(script, hasGesture);
    if ('failure' in outcome) throw new Error(outcome.failure);
    return outcome.value;
  }
  sendInputEvent = (event: MouseInputEvent) => this.page.input(event);
  async capturePage() {
    const png = await this.page.capture();
    return { toPNG: () => png, isEmpty: () => png.length === 0 };
  }
  setWindowOpenHandler(handler: (details: { url: string }) => WindowOpenHandlerResponse): void {
    this.#openHandler = handler;
  }
  focus(): void {}
  forcefullyCrashRenderer = () => this.page.crash();

  /** For a page: what it says. */
  async hear(message: PageMessage): Promise<void> {
    const frame = this.mainFrame;
    if ('bridgeFailure' in message) {
      this.emit('preload-error', preventable({}), this.preferences.preload, new Error(message.bridgeFailure));
      return;
    }
    const { ask: id, channel, args } = message;
    // Compared with undefined, so that an id of 0 would still count as a question. Without an id
    // the page waits for nothing.
    if (id === undefined) {
      sendFromPage(frame, channel, ...args);
      return;
    }
    // Success and failure both become a message with the page's id, so its call can settle either
    // way. Of an error only the text goes over.
    const answered = await invokeFromPage(frame, channel, ...args).then(
      (value) => ({ ask: id, value }),
      (error: Error) => ({ ask: id, failure: error.message }),
    );
    // The handler may have taken its time and the window may be gone, and then `page` would throw.
    if (!this.#isDestroyed) this.page.send(answered);
  }
  /** For a page, or a test in its place: whether the page may leave for this address. */
  mayNavigate(url: string, event: 'will-navigate' | 'will-redirect' = 'will-navigate'): boolean {
    const details = preventable({ url, isMainFrame: true, isSameDocument: false, frame: this.mainFrame });
    // `emit` runs the listeners before it returns. One that calls `preventDefault` after an
    // `await` is too late for the next line.
    this.emit(event, details, url);
    return !details.defaultPrevented;
  }
  /** For a page, or a test in its place: whether it may open a window. */
  mayOpen = (url: string) => this.#openHandler({ url }).action === 'allow';
  /** For a page: it shows another document from now on. */
  navigated(url: string, status = 200): void {
    // Set before the event, so that a listener which asks `getURL` gets the new address.
    this.mainFrame.url = url;
    this.emit('did-navigate', preventable({}), url, status, '');
  }
  readonly navigationHistory = { clear: () => this.#page?.forgetHistory() };
  destroy(): void {
    // Set first, so that whoever reacts to `destroyed` already finds `isDestroyed` true.
    this.#isDestroyed = true;
    this.#page?.close();
    this.emit('destroyed');
  }
}

/** Beside the calls, `drawn` holds what only the system would show. */
export class BrowserWindow extends EventEmitter {
  static readonly open = new Set<BrowserWindow>();
  /**
   * A copy, so that windows can be destroyed while a caller goes through the list.
   */
  static getAllWindows = () => [...this.open];
  static fromWebContents = (contents: WebContents) => [...this.open].find(({ webContents }) => webContents === contents) ?? null;

  readonly webContents: WebContents;
  readonly id: number;
  readonly options: BrowserWindowConstructorOptions;
  readonly drawn = {
    clickThrough: false,
    alwaysOnTop: false,
    minimized: false,
    visible: true,
    focused: false,
    progress: -1,
    overlay: undefined as object | undefined,
  };
  #bounds: Rectangle;
  #title: string;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x = 0, y = 0, width = 800, height = 600, show = true, alwaysOnTop = false, title = '' } = options;
    this.options = options;
    this.webContents = new WebContents(options);
    // Window and contents share one id, drawn from one counter.
    this.id = this.webContents.id;
    this.#bounds = { x, y, width, height };
    this.#title = title;
    Object.assign(this.drawn, { visible: show, alwaysOnTop });
    BrowserWindow.open.add(this);
  }

  loadURL = (url: string) => this.webContents.loadURL(url);
  isDestroyed = () => this.webContents.isDestroyed();
  /** Not at once: the page is asked first. */
  close(): void {
    setImmediate(() => {
      // Another `close` or a `destroy` may have come in between; then no further `close` event is
      // due.
      if (this.isDestroyed()) return;
      const event = preventable({});
      this.emit('close', event);
      if (!event.defaultPrevented) this.destroy();
    });
  }
  destroy(): void {
    // `delete` tells whether the window was still open. A second call ends here, so `closed` is
    // emitted once.
    if (!BrowserWindow.open.delete(this)) return;
    this.webContents.destroy();
    this.emit('closed');
    // Comes after `closed`, whose listeners already see the list without this window.
    if (BrowserWindow.open.size === 0) BrowserWindow.allClosed();
  }
  /** The application's: the last window has closed. */
  static allClosed = () => {};

  getTitle = () => this.#title;
  setTitle = (title: string) => void (this.#title = title);
  /**
   * At a scale factor of 1.5 a width of 101 needs 151.5 pixels, so 152. These are 101.33 long, and
   * the width is told as 102. The position is not rounded.
   */
  getBounds = () => ({ ...this.#bounds, width: roundedLength(this.#bounds.width), height: roundedLength(this.#bounds.height) });
  setBounds(bounds: Partial<Rectangle>): void {
    if (this.isDestroyed()) throw new TypeError('Object has been destroyed');
    // Each given value must be a whole number: 100.5 fails, and so does a key that is given as
    // undefined.
    if (!Object.values(bounds).every(Number.isInteger)) throw new TypeError('Error processing argument at index 0, conversion failure');
    const { width, height } = this.#bounds;
    // Builds on the rounded lengths, not the stored ones. At a factor of 1.5 a window stored as
    // 101 wide becomes 102 by a mere `setPosition`, and its page is resized.
    this.#bounds = { ...this.getBounds(), ...bounds };
    // Compared with the lengths from before, so a move that leaves them alone does not reach the
    // page. Where there is no page yet, `page` opens one at the size from the constructor first.
    if (this.#bounds.width !== width || this.#bounds.height !== height)
      this.webContents.page.resize(this.#bounds.width, this.#bounds.height);
  }
  /**
   * Fields are set in the order they stand in, so this has to come after `getBounds`. The window
   * has no border here: content and window measure the same.
   */
  getContentBounds = this.getBounds;
  getPosition = () => [this.#bounds.x, this.#bounds.y];
  setPosition = (x: number, y: number) => this.setBounds({ x, y });
  getSize = () => [this.#bounds.width, this.#bounds.height];
  setSize = (width: number, height: number) => this.setBounds({ width, height });
  getContentSize = this.getSize;
  setContentSize = this.setSize;

  isVisible = () => this.drawn.visible;
  isMinimized = () => this.drawn.minimized;
  isFocused = () => this.drawn.focused;
  isAlwaysOnTop = () => this.drawn.alwaysOnTop;
  show = () => void Object.assign(this.drawn, { visible: true, focused: true });
  showInactive = () => void Object.assign(this.drawn, { visible: true });
  hide = () => void Object.assign(this.drawn, { visible: false, focused: false });
  focus = () => void Object.assign(this.drawn, { focused: true });
  minimize = () => void Object.assign(this.drawn, { minimized: true });
  restore = () => void Object.assign(this.drawn, { minimized: false });
  setAlwaysOnTop = (alwaysOnTop: boolean) => void Object.assign(this.drawn, { alwaysOnTop });
  setIgnoreMouseEvents = (clickThrough: boolean) => void Object.assign(this.drawn, { clickThrough });
  /**
   * Without options the mode becomes undefined; an earlier one is not kept.
   */
  setProgressBar = (progress: number, options?: { mode: string }) =>
    void Object.assign(this.drawn, { progress, progressMode: options?.mode });
  setTitleBarOverlay = (overlay: object) => void Object.assign(this.drawn, { overlay });
  setVisibleOnAllWorkspaces = (onAllWorkspaces: boolean) => void Object.assign(this.drawn, { onAllWorkspaces });
}

/** The toolkit's own type must take the calls above. */
type Calls<Own, RealOne> = Pick<RealOne, Exclude<Extract<keyof Own, keyof RealOne>, keyof EventEmitter | 'webContents'>>;
/**
 * Works only while types are checked; at run time the value is undefined. It fails to compile when
 * a member that both classes have does not fit the toolkit's type. Members that only one of them
 * has are not compared, nor those of `EventEmitter`.
 */
export const checked = undefined as unknown as BrowserWindow satisfies Calls<BrowserWindow, Real>;
