import { once } from 'node:events';
import { createServer } from 'node:net';

/** Below those that systems give to outgoing connections, which would take one between the look and its use. */
const [first, count] = [20_000, 12_000];
/** Test processes that run side by side begin at other places. */
let next = (process.pid * 97) % count;

/** Different loopback ports that were free just now, for processes that must be told theirs. */
export async function freePorts(wanted: number): Promise<number[]> {
  const ports: number[] = [];
  while (ports.length < wanted) {
    const port = first + next;
    next = (next + 1) % count;
    const probe = createServer().listen(port, '127.0.0.1');
    const isFree = await once(probe, 'listening').then(
      () => true,
      () => false,
    );
    if (!isFree) continue;
    await new Promise((done) => probe.close(done));
    ports.push(port);
  }
  return ports;
}
