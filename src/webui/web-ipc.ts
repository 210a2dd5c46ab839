import { parentProcess } from '@corvask/base/connection-user.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { postToParent, type ParentChannel, type WebIpcResponse } from './parent-channel.ts';
import type { WebApp } from './web-app.ts';

/** Answers the desktop window's requests, which count as coming from this machine. */
export function attachWebIpc(app: WebApp, channel: ParentChannel): { dispose: () => void } {
  const onMessage = (message: unknown) => {
    if (!isRecord(message) || message['type'] !== 'brivora:web:request' || typeof message['id'] !== 'string') return;
    const head = { type: 'brivora:web:response', id: message['id'] } as const;
    void answerRequest(app, message)
      .catch(failure)
      .then((response) => postToParent(channel, { ...head, ...response }));
  };
  channel.on('message', onMessage);
  return { dispose: () => void channel.off('message', onMessage) };
}

type Answer = Omit<WebIpcResponse, 'type' | 'id'>;

async function answerRequest(app: WebApp, { url, method, headers, body }: Record<string, unknown>): Promise<Answer> {
  const request = new Request(String(url), {
    method: String(method),
    headers: Array.isArray(headers) ? (headers as [string, string][]) : [],
    body: method === 'GET' || method === 'HEAD' ? null : (coerceBody(body) ?? null),
  });
  const response = await app.fetch(request, { incoming: { socket: parentProcess, headers: Object.fromEntries(request.headers) } });
  return {
    status: response.status,
    statusText: response.statusText,
    headers: [...response.headers],
    body: new Uint8Array(await response.arrayBuffer()),
  };
}

const failure = (error: unknown): Answer => ({
  status: 500,
  statusText: 'Internal Server Error',
  headers: [['content-type', 'text/plain; charset=utf-8']],
  body: Buffer.from(errorMessage(error)),
});

/** The body of a request as it came over the channel. Text becomes bytes, so that it brings no content type of its own. */
export function coerceBody(received: unknown): Uint8Array<ArrayBuffer> | ArrayBuffer | undefined {
  if (received === undefined || received === null || received === '') return undefined;
  if (typeof received === 'string') return new TextEncoder().encode(received);
  if (received instanceof ArrayBuffer) return received;
  return received instanceof Uint8Array ? new Uint8Array(received) : new Uint8Array();
}
