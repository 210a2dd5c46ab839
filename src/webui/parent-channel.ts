// The message channel to the desktop shell that started the runtime. Its messages carry bytes as they are.

/** What `process` offers while it has such a channel. */
export type ParentChannel = Pick<NodeJS.Process, 'connected' | 'on' | 'off'> & { send: NonNullable<NodeJS.Process['send']> };

export const parentChannel = (): ParentChannel | undefined => (process.send === undefined ? undefined : (process as ParentChannel));

export interface WebIpcRequest {
  type: 'brivora:web:request';
  /** Comes back with the answer. */
  id: string;
  method: string;
  url: string;
  headers: [name: string, value: string][];
  body?: Uint8Array;
}

export interface WebIpcResponse {
  type: 'brivora:web:response';
  id: string;
  status: number;
  statusText: string;
  headers: [name: string, value: string][];
  body: Uint8Array;
}

/** A frame is bytes when it is binary, and otherwise the text of a control message. */
export type PtyIpcMessage = { connectionId: string } & (
  | {
      type: 'brivora:pty:connect';
      sessionId: string;
      cols: number;
      rows: number;
      since?: number;
      controllerId?: string;
      controllerKind?: string;
      takeover?: boolean;
    }
  | { type: 'brivora:pty:client-message' | 'brivora:pty:server-message'; binary: boolean; data: Uint8Array | string }
  | { type: 'brivora:pty:client-close' }
  | { type: 'brivora:pty:server-close'; code: number; reason: string }
);

/** Sends a message. `done` is called afterwards, with the error if it failed. To a shell that is gone, messages are dropped. */
export function postToParent(
  channel: ParentChannel,
  message: WebIpcResponse | PtyIpcMessage,
  done: (error: Error | null) => void = () => undefined,
): void {
  channel.send(message, undefined, undefined, done);
}
