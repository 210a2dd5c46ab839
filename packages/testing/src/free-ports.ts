import { once } from 'node:events';
import { createServer, type Server } from 'node:net';

/** Below those that systems give to outgoing connections, which would take one between the look and its use. */
const firstPort = 20_000;
const stretchCount = 60;
const stretchLength = 200;

/**
 * Where this process looks for ports. No other test process does as long as this one listens on the first of them: two that look at the
 * same ports at the same moment would both use one that is free.
 */
let ownStretch: Promise<number> | undefined;
let lastOffset = 0;

async function claimStretch(): Promise<number> {
  for (let start = firstPort; start < firstPort + stretchCount * stretchLength; start += stretchLength) {
    const holder = await listenOn(start);
    holder?.unref();
    if (holder !== undefined) return start;
  }
  throw new Error(`${stretchCount} test processes look for ports already`);
}

async function listenOn(port: number): Promise<Server | undefined> {
  const server = createServer().listen(port, '127.0.0.1');
  return once(server, 'listening').then(
    () => server,
    () => undefined,
  );
}

/** Different loopback ports that were free just now, for processes that must be told theirs. */
export async function freePorts(wanted: number): Promise<number[]> {
  const start = await (ownStretch ??= claimStretch());
  const ports: number[] = [];
  while (ports.length < wanted) {
    lastOffset = (lastOffset % (stretchLength - 1)) + 1;
    const port = start + lastOffset;
    const probe = await listenOn(port);
    if (probe === undefined) continue;
    await new Promise((done) => probe.close(done));
    ports.push(port);
  }
  return ports;
}
