// What the stand-ins of the chat platforms share: a server on this machine, and all that can go wrong on the way to one.
// A bot reaches it by its `url`, or by the platform's own address through the tunnel of `chatWorld`.
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { WebSocketServer, type WebSocket } from 'ws';
import { listenAnywhere, sendAnswer } from './http-peer.ts';
import { outsideWorld } from './outside-world.ts';

/** A call of a bot's. */
export interface PlatformCall {
  method: string;
  url: URL;
  headers: IncomingMessage['headers'];
  /** The members of its JSON or form; files are `File`s. */
  fields: Record<string, unknown>;
}

export abstract class ChatPlatform implements AsyncDisposable {
  /** The names under which bots look for it. */
  abstract readonly hosts: RegExp;
  readonly server: Server = createServer((request, response) => void this.#respond(request, response));
  /** Without a slash at its end. */
  url = '';
  /** All calls, oldest first. */
  readonly calls: PlatformCall[] = [];

  /** Whether the bot's token is refused. */
  loginRefused = false;
  /** With this reason, whatever a bot sends is refused. */
  refusal: string | undefined;
  /** So many of the next things that a bot sends are refused for being too many; it may try again after `retryAfterSeconds`. */
  rateLimitedSends = 0;
  retryAfterSeconds = 1;
  /** By which the platform counts what comes too fast. */
  clock: Clock = systemClock;
  /** So many of the next things that a bot sends do arrive, but the connection breaks before it hears so. */
  lostAnswers = 0;
  /** How long every answer takes. */
  delayMs = 0;
  /** The network wants a login first, and answers every call with a page that says so. */
  isBehindLogin = false;

  /** When each chat takes a whole burst again. */
  readonly #burstFreeAt = new Map<string, number>();
  #isNetworkLost = false;
  #endOfSilence: Promise<void> = Promise.resolve();
  readonly #connections = new Set<Duplex>();
  readonly #socketServer = new WebSocketServer({ noServer: true });
  /** Those that bots have open. */
  protected readonly sockets: ReadonlySet<WebSocket> = this.#socketServer.clients;
  #lastId = 1000;
  /** Ends the pauses in which a user waits for a bot to write. */
  readonly #waiting: (() => void)[] = [];

  constructor() {
    this.server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      if (!this.#admit(socket)) return;
      this.#socketServer.handleUpgrade(request, socket, head, (opened) => {
        opened.on('error', () => opened.terminate());
        void this.#endOfSilence.then(() => this.onSocketOpened(opened, this.#urlOf(request)));
      });
    });
  }

  async open(): Promise<this> {
    this.url = await listenAnywhere(this.server);
    return this;
  }

  /** What a call is answered: a `Response`, or any other value for its JSON. An error breaks the connection. */
  protected abstract answer(call: PlatformCall): unknown;

  /** A bot has opened a socket. */
  protected onSocketOpened(socket: WebSocket, _url: URL): void {
    socket.close();
  }

  protected newId(): string {
    this.#lastId += 1;
    return String(this.#lastId);
  }

  /** To be called when a bot has written. */
  protected wakeReaders(): void {
    for (const wake of this.#waiting.splice(0)) wake();
  }

  /** What `read` gives, once that is something. */
  protected async waitForTexts(read: () => { text: string }[]): Promise<string[]> {
    while (read().length === 0) {
      await new Promise<void>((resolve) => {
        this.#waiting.push(resolve);
      });
    }
    return read().map(({ text }) => text);
  }

  /** How much a chat takes: so many messages at once, and one more in each such time. */
  protected abstract readonly pace: { burst: number; everyMs: number };

  /** How the platform says no to something that a bot sends, and how it says that this came too fast. */
  protected abstract refusalResponse(reason: string): Response;
  protected abstract tooFastResponse(seconds: number): Response;

  /** For everything that a bot sends; `deliver` puts it into the chat, if it is for one, and gives the answer. */
  protected answerSend(deliver: () => unknown, chat?: string): unknown {
    if (this.rateLimitedSends > 0) {
      this.rateLimitedSends -= 1;
      return this.tooFastResponse(this.retryAfterSeconds);
    }
    if (this.refusal !== undefined) return this.refusalResponse(this.refusal);
    const waitMs = chat === undefined ? 0 : this.#countUnlessEarly(chat);
    if (waitMs > 0) return this.tooFastResponse(waitMs / 1000);
    const answer = deliver();
    if (this.lostAnswers === 0) return answer;
    this.lostAnswers -= 1;
    throw new Error('the answer is lost');
  }

  /** By how many milliseconds a message comes too early. At 0 or less it passes, and counts against the next ones. */
  #countUnlessEarly(chat: string): number {
    const { burst, everyMs } = this.pace;
    const now = this.clock.elapsed();
    const free = Math.max(this.#burstFreeAt.get(chat) ?? 0, now);
    const waitMs = free - now - (burst - 1) * everyMs;
    if (waitMs <= 0) this.#burstFreeAt.set(chat, free + everyMs);
    return waitMs;
  }

  /** The platform falls silent: it takes connections, and answers when the function that this gives is called. */
  fallSilent(): () => void {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#endOfSilence = promise;
    return resolve;
  }

  /** Breaks all connections; new ones are possible at once. */
  breakConnections(): void {
    for (const connection of this.#connections) connection.destroy();
  }

  /** The network is gone, until the function that this gives is called. */
  loseNetwork(): () => void {
    this.#isNetworkLost = true;
    this.breakConnections();
    return () => {
      this.#isNetworkLost = false;
    };
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.breakConnections();
    this.server.closeAllConnections();
    await this.server[Symbol.asyncDispose]();
  }

  #urlOf({ url = '', headers }: IncomingMessage): URL {
    return new URL(url, `http://${headers.host}`);
  }

  /** Whether the network lets the connection through. */
  #admit(connection: Duplex): boolean {
    if (this.#isNetworkLost) {
      connection.destroy();
      return false;
    }
    if (!this.#connections.has(connection)) {
      this.#connections.add(connection);
      connection.once('close', () => this.#connections.delete(connection));
    }
    return true;
  }

  async #respond(request: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    try {
      if (!this.#admit(request.socket)) return;
      const { method = 'GET', headers } = request;
      const call = { method, url: this.#urlOf(request), headers, fields: await fieldsOf(request) };
      await this.#endOfSilence;
      if (this.delayMs > 0) await pause(this.delayMs);
      this.calls.push(call);
      await sendAnswer(outgoing, this.isBehindLogin ? loginPage() : await this.answer(call));
    } catch {
      request.socket.destroy();
    }
  }
}

const loginPage = () =>
  new Response('<!doctype html><title>Hotel</title>Log in to go on', { headers: { 'content-type': 'text/html; charset=utf-8' } });

/** A text or number among the members of a call, as text; "" when there is none. */
export function textField(fields: Record<string, unknown>, name: string): string {
  const value = fields[name];
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

async function fieldsOf(request: IncomingMessage): Promise<Record<string, unknown>> {
  const type = request.headers['content-type'] ?? '';
  const body = await buffer(request);
  if (type.startsWith('application/json')) return body.length === 0 ? {} : (JSON.parse(body.toString()) as Record<string, unknown>);
  if (!/form/.test(type)) return { body };
  return Object.fromEntries(await new Response(body, { headers: { 'content-type': type } }).formData());
}

/** The platforms as the internet of a child process that is started with `env`; nothing else is there. */
export const chatWorld = (...platforms: ChatPlatform[]) =>
  outsideWorld(
    () => new Response('', { status: 404 }),
    (host) => platforms.find(({ hosts }) => hosts.test(host))?.server,
  );
