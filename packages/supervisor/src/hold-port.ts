import { createServer } from 'node:net';

/** Keeps other programs from a loopback port, and turns callers away. A port that is taken already stays with its holder. */
export function holdPort(port: number): { release: () => void } {
  const server = createServer((socket) => socket.destroy())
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
