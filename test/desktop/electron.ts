// The stand-in for the window toolkit: the calls that the shell uses, under the toolkit's own names and with its manners. What the
// system would show is recorded in `system.ts`. How a test uses all this stands in `toolkit.ts`.
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { request as requestHttp, type IncomingMessage, type RequestOptions } from 'node:http';
import { request as requestHttps } from 'node:https';
import { isAbsolute, resolve } from 'node:path';
import type * as Real from 'electron';
import { protocol, session, type Session } from './sessions.ts';
import { life, showBox, system, systemPath, type ShownItem } from './system.ts';
import { BrowserWindow, preventable } from './windows.ts';

export { ipcMain } from './messages.ts';
export { BrowserWindow, protocol, session };
/** Only bridge scripts have these. */
export const contextBridge = undefined;
/**
 * The shell's side must not have this either, so code that is loaded on the wrong side fails at
 * its first use instead of passing unnoticed.
 */
export const ipcRenderer = undefined;

/** With getters that are asked each time. */
const emitting = <Own extends object>(own: Own) =>
  Object.defineProperties(new EventEmitter(), Object.getOwnPropertyDescriptors(own)) as EventEmitter & Own;

/**
 * Paths that `setPath` has changed. They outlive a single test in the same process until
 * `forgetPaths` is called.
 */
const paths = new Map<string, string>();
/**
 * True from an accepted `quit` until the next turn of the event loop, and while `exit` destroys
 * windows. It turns a second `quit` into nothing, and keeps `allClosed` from starting another one
 * when the last window goes.
 */
let isQuitting = false;
export const app = emitting({
  commandLine: { appendSwitch: () => {}, hasSwitch: () => false, getSwitchValue: (name: string) => system.switches[name] ?? '' },
  whenReady: () => life.ready,
  isReady: () => life.isReady,
  get isPackaged() {
    return system.isPackaged;
  },
  getName: () => 'Brivora',
  getVersion: () => system.version,
  getAppPath: () => resolve(import.meta.dirname, '../..'),
  // A path that was set wins, even for 'exe'. After that 'exe' is the running Node program, and
  // every other name is left to `systemPath`.
  getPath: (name: string) => paths.get(name) ?? (name === 'exe' ? process.execPath : systemPath(name)),
  setPath(name: string, path: string) {
    if (!isAbsolute(path)) throw new Error('Path must be absolute');
    if (!existsSync(path)) throw new Error(`Failed to set path: ${path} does not exist`);
    paths.set(name, path);
  },
  disableHardwareAcceleration: () => {},
  relaunch() {
    system.relaunches++;
  },
  /** Asks the shell and its windows first; each may prevent it. */
  quit() {
    if (isQuitting) return;
    // The order matters: 'before-quit' is asked while all windows are still there, and a refusal
    // leaves them untouched.
    const before = preventable({});
    app.emit('before-quit', before);
    if (before.defaultPrevented) return;
    isQuitting = true;
    for (const window of BrowserWindow.getAllWindows()) window.close();
    // Closing is only a request to each window, so the result is looked at one turn later. If a
    // window is still there, the quit is dropped without 'will-quit', and since the flag is
    // already reset, a later `quit` starts from the beginning.
    setImmediate(() => {
      isQuitting = false;
      if (BrowserWindow.getAllWindows().length > 0) return;
      const last = preventable({});
      app.emit('will-quit', last);
      if (!last.defaultPrevented) app.exit(0);
    });
  },
  /** Ends at once, without the events that could prevent it. */
  exit(code = 0) {
    // Set here too, so that `allClosed` stays silent if destroying the last window calls it.
    // Otherwise a forced exit could begin an ordinary quit.
    isQuitting = true;
    for (const window of BrowserWindow.getAllWindows()) window.destroy();
    isQuitting = false;
    // Listeners of 'quit' run before the exit is recorded and before `life.end`, so they can still
    // do work that is finished in the same turn.
    app.emit('quit', {}, code);
    system.exits.push(code);
    life.end(code);
  },
});
// A listener for 'window-all-closed' takes the decision over completely: the application then
// stays until the listener itself quits. Without a listener, the last window takes the application
// with it.
BrowserWindow.allClosed = () => {
  if (isQuitting) return;
  if (app.listenerCount('window-all-closed') > 0) app.emit('window-all-closed');
  else app.quit();
};
export const forgetPaths = () => paths.clear();

