import type { IncomingMessage, ServerResponse } from 'node:http';
import { refusalOfChange } from '@corvask/base/agents-program.ts';
import { identifyCaller } from '@corvask/base/caller.ts';
import { SERVICE_DOWN_HEADER, RELEASE_PORT_PATH, type HeldPortState } from '@corvask/base/loopback-client.ts';
import { createServer } from '@corvask/base/node-http.ts';
import { PROJECT_HEADER } from '@corvask/base/project-header.ts';

/**
 * Keeps other programs from a loopback port until the service that it is for asks for it, and tells callers that the service is
 * down. A port that another program has already stays with it.
 */
export class HeldPort {
  /** What callers are told of the service. */
  state: HeldPortState = 'off';
  readonly #server;
  #isHeld = true;

  constructor(port: number, project: string) {
    this.#server = createServer((request, response) => void this.#answer(request, response, project))
      .on('error', () => (this.#isHeld = false))
      .listen(port, '127.0.0.1')
      .unref();
  }

  async #answer(request: IncomingMessage, response: ServerResponse, project: string): Promise<void> {
    request.resume();
    const isAsked = await isFromService(request, project);
    if (isAsked) this.release();
    const [status, headers] = isAsked ? [204, {}] : [503, { [SERVICE_DOWN_HEADER]: this.state }];
    response.writeHead(status, { ...headers, connection: 'close' }).end();
  }

  get isHeld(): boolean {
    return this.#isHeld;
  }

  release(): void {
    this.#isHeld = false;
    if (this.#server.listening) this.#server.close();
    else this.#server.once('listening', () => this.#server.close());
  }
}

/** The program that gets the port also gets the owner's orders, so it goes neither to an agent's program nor to a page or another user. */
const isFromService = async (request: IncomingMessage, project: string): Promise<boolean> =>
  request.url === RELEASE_PORT_PATH &&
  request.headers[PROJECT_HEADER] === project &&
  (await identifyCaller(request)) === 'owner' &&
  (await refusalOfChange(request)) === undefined;
