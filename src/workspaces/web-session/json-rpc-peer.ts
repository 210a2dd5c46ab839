import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { PendingRequests, type WaitOptions } from './pending-requests.ts';
import type { MessageChannel } from './web-transport.ts';

const REQUEST_FAILED = -32603;
const METHOD_NOT_FOUND = -32601;
const UNKNOWN_ERROR = -32000;

/** A failure as it passes between the two sides; the code is a number of the protocol. */
class JsonRpcError extends Error {
  override name = 'JsonRpcError';
  readonly code: number;
  readonly data: unknown;
  constructor(code: number, message: string, data?: unknown) {
    super(message);
    this.code = code;
    this.data = data;
  }
}

/** For requests of the agent that the system does not serve. */
export const notImplemented = (method: string): JsonRpcError => new JsonRpcError(METHOD_NOT_FOUND, `Brivora does not implement ${method}`);

export interface JsonRpcHandlers {
  onNotification: (method: string, params: unknown) => void;
  /** Gives the answer to a request of the agent, undefined for an empty one. What it throws is the agent's answer then. */
  onRequest: (method: string, params: unknown, id: string | number) => unknown;
}

export interface JsonRpcOptions {
  /** Whether messages say which protocol they are of (default true). */
  header?: boolean;
  clock?: Clock;
}

/** Both directions of JSON-RPC with an agent: asking it, and answering what it asks. */
export class JsonRpcPeer {
  readonly #channel: MessageChannel;
  readonly #log: Pick<StructuredLogger, 'warn'>;
  readonly #handlers: JsonRpcHandlers;
  readonly #header: { jsonrpc?: '2.0' };
  readonly #pending: PendingRequests;

  constructor(
    channel: MessageChannel,
    log: Pick<StructuredLogger, 'warn'>,
    handlers: JsonRpcHandlers,
    { header = true, clock }: JsonRpcOptions = {},
  ) {
    this.#channel = channel;
    this.#log = log;
    this.#handlers = handlers;
    this.#header = header ? { jsonrpc: '2.0' } : {};
    this.#pending = new PendingRequests('web-rpc', clock);
    channel.onMessage((message) => this.#receive(message));
  }

  /** Gives the agent's result; fails with a `JsonRpcError` when the agent refuses. */
  request(method: string, params: object = {}, options?: WaitOptions): Promise<unknown> {
    if (this.#channel.closed) return Promise.reject(new Error(`${method}: process exited`));
    const id = this.#pending.nextId();
    const answer = this.#pending.wait(id, method, options);
    this.#channel.send({ ...this.#header, id, method, params }).catch((error: unknown) => this.#pending.reject(id, error));
    return answer;
  }

  async notify(method: string, params: object = {}): Promise<void> {
    if (this.#channel.closed) return;
    await this.#send({ method, params }, 'web_session.notify_failed', { method });
  }

  async respond(id: string | number, result: unknown): Promise<void> {
    await this.#send({ id, result }, 'web_session.respond_failed', { id });
  }

  async respondError(id: string | number, code: number, message: string): Promise<void> {
    await this.#send({ id, error: { code, message } }, 'web_session.respond_failed', { id });
  }

  /** Fails whatever is still waited for. */
  dispose(error: Error): void {
    this.#pending.rejectAll(error);
  }

  async #send(message: object, event: string, fields: object): Promise<void> {
    try {
      await this.#channel.send({ ...this.#header, ...message });
    } catch (error) {
      this.#log.warn(event, { ...fields, error });
    }
  }

  #receive(message: Record<string, unknown>): void {
    const { id, method, params } = message;
    const hasId = typeof id === 'string' || typeof id === 'number'; // 0 is one
    if (typeof method === 'string') {
      if (hasId) void this.#serve(method, params, id);
      else this.#handlers.onNotification(method, params);
    } else if (typeof id === 'string') {
      this.#settle(id, message);
    }
  }

  async #serve(method: string, params: unknown, id: string | number): Promise<void> {
    try {
      await this.respond(id, (await this.#handlers.onRequest(method, params, id)) ?? {});
    } catch (error) {
      const code = isRecord(error) && typeof error['code'] === 'number' ? error['code'] : REQUEST_FAILED;
      await this.respondError(id, code, errorMessage(error));
    }
  }

  #settle(id: string, { error, result }: Record<string, unknown>): void {
    if (error === undefined || error === null) {
      this.#pending.resolve(id, result);
      return;
    }
    const { code, message, data } = isRecord(error) ? error : { message: typeof error === 'string' ? error : JSON.stringify(error) };
    const reason = typeof message === 'string' ? message : 'unknown error';
    const failure = `${this.#pending.label(id)} failed: ${reason}`;
    this.#pending.reject(id, new JsonRpcError(typeof code === 'number' ? code : UNKNOWN_ERROR, failure, data));
  }
}