/**
 * The toolkit's dialogs take an optional parent window first, so the number of arguments tells
 * where the options are.
 */
const dialogOptions = <Options extends object>(given: [Options] | [unknown, Options]) => (given.length === 1 ? given[0] : given[1]);
export const dialog = {
  showErrorBox: (title: string, message: string) => void system.boxes.push({ kind: 'error', title, message }),
  async showMessageBox(...given: [Real.MessageBoxOptions] | [unknown, Real.MessageBoxOptions]) {
    const options = dialogOptions(given);
    const chosen = await showBox({ kind: 'message', ...options });
    // A dismissed box gives `cancelId`, or 0 without one. Otherwise the answer is a label and
    // becomes its index: with the buttons ['Retry', 'Quit'], 'Quit' gives 1. A label that is not
    // there throws below, so a test can't go on with an answer the box never offered.
    const response = chosen === null ? (options.cancelId ?? 0) : (options.buttons ?? ['OK']).indexOf(chosen);
    if (response === -1) throw new Error(`The box "${options.title}" has no button "${chosen}"`);
    return { response, checkboxChecked: false };
  },
  async showOpenDialog(...given: [Real.OpenDialogOptions] | [unknown, Real.OpenDialogOptions]) {
    const chosen = await showBox({ kind: 'open', ...dialogOptions(given) });
    return { canceled: chosen === null, filePaths: chosen === null ? [] : [chosen] };
  },
};

const opens = (target: string) => void system.opened.push(target);
export const shell = {
  openExternal: (url: string) => Promise.resolve(opens(new URL(url).href)),
  // An empty text means success, as in the toolkit. A missing file resolves with a message and
  // does not reject, and nothing is recorded as opened.
  openPath: (path: string) => Promise.resolve(existsSync(path) ? (opens(path), '') : 'The file does not exist.'),
  showItemInFolder: opens,
} satisfies Partial<Real.Shell>;

export class Menu {
  static buildFromTemplate = (template: Real.MenuItemConstructorOptions[]) => new Menu(template);
  static setApplicationMenu = (menu: Menu | null) => void (system.applicationMenu = menu?.items ?? null);
  readonly items: ShownItem[];
  constructor(template: Real.MenuItemConstructorOptions[] = []) {
    // Nested templates become plain nested items, so a test can walk the whole tree. A submenu
    // that is not an array, such as a finished `Menu`, shows up as empty. Clicking an item without
    // a handler does nothing.
    this.items = template.map(({ label = '', role, type = 'normal', checked = false, submenu, click }) => ({
      label,
      type,
      role,
      checked,
      submenu: Array.isArray(submenu) ? new Menu(submenu).items : [],
      click: () => click?.({} as Real.MenuItem, undefined, {}),
    }));
  }
  popup(): void {
    system.menus.push(this.items);
  }
}

export class Tray extends EventEmitter {
  tooltip = '';
  readonly image: unknown;
  constructor(image: unknown) {
    super();
    this.image = image;
    // Being in this list is what makes a tray exist: `isDestroyed` only looks for it there, and
    // `destroy` takes it out.
    system.trays.push(this);
  }
  setToolTip = (tooltip: string) => void (this.tooltip = tooltip);
  /**
   * Earlier 'click' listeners are removed first. Otherwise a shell that renews its menu would open
   * the old ones along with the new one at each click.
   */
  setContextMenu = (menu: Menu) => void this.removeAllListeners('click').on('click', () => menu.popup());
  popUpContextMenu = (menu: Menu) => menu.popup();
  isDestroyed = () => !system.trays.includes(this);
  destroy = () => void (system.trays = system.trays.filter((tray) => tray !== this));
}

/**
 * Nothing is decoded. `isEmpty` looks at the disk at each call, and `resize` gives a new image of
 * the same path that reports just the size asked for.
 */
