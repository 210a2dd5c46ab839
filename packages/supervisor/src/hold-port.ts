import { createServer } from 'node:http';
import { NOBODY_HERE_HEADER } from '@corvask/base/loopback-client.ts';

/** Keeps other programs from a loopback port, and tells callers that nobody is there. A port that is taken already stays with its holder. */
export function holdPort(port: number): { release: () => void } {
  const server = createServer((request, response) => {
    request.resume();
    response.writeHead(503, { [NOBODY_HERE_HEADER]: '1', connection: 'close' }).end();
  })
    .on('error', () => undefined)
    .listen(port, '127.0.0.1')
    .unref();
  return {
    release() {
      if (server.listening) server.close();
      else server.once('listening', () => server.close());
    },
  };
}
