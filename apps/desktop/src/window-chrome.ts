import { ipcMain, nativeTheme, type BrowserWindow, type BrowserWindowConstructorOptions, type TitleBarOverlay } from 'electron';
import { isRecord } from '@corvask/base/is-record.ts';

/** The page leaves as much room at its top. */
const TITLE_BAR_HEIGHT = 44;
const THEME_CHANNEL = 'brivora:window-chrome:theme';

/** Where the page draws its own title bar, and which part of it stays with the system. */
export function windowChromeOptions(platform: NodeJS.Platform): BrowserWindowConstructorOptions {
  if (platform === 'darwin') return { titleBarStyle: 'hidden', trafficLightPosition: { x: 16, y: 15 } };
  if (platform !== 'win32') return {};
  const colours = nativeTheme.shouldUseDarkColors
    ? { color: '#171716', symbolColor: '#eeeeec' }
    : { color: '#faf9f6', symbolColor: '#232428' };
  return { minWidth: 400, minHeight: 320, titleBarStyle: 'hidden', titleBarOverlay: { ...colours, height: TITLE_BAR_HEIGHT } };
}

/** On Windows the system draws the window's buttons, in the colours of the page below them. */
export function configureWindowChrome(window: BrowserWindow, platform: NodeJS.Platform): void {
  if (platform !== 'win32') return;
  ipcMain.handle(THEME_CHANNEL, ({ sender, senderFrame }, input: unknown) => {
    const isOwnPage = sender === window.webContents && senderFrame === sender.mainFrame && senderFrame.url.startsWith('app://brivora/');
    const colours = isOwnPage ? coloursOf(input) : undefined;
    if (colours !== undefined && !window.isDestroyed()) window.setTitleBarOverlay({ ...colours, height: TITLE_BAR_HEIGHT });
  });
  window.once('closed', () => ipcMain.removeHandler(THEME_CHANNEL));
}

const isColour = (value: unknown): value is string => typeof value === 'string' && /^#[\da-f]{6}$/i.test(value);

function coloursOf(input: unknown): Required<Pick<TitleBarOverlay, 'color' | 'symbolColor'>> | undefined {
  if (!isRecord(input)) return undefined;
  const { color, symbolColor } = input;
  return isColour(color) && isColour(symbolColor) ? { color, symbolColor } : undefined;
}