const image = (path: string, size: Partial<Real.Size>) => ({
  path,
  isEmpty: () => !existsSync(path),
  getSize: () => size,
  resize: (to: Partial<Real.Size>) => image(path, to),
  setTemplateImage: () => {},
});
export const nativeImage = { createFromPath: (path: string) => image(path, {}) };

export const nativeTheme = emitting({
  get shouldUseDarkColors() {
    return system.isDark;
  },
});

/**
 * Zero inside the area, else the straight way to its nearest edge or corner. For an area of 800 by
 * 600 at the origin, the point (830, 640) is 30 too far right and 40 too low, so 50 away.
 */
const distance = (point: Real.Point, { x, y, width, height }: Real.Rectangle) =>
  Math.hypot(Math.max(x - point.x, 0, point.x - x - width), Math.max(y - point.y, 0, point.y - y - height));
export const screen = Object.assign(new EventEmitter(), {
  getCursorScreenPoint: () => ({ ...system.cursor }),
  getAllDisplays: () =>
    system.workAreas.map((area, id) => ({ id, workArea: { ...area }, bounds: { ...area }, scaleFactor: system.scaleFactor })),
  getPrimaryDisplay: () => screen.getDisplayNearestPoint({ x: 0, y: 0 }),
  getDisplayNearestPoint(point: Real.Point) {
    // Sorting keeps the order of equals, so of two equally near displays the one listed first in
    // `system.workAreas` wins.
    const [nearest] = screen.getAllDisplays().toSorted((a, b) => distance(point, a.workArea) - distance(point, b.workArea));
    if (nearest === undefined) throw new Error('There is no display');
    return nearest;
  },
  // The centre of the rectangle decides, not the largest overlap: x 100 with width 301 gives
  // 250.5, rounded to 251.
  getDisplayMatching: ({ x, y, width, height }: Real.Rectangle) =>
    screen.getDisplayNearestPoint({ x: Math.round(x + width / 2), y: Math.round(y + height / 2) }),
});

export class Notification extends EventEmitter {
  static isSupported = () => true;
  readonly #content: { title: string; body: string };
  constructor({ title = '', body = '' }: Real.NotificationConstructorOptions = {}) {
    super();
    this.#content = { title, body };
  }
  show = () => void system.notifications.push(this.#content);
}

/** Where the updater says that it is about to end the application. */
export const autoUpdater = new EventEmitter();

export const net = {
  fetch: (...asked: Parameters<typeof fetch>) => session.defaultSession.fetch(...(asked as Parameters<Real.Session['fetch']>)),
  /** A redirect is an event of its own, which the updater follows by itself. There is no time limit, and no socket to set one on. */
  request({ session: asking, ...options }: RequestOptions & { session: Session }) {
    // Node's requests know nothing of sessions, so `session` was taken out of the options.
    // Anything but 'http:' goes over TLS.
    const request = (options.protocol === 'http:' ? requestHttp : requestHttps)(options);
    asking.requests.add(request);
    request.once('close', () => asking.requests.delete(request));
    // Bound before `emit` is replaced below; the replacement would otherwise call itself without
    // end.
    const emit = request.emit.bind(request) as EventEmitter['emit'];
    request.emit = (name: string | symbol, ...args: unknown[]) => {
      if (name === 'socket') return false;
      const { statusCode = 0, headers } = (args[0] ?? {}) as IncomingMessage;
      if (name !== 'response' || statusCode < 300 || statusCode > 399 || headers.location === undefined) return emit(name, ...args);
      // A location may be relative: 'file.bin' in the answer to '/releases/latest' becomes
      // '/releases/file.bin' on the same host. A 304 has no location and goes through as an
      // ordinary response.
      const target = new URL(headers.location, `${options.protocol}//${options.host ?? options.hostname}${options.path}`);
      return emit('redirect', statusCode, options.method ?? 'GET', target.href, headers);
    };
    return request;
  },
};

// What the toolkit's own types promise must hold here too.
type Calls<Own, Whole> = Pick<Whole, Exclude<Extract<keyof Own, keyof Whole>, keyof EventEmitter>>;
// Checked by the compiler only, and only for names that both sides have, leaving out those of
// `EventEmitter`. `commandLine` is exempt because it has just a few of the real calls.
app satisfies Omit<Calls<typeof app, Real.App>, 'commandLine'>;
