// `ipcMain`: what the shell answers to its pages.
import { EventEmitter } from 'node:events';
import type { IpcMain, IpcMainInvokeEvent } from 'electron';
import type { WebFrame } from './windows.ts';

type Handler = Parameters<IpcMain['handle']>[1];

/**
 * Two separate ways in: `handlers` answers asks, one handler for each channel, while the inherited
 * events carry messages that expect no answer.
 */
class Messages extends EventEmitter {
  readonly handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    if (this.handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    this.handlers.set(channel, handler);
  }

  handleOnce(channel: string, handler: Handler): void {
    this.handle(channel, (event, ...args: unknown[]) => {
      // Removed before the handler runs, so a second ask fails even while the first is still being
      // worked on, or after it has thrown.
      this.removeHandler(channel);
      return handler(event, ...args) as unknown;
    });
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel);
  }
}
export const ipcMain = new Messages() satisfies Pick<IpcMain, 'handle' | 'handleOnce' | 'removeHandler'>;

const eventFrom = (frame: WebFrame) =>
  ({ sender: frame.contents, senderFrame: frame, frameId: frame.routingId, processId: 1, type: 'frame' }) as unknown as IpcMainInvokeEvent;

/** What a page's `ipcRenderer.invoke` gives; a failure is worded as the toolkit does it. */
export async function invokeFromPage(frame: WebFrame, channel: string, ...args: unknown[]): Promise<unknown> {
  const handler = ipcMain.handlers.get(channel);
  try {
    // Thrown inside the `try`, so a missing handler is worded like one that fails.
    if (handler === undefined) throw new Error(`No handler registered for '${channel}'`);
    // The `await` is needed here: without it a rejected promise would leave the `try` unworded.
    return (await handler(eventFrom(frame), ...args)) as unknown;
  } catch (error) {
    // An `Error('no')` on the channel 'save' reads "Error invoking remote method 'save': Error:
    // no".
    throw new Error(`Error invoking remote method '${channel}': ${String(error)}`, { cause: error });
  }
}

/** What a page's `ipcRenderer.send` does. */
export const sendFromPage = (frame: WebFrame, channel: string, ...args: unknown[]) => ipcMain.emit(channel, eventFrom(frame), ...args);
