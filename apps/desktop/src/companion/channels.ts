// Who may ask and tell the companion what. The owner's page sets it up, its own page moves it.
import { ipcMain, type BrowserWindow, type IpcMainEvent, type IpcMainInvokeEvent } from 'electron';

type Answers = Record<string, (input: unknown) => unknown>;

interface CompanionChannels {
  /** Asks of the main window's page. */
  owner: { window: BrowserWindow; asks: Answers };
  /** What the companion's page tells. */
  companion: { window: BrowserWindow; tells: Answers };
  /** Asks of both pages. */
  shared: Answers;
  endDrag: (cancelled: boolean) => boolean;
}

const PREFIX = 'brivora:companion:';

const isFrom = ({ senderFrame }: IpcMainEvent | IpcMainInvokeEvent, window: BrowserWindow) =>
  !window.isDestroyed() && senderFrame !== null && senderFrame === window.webContents.mainFrame;

/** Gives the way to close them again. */
export function openCompanionChannels({ owner, companion, shared, endDrag }: CompanionChannels): () => void {
  const open = new DisposableStack();
  const answer = (asks: Answers, ...allowed: BrowserWindow[]) => {
    for (const [name, act] of Object.entries(asks)) {
      ipcMain.handle(PREFIX + name, (event, input: unknown) => {
        if (!allowed.some((window) => isFrom(event, window))) throw new Error('Unauthorized companion access');
        return act(input);
      });
      open.defer(() => ipcMain.removeHandler(PREFIX + name));
    }
  };
  answer(owner.asks, owner.window);
  answer(shared, owner.window, companion.window);
  ipcMain.handle(`${PREFIX}end-drag`, (event, cancelled: unknown) => isFrom(event, companion.window) && endDrag(cancelled === true));
  open.defer(() => ipcMain.removeHandler(`${PREFIX}end-drag`));
  for (const [name, act] of Object.entries(companion.tells)) {
    const hear = (event: IpcMainEvent, input: unknown) => {
      if (isFrom(event, companion.window)) act(input);
    };
    ipcMain.on(PREFIX + name, hear);
    open.defer(() => ipcMain.removeListener(PREFIX + name, hear));
  }
  return () => open.dispose();
}

/** Does nothing once the window is closed. */
export function push(window: BrowserWindow, name: string, value: unknown): void {
  if (!window.isDestroyed()) window.webContents.send(PREFIX + name, value);
}
