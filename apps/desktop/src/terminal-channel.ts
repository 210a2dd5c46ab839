// The terminals of the window. Its pages and the runtime talk through here, each connection under the id that its page has made.
import type { ChildProcess } from 'node:child_process';
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { membersOf } from '@corvask/base/is-record.ts';
import { ipcMain, type IpcMainEvent, type WebContents } from 'electron';
import type { PtyIpcMessage } from '#src/webui/parent-channel.ts';
import { sendNerithMessage } from './nerith-message.ts';
import type { PtyServerEvent } from './renderer-bridge.ts';

/** The page that opened each connection. Messages from other pages are ignored. */
const ptyConnections = new Map<string, WebContents>();
/**
 * Pages that already have a 'destroyed' listener, so that a page with many terminals gets one and
 * not one for each. The set is weak and keeps no page in memory.
 */
const watchedPages = new WeakSet<WebContents>();

/**
 * Makes '' of whatever isn't a string. `connect` refuses an empty id, so '' never finds a
 * connection in the map.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * The runtime may still send for a page that is gone, and Electron throws when a destroyed page is
 * sent to.
 */
function sendEvent(page: WebContents, event: PtyServerEvent): void {
  if (!page.isDestroyed()) page.send('brivora:pty:server-event', event);
}

/**
 * May run late, from the callback of a failed send. The entry is therefore deleted only while it
 * still belongs to this page; the page is told in either case.
 */
function closeFor(page: WebContents, connectionId: string, [code, reason]: readonly [number, string]): void {
  if (ptyConnections.get(connectionId) === page) ptyConnections.delete(connectionId);
  sendEvent(page, { connectionId, event: 'close', code, reason });
}

const onPageMessage = (name: string, handle: (page: WebContents, connectionId: string, message: Record<string, unknown>) => void) =>
  ipcMain.on(`brivora:pty:${name}`, ({ sender }: IpcMainEvent, input: unknown) => {
    const message = membersOf(input);
    handle(sender, textOf(message['connectionId']), message);
  });

const noRuntime = [1011, 'Nerith IPC unavailable'] as const;

/**
 * Call this once: each call adds listeners, and a second set would handle every message twice. The
 * process is asked for anew at each send, so a runtime that was started again is found without
 * registering again.
 */
export function registerTerminalChannel(getNerithProcess: () => ChildProcess | undefined): void {
  /** False when no runtime is connected. */
  const sendToRuntime = (message: PtyIpcMessage, onError?: (error: Error) => void): boolean => {
    const child = getNerithProcess();
    if (child?.connected !== true) return false;
    sendNerithMessage(child, message, onError);
    return true;
  };

  // The entry goes first, so a close that the runtime sends in return finds no page and isn't
  // passed on. With no runtime connected there is nobody to tell, and the result is ignored.
  const closeConnection = (connectionId: string) => {
    ptyConnections.delete(connectionId);
    sendToRuntime({ type: 'brivora:pty:client-close', connectionId });
  };

  const closeConnectionsWith = (page: WebContents) => {
    if (watchedPages.has(page)) return;
    watchedPages.add(page);
    page.once('destroyed', () => {
      // A Map allows its entries to be deleted during the loop, as `closeConnection` does here.
      for (const [connectionId, owner] of ptyConnections) if (owner === page) closeConnection(connectionId);
    });
  };

  onPageMessage('connect', (page, connectionId, { sessionId: session, cols, rows, since, controllerId, controllerKind, takeover }) => {
    const sessionId = textOf(session);
    if (connectionId === '' || sessionId === '') {
      sendEvent(page, { connectionId, event: 'close', code: 4000, reason: 'session id required' });
      return;
    }
    console.log(`[guardian] PTY bridge connect session=${sessionId} connection=${connectionId}`);
    // Must come before the send: a failure can be reported while `sendNerithMessage` still runs,
    // and what the runtime answers is matched to its page through this map.
    ptyConnections.set(connectionId, page);
    closeConnectionsWith(page);
    // A value of the wrong type counts as missing: cols '100' becomes 80. `since` and
    // `controllerId` have no default and are then left out of the message altogether.
    const request: PtyIpcMessage = {
      type: 'brivora:pty:connect',
      connectionId,
      sessionId,
      cols: typeof cols === 'number' ? cols : 80,
      rows: typeof rows === 'number' ? rows : 24,
      ...(typeof since === 'number' && { since }),
      ...(typeof controllerId === 'string' && { controllerId }),
      controllerKind: typeof controllerKind === 'string' ? controllerKind : DESKTOP_LAUNCHER,
      takeover: takeover === true,
    };
    // False means that no runtime was there to send to; the callback means that the send failed.
    // Either way the page gets code 1011.
    if (!sendToRuntime(request, () => closeFor(page, connectionId, noRuntime))) closeFor(page, connectionId, noRuntime);
  });

  onPageMessage('client-message', (page, connectionId, message) => {
    if (ptyConnections.get(connectionId) !== page) return;
    const forwarded = toRuntimeMessage(connectionId, message);
    // A message of an unknown kind gives undefined: it is dropped and the connection stays.
    if (forwarded !== undefined && !sendToRuntime(forwarded)) ptyConnections.delete(connectionId);
  });

  onPageMessage('client-close', (page, connectionId) => {
    // An id that isn't in the map counts as the asking page's own, so the runtime is still told to
    // close it. An id that another page holds is ignored.
    if (connectionId !== '' && (ptyConnections.get(connectionId) ?? page) === page) closeConnection(connectionId);
  });
}

/**
 * Terminal input goes out as binary, even when it is a string. All else is JSON text: a resize to
 * 100 by 30 becomes '{"type":"resize","cols":100,"rows":30}'.
 */
function toRuntimeMessage(connectionId: string, { type, data, cols, rows }: Record<string, unknown>): PtyIpcMessage | undefined {
  const frame = { type: 'brivora:pty:client-message', connectionId } as const;
  if (type === 'data') return { ...frame, binary: true, data: data as Uint8Array | string };
  if (type === 'resize') return { ...frame, binary: false, data: JSON.stringify({ type, cols, rows }) };
  if (type === 'control' && typeof data === 'string') return { ...frame, binary: false, data };
  return undefined;
}

/** Passes a message of the runtime on to the page of its terminal. */
export function handleTerminalMessage({ type, connectionId, binary, data, code, reason }: Record<string, unknown>): void {
  const page = ptyConnections.get(textOf(connectionId));
  if (page === undefined || typeof connectionId !== 'string') return;
  if (type === 'brivora:pty:server-close') {
    closeFor(page, connectionId, [typeof code === 'number' ? code : 1000, textOf(reason)]);
  } else if (binary === true && data instanceof Uint8Array) {
    // The frame is a part of what the channel has read at once; the page would get all of that.
    sendEvent(page, { connectionId, event: 'data', data: new Uint8Array(data) });
  } else if (typeof data === 'string') {
    // Passed on unparsed. The test below is for the log alone and matches this exact spelling,
    // without a space after the colon.
    sendEvent(page, { connectionId, event: 'control', data });
    if (data.includes('"type":"attached"')) console.log(`[guardian] PTY bridge attached connection=${connectionId}`);
  }
}
