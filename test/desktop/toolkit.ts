// How a test uses the stand-in for the window toolkit. In every vitest run the name `electron` leads to it, so a module of the shell
// is imported and called as it is:
//
//   using toolkit = useToolkit({ answers: ['Use default location'] });  // a system of its own: nothing shown, no handlers
//   const home = await resolveDesktopDataHome({ … });                       // the module under test
//   expect(toolkit.system.boxes).toMatchObject([{ title: 'Choose where Brivora works' }]);
//
// `toolkit.system` is what the system shows and knows (system.ts): boxes and their answers, opened addresses, menus and trays to click,
// notifications, displays, the cursor. A window's `drawn` holds what only the system shows of it.
//
//   const window = toolkit.open('app://brivora/');
//   await toolkit.invoke(window, 'brivora:runtime:info');          // as its page asks; fails with the toolkit's words
//   const frame = toolkit.frame(window, 'https://elsewhere/');  // a frame in it asks the same way
//
// A page with its real bridge script: `new BrowserWindow({ webPreferences: { preload } })`, `loadURL`, and then
// `webContents.executeJavaScript('brivora.runtime.info()')`.
//
// The whole shell as a process, with its pages in Chromium or without: `startDesktop` of start-desktop.ts.
import type * as Real from 'electron';
import { app, autoUpdater, BrowserWindow, forgetPaths, nativeTheme, screen } from './electron.ts';
import { invokeFromPage, ipcMain, sendFromPage } from './messages.ts';
import { forgetSessions } from './sessions.ts';
import { answer, resetSystem, system, systemPath, type System } from './system.ts';
import { WebFrame, type WebContents } from './windows.ts';

/** A window as the shell knows it, with what only the system shows of it. */
export type ShownWindow = Real.BrowserWindow & Pick<BrowserWindow, 'drawn'>;
type Asking = Real.BrowserWindow | WebFrame;
const contentsOf = (window: Real.BrowserWindow) => window.webContents as unknown as WebContents;
const frameOf = (asking: Asking) => (asking instanceof WebFrame ? asking : contentsOf(asking).mainFrame);

const forget = () => {
  for (const emitter of [app, autoUpdater, ipcMain, nativeTheme, screen]) emitter.removeAllListeners();
  for (const window of BrowserWindow.getAllWindows()) window.destroy();
  ipcMain.handlers.clear();
  forgetSessions();
  forgetPaths();
  resetSystem();
};

export function useToolkit(known: Partial<System> = {}) {
  forget();
  resetSystem(known);
  systemPath('userData'); // makes the root
  return {
    system,
    answer,
    invoke: (asking: Asking, channel: string, ...args: unknown[]) => invokeFromPage(frameOf(asking), channel, ...args),
    send: (asking: Asking, channel: string, ...args: unknown[]) => void sendFromPage(frameOf(asking), channel, ...args),
    /** A window that shows the address, without a page behind it. */
    open(url: string): ShownWindow {
      const window = new BrowserWindow();
      window.webContents.mainFrame.url = url;
      return window as unknown as ShownWindow;
    },
    frame: (window: Real.BrowserWindow, url: string) => new WebFrame(contentsOf(window), url, contentsOf(window).mainFrame),
    /** Whether the shell lets the page go to another address, by itself or redirected there. */
    mayNavigate: (window: Real.BrowserWindow, url: string, event?: 'will-redirect') => contentsOf(window).mayNavigate(url, event),
    mayOpen: (window: Real.BrowserWindow, url: string) => contentsOf(window).mayOpen(url),
    /** Whether a frame of the page gets a permission. */
    may(window: Real.BrowserWindow, permission: 'openExternal' | 'fullscreen'): boolean | undefined {
      let answered: boolean | undefined;
      const request = { isMainFrame: false, requestingUrl: window.webContents.getURL() };
      contentsOf(window).session.decide(window.webContents, permission, (isGranted) => (answered = isGranted), request);
      return answered;
    },
    [Symbol.dispose]: forget,
  };
}
