import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';

/** Different loopback ports that were free just now, for processes that must be told theirs. */
export async function freePorts(count: number): Promise<number[]> {
  const probes = Array.from({ length: count }, () => createServer().listen(0, '127.0.0.1'));
  await Promise.all(probes.map((probe) => once(probe, 'listening')));
  return probes.map((probe) => {
    const { port } = probe.address() as AddressInfo;
    probe.close();
    return port;
  });
}
