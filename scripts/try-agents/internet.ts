// All hosts of the Internet, played by one server on loopback, so that it can be seen what programs send to whom.
import { execFileSync } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { connect, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createSecureContext, TLSSocket } from 'node:tls';
import { listenAnywhere } from '@corvask/testing/http-peer.ts';

const elliptic = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'];

/** Gives the variables with which programs go to `server` wherever they want to go, and trust it. Requests name their host. */
export async function playInternet(server: string) {
  const directory = await mkdtemp(join(tmpdir(), 'internet-'));
  const openssl = (...args: string[]): string => execFileSync('openssl', args, { cwd: directory, encoding: 'utf8', stdio: 'pipe' });
  openssl('req', '-x509', ...elliptic, '-subj', '/CN=Trial', '-keyout', 'ca.key', '-out', 'ca.crt');
  openssl('genpkey', '-algorithm', 'EC', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-out', 'host.key');
  const key = openssl('pkey', '-in', 'host.key');
  const certificateOf = (host: string): string => {
    const extensions = [`subjectAltName=DNS:${host}`, 'basicConstraints=critical,CA:FALSE'].flatMap((extension) => ['-addext', extension]);
    return openssl('req', '-x509', '-CA', 'ca.crt', '-CAkey', 'ca.key', '-key', 'host.key', '-subj', '/CN=host', ...extensions);
  };

  const contexts = new Map<string, ReturnType<typeof createSecureContext>>();
  const distrusted = new Set<string>();
  const sockets = new Set<Socket>();
  const proxy = createServer().on('connect', ({ url = '' }, socket: Socket, head: Buffer) => {
    const host = url.replace(/:\d+$/, '');
    const secureContext = contexts.get(host) ?? createSecureContext({ key, cert: certificateOf(host) });
    contexts.set(host, secureContext);
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    socket.unshift(head);
    const inside = new TLSSocket(socket, { isServer: true, secureContext });
    const target = connect(Number(new URL(server).port), '127.0.0.1');
    for (const end of [socket, inside, target]) {
      sockets.add(end);
      end
        .on('error', ({ message }) => message.includes('alert') && distrusted.add(host))
        .on('close', () => [inside, target].forEach((other) => other.destroy()));
    }
    inside.pipe(target).pipe(inside);
  });
  const address = await listenAnywhere(proxy);
  const authority = join(directory, 'ca.crt');
  return {
    /** Hosts whose certificate the agent did not trust, so that it is not known what it would have sent them. */
    distrusted,
    env: {
      HTTPS_PROXY: address,
      https_proxy: address,
      NO_PROXY: '127.0.0.1,localhost',
      no_proxy: '127.0.0.1,localhost',
      NODE_USE_ENV_PROXY: '1',
      NODE_EXTRA_CA_CERTS: authority,
      SSL_CERT_FILE: authority,
    },
    async [Symbol.asyncDispose]() {
      for (const socket of sockets) socket.destroy();
      proxy.close();
      await rm(directory, { recursive: true, force: true });
    },
  };
}
