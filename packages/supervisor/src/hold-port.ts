import { createServer } from 'node:http';
import { SERVICE_DOWN_HEADER, RELEASE_PORT_PATH, type HeldPortState } from '@corvask/base/loopback-client.ts';
import { isForOtherProject, PROJECT_HEADER } from '@corvask/base/project-header.ts';

/**
 * Keeps other programs from a loopback port until the service that it is for asks for it, and tells callers that the service is
 * down. A port that another program has already stays with it.
 */
export class HeldPort {
  /** Callers learn it. */
  state: HeldPortState = 'off';
  readonly #server;
  #isHeld = true;

  constructor(port: number, project: string) {
    this.#server = createServer((request, response) => {
      request.resume();
      if (request.url === RELEASE_PORT_PATH && !isForOtherProject(request.headers[PROJECT_HEADER], project)) {
        this.release();
        response.writeHead(204, { connection: 'close' }).end();
      } else response.writeHead(503, { [SERVICE_DOWN_HEADER]: this.state, connection: 'close' }).end();
    })
      .on('error', () => (this.#isHeld = false))
      .listen(port, '127.0.0.1')
      .unref();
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
