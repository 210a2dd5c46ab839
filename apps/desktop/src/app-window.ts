import { BrowserWindow, Menu, shell } from 'electron';
import { createCompanion, type CompanionOptions } from './companion/companion.ts';
import { preloadScript } from './preload-script.ts';
import { configureWindowChrome, windowChromeOptions } from './window-chrome.ts';

interface AppWindowOptions extends CompanionOptions {
  title?: string;
  /** Names the store of the page's own data. Shells of other homes run at the same time, and two cannot share one. */
  partition?: string;
}

export function createAppWindow({ title = 'Brivora', partition, ...companion }: AppWindowOptions): BrowserWindow {
  const window = new BrowserWindow({
    width: 1280,
    height: 800,
    title,
    ...windowChromeOptions(process.platform),
    webPreferences: {
      preload: preloadScript('bridge'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: false,
      ...(partition !== undefined && { partition }),
    },
  });
  configureWindowChrome(window, process.platform);
  try {
    createCompanion(window, companion);
  } catch (error) {
    console.error('[companion] startup failed:', error);
  }
  return window;
}

/** Where the system has a menu for each application, it holds no more than the usual. */
export function setApplicationMenu(): void {
  const roles = process.platform === 'darwin' ? (['appMenu', 'editMenu', 'windowMenu'] as const) : [];
  Menu.setApplicationMenu(roles.length === 0 ? null : Menu.buildFromTemplate(roles.map((role) => ({ role }))));
}

/** A script in a page could open thousands of links at once; a person doesn't click faster than this. */
const BETWEEN_PAGES_MS = 300;

/** The window shows only pages that `isOwnPage` admits. Others open in the owner's browser. */
export function keepToOwnPages({ webContents }: BrowserWindow, isOwnPage: (address: string) => boolean): void {
  let openedAt = Number.NEGATIVE_INFINITY;
  const openOutside = (address: string) => {
    if (URL.parse(address)?.protocol !== 'https:' || performance.now() - openedAt < BETWEEN_PAGES_MS) return;
    openedAt = performance.now();
    void shell.openExternal(address).catch(() => undefined);
  };
  const guard = (event: { url: string; isMainFrame: boolean; preventDefault: () => void }) => {
    if (!event.isMainFrame || isOwnPage(event.url)) return;
    event.preventDefault();
    openOutside(event.url);
  };
  // A page in a frame may ask to be kept open. The window is the owner's.
  webContents.on('will-prevent-unload', (event) => event.preventDefault());
  webContents.on('will-navigate', guard);
  webContents.on('will-redirect', guard);
  webContents.setWindowOpenHandler(({ url }) => {
    openOutside(url);
    return { action: 'deny' };
  });
  // Unasked, the toolkit lets any frame start whatever program the system has for an address.
  webContents.session.setPermissionRequestHandler((_contents, permission, answer) => answer(permission !== 'openExternal'));
}

/** A page that breaks down again so soon would do so for ever. */
const BETWEEN_CRASHES_MS = 30_000;

/** Logs the page's errors beside the shell's own. A page that has crashed is loaded again, since the owner has no way to do so. */
export function reportPageTrouble({ webContents }: BrowserWindow): void {
  let brokeDownAt = Number.NEGATIVE_INFINITY;
  webContents.on('render-process-gone', (_event, { reason }) => {
    console.error(`[guardian] renderer ended: ${reason}`);
    const isFirst = performance.now() - brokeDownAt > BETWEEN_CRASHES_MS;
    brokeDownAt = performance.now();
    if (!isFirst || reason === 'clean-exit') return;
    // The toolkit is still busy with the end of the old one.
    setImmediate(() => {
      if (!webContents.isDestroyed()) webContents.loadURL(webContents.getURL()).catch(() => undefined); // reported by the listeners below
    });
  });
  webContents.on('preload-error', (_event, path, { message }) =>
    console.error(`[guardian] renderer preload failed path=${path}: ${message}`),
  );
  webContents.on('did-fail-load', (_event, code, description, url) =>
    console.error(`[guardian] renderer load failed code=${code} url=${url}: ${description}`),
  );
  webContents.on('console-message', ({ level, sourceId, lineNumber, message }) => {
    if (level === 'warning' || level === 'error') console.warn(`[renderer] ${sourceId}:${lineNumber} ${message}`);
  });
}
