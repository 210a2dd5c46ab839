// Which page may send which requests to the companion. The owner's page sets it up, its own page moves it.
import { ipcMain, type BrowserWindow, type IpcMainEvent, type IpcMainInvokeEvent } from 'electron';

type Handlers = Record<string, (input: unknown) => unknown>;

interface CompanionChannels {
  /** Requests that only the main window's page may send. */
  owner: { window: BrowserWindow; requests: Handlers };
  /** Messages that only the companion's page may send. */
  companion: { window: BrowserWindow; messages: Handlers };
  /** Requests that both pages may send. */
  shared: Handlers;
  endDrag: (cancelled: boolean) => boolean;
}

const PREFIX = 'brivora:companion:';

const isFrom = ({ senderFrame }: IpcMainEvent | IpcMainInvokeEvent, window: BrowserWindow) =>
  !window.isDestroyed() && senderFrame !== null && senderFrame === window.webContents.mainFrame;

/** Returns a function that closes the channels. */
export function openCompanionChannels({ owner, companion, shared, endDrag }: CompanionChannels): () => void {
  const open = new DisposableStack();
  const answer = (requests: Handlers, ...allowed: BrowserWindow[]) => {
    for (const [name, act] of Object.entries(requests)) {
      ipcMain.handle(PREFIX + name, (event, input: unknown) => {
        if (!allowed.some((window) => isFrom(event, window))) throw new Error('Unauthorized companion access');
        return act(input);
      });
      open.defer(() => ipcMain.removeHandler(PREFIX + name));
    }
  };
  answer(owner.requests, owner.window);
  answer(shared, owner.window, companion.window);
  ipcMain.handle(`${PREFIX}end-drag`, (event, cancelled: unknown) => isFrom(event, companion.window) && endDrag(cancelled === true));
  open.defer(() => ipcMain.removeHandler(`${PREFIX}end-drag`));
  for (const [name, act] of Object.entries(companion.messages)) {
    const onMessage = (event: IpcMainEvent, input: unknown) => {
      if (isFrom(event, companion.window)) act(input);
    };
    ipcMain.on(PREFIX + name, onMessage);
    open.defer(() => ipcMain.removeListener(PREFIX + name, onMessage));
  }
  return () => open.dispose();
}

/** Does nothing once the window is closed. */
export function push(window: BrowserWindow, name: string, value: unknown): void {
  if (!window.isDestroyed()) window.webContents.send(PREFIX + name, value);
}
