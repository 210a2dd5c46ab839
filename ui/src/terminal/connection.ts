// How the page reaches a terminal: over a WebSocket in a browser, through the bridge of the desktop window in there.
import type { ClientControlMessage, ServerControlMessage } from '../../../src/workspaces/terminal/attach-protocol.ts';
import type { TerminalBridge } from '../../../apps/desktop/src/renderer-bridge.ts';
import { desktop } from '../desktop-bridge.ts';
import { newKey, pageKey } from '../page-key.ts';

export interface TerminalRequest {
  sessionId: string;
  cols: number;
  rows: number;
  /** The position of the first byte that is lacking; without one, the screen is drawn anew. */
  since: number | undefined;
  takeover: boolean;
}

interface TerminalEvents {
  /** Resolves when the bytes are drawn. The program is held back until then. */
  onOutput: (bytes: Uint8Array) => Promise<void> | undefined;
  onControl: (message: ServerControlMessage) => void;
  /** Nothing follows it. It is not called after `close`. */
  onClose: (code: number) => void;
}

export interface TerminalConnection {
  send(keys: Uint8Array): void;
  resize(cols: number, rows: number): void;
  close(): void;
}

/** A program writes pieces of a few kilobytes, and not each of them is worth an answer. */
const REPORT_DRAWN_BYTES = 16 << 10;

/** Names this page to the terminals. A copy of the tab must not have the same. */
const client = newKey();
/** The desktop window may still hold the connections of the page before a reload: that page and this one are the same to a terminal. */
const windowClient = (): string => (sessionStorage['client'] ??= client) as string;

export function connectTerminal(request: TerminalRequest, events: TerminalEvents): TerminalConnection {
  const { pty } = desktop();
  return pty === undefined ? overWebSocket(request, events) : throughDesktop(pty, request, events);
}

function overWebSocket({ sessionId, cols, rows, since, takeover }: TerminalRequest, events: TerminalEvents): TerminalConnection {
  const query = new URLSearchParams({ session: sessionId, cols: `${cols}`, rows: `${rows}`, client, page: pageKey });
  if (since !== undefined) query.set('since', `${since}`);
  if (takeover) query.set('takeover', '1');
  const socket = new WebSocket(`${location.origin.replace('http', 'ws')}/api/workspaces/pty?${query}`);
  socket.binaryType = 'arraybuffer';
  const done = new AbortController();
  let drawn = 0;
  const tellDrawn = (bytes: number) => {
    drawn += bytes;
    if (drawn < REPORT_DRAWN_BYTES) return;
    sendControl({ type: 'drawn', bytes: drawn });
    drawn = 0;
  };
  socket.addEventListener(
    'message',
    ({ data }: MessageEvent<ArrayBuffer | string>) => {
      if (typeof data === 'string') events.onControl(JSON.parse(data) as ServerControlMessage);
      else void Promise.resolve(events.onOutput(new Uint8Array(data))).then(() => tellDrawn(data.byteLength));
    },
    done,
  );
  socket.addEventListener('close', ({ code }) => events.onClose(code), done);
  const send = (data: Uint8Array<ArrayBuffer> | string) => {
    if (socket.readyState === WebSocket.OPEN) socket.send(data);
  };
  const sendControl = (message: ClientControlMessage) => send(JSON.stringify(message));
  return {
    send: (keys) => send(new Uint8Array(keys)),
    resize: (width, height) => sendControl({ type: 'resize', cols: width, rows: height }),
    close() {
      done.abort();
      socket.close();
    },
  };
}

function throughDesktop(pty: TerminalBridge, { since, ...request }: TerminalRequest, events: TerminalEvents): TerminalConnection {
  const id = pty.connect({ ...request, controllerId: windowClient(), ...(since !== undefined && { since }) });
  pty.onMessage(id, ({ type, data }) => {
    if (type === 'data') return events.onOutput(data);
    events.onControl(JSON.parse(data) as ServerControlMessage);
    return undefined;
  });
  pty.onClose(id, ({ code }) => events.onClose(code));
  return {
    send: (keys) => pty.send(id, keys),
    resize: (cols, rows) => pty.resize(id, cols, rows),
    close: () => pty.close(id),
  };
}
