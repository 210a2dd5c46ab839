// The window has no network between it and the runtime: its requests and their answers go over the runtime's message channel.
import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { errorMessage } from '@corvask/base/error-code.ts';
import { PAGE_HEADER } from '@corvask/base/page-header.ts';
import type { WebIpcRequest } from '#src/webui/parent-channel.ts';
import { sendNerithMessage } from './nerith-message.ts';

const REQUEST_TIMEOUT_MS = 30_000;

interface PendingRequest {
  answer: (response: Response) => void;
  fail: (reason: string) => void;
}

const pending = new Map<string, PendingRequest>();

/**
 * Has the runtime answer a request. What only reads is given up after `timeoutMs`. Anything else waits for its answer: the runtime
 * goes on with it, and an owner who is told that it failed would place his order again.
 */
export async function fetchNerithWebRequest(
  request: Request,
  child: ChildProcess | undefined,
  timeoutMs: number = REQUEST_TIMEOUT_MS,
): Promise<Response> {
  if (!child?.connected) return new Response('Nerith IPC unavailable', { status: 503 });
  const method = request.method.toUpperCase();
  const onlyReads = method === 'GET' || method === 'HEAD';
  const message: WebIpcRequest = {
    type: 'brivora:web:request',
    id: randomUUID(),
    method,
    url: request.url,
    headers: [...request.headers],
    ...(!onlyReads && { body: new Uint8Array(await request.arrayBuffer()) }),
  };
  const { promise, resolve, reject } = Promise.withResolvers<Response>();
  /** The first of answer, error and time limit decides. */
  const settle = (end: () => void) => {
    clearTimeout(timer);
    if (pending.delete(message.id)) end();
  };
  const fail = (reason: string) =>
    settle(() => reject(new Error(onlyReads ? reason : `${reason} Outcome unknown: check before you repeat it.`)));
  const timer = onlyReads ? setTimeout(fail, timeoutMs, `Nerith IPC request timed out: ${method} ${request.url}`) : undefined;
  pending.set(message.id, { answer: (response) => settle(() => resolve(response)), fail });
  // A request that could not be sent has had no effect.
  sendNerithMessage(child, message, (error) => settle(() => reject(error)));
  return promise;
}

/**
 * Whether a request can come from the window's own page. The frames of agents in it may send what only reads, and what a form could;
 * the toolkit tells no `Origin` of them.
 */
function isOwnPage({ url, method, headers }: Request): boolean {
  return new URL(url).host === 'brivora' && (method === 'GET' || method === 'HEAD' || headers.has(PAGE_HEADER));
}

/** Errors become an answer with a text: a page that fails to load would show the owner nothing. */
export async function answerPage(request: Request, child: ChildProcess | undefined, env: NodeJS.ProcessEnv): Promise<Response> {
  if (!isOwnPage(request)) return new Response('Only the window’s own page may do this', { status: 403 });
  const isTraced =
    env['BRIVORA_DESKTOP_SMOKE_PTY'] === '1' && request.method === 'POST' && new URL(request.url).pathname.startsWith('/api/workspaces');
  if (isTraced) console.log('[desktop-pty-smoke] main stage=web-request');
  const response = await fetchNerithWebRequest(request, child).catch(
    (error: unknown) => new Response(errorMessage(error), { status: 503 }),
  );
  if (isTraced) console.log(`[desktop-pty-smoke] main stage=web-response status=${response.status}`);
  return response;
}

/** Fails all open requests when the runtime that would answer them has ended. */
export function cancelBrivoraWebRequests(reason = 'Nerith IPC connection closed'): void {
  for (const { fail } of pending.values()) fail(reason);
}

/** Handles an answer of the runtime. It is dropped when its request has been given up. */
export function handleWebAnswer(message: Record<string, unknown>): void {
  const { id, status, statusText, headers, body } = message;
  const waiting = pending.get(typeof id === 'string' ? id : '');
  if (waiting === undefined) return;
  const code = typeof status === 'number' ? status : 500;
  try {
    waiting.answer(
      new Response([204, 205, 304].includes(code) ? null : coerceResponseBody(body), {
        status: code,
        ...(typeof statusText === 'string' && { statusText }),
        headers: Array.isArray(headers) ? (headers as [string, string][]) : [],
      }),
    );
  } catch (error) {
    waiting.fail(errorMessage(error)); // an answer that no page could be given
  }
}

function coerceResponseBody(body: unknown): Uint8Array<ArrayBuffer> | ArrayBuffer | string | null {
  if (body === undefined || body === null) return null;
  if (typeof body === 'string' || body instanceof ArrayBuffer) return body;
  return ArrayBuffer.isView(body) ? new Uint8Array(body.buffer, body.byteOffset, body.byteLength).slice() : new Uint8Array();
}
