import type { IncomingMessage } from 'node:http';
import { WebSocket, type RawData } from 'ws';
import type { SurfaceLookup, SurfaceTarget } from '../workspaces/harness/harness-surfaces.ts';
import { forwardedOrigin } from './surface-proxy.ts';
import { acceptUpgrade, MAX_MESSAGE_BYTES, type UpgradeHandler } from './websocket-upgrades.ts';

const unavailable = [1011, 'Studio WebSocket unavailable'] as const;
const OPEN_TIMEOUT_MS = 10_000;
/** Unsent bytes at which the other side has to wait. */
const highWatermark = 1 << 20;

/**
 * Joins the WebSockets of surface pages to their surfaces. A page is answered once its surface has answered, so nothing of it has to wait
 * here.
 */
export const attachHarnessSurfaceWS =
  (workspaces: SurfaceLookup): UpgradeHandler =>
  (request, socket, head) => {
    const target = workspaces.harnessSurfaces.resolveHost(request.headers.host);
    if (!target) return false;
    const answer = (use: (client: WebSocket) => void) => acceptUpgrade(request, socket, head, use);
    const refuse = () => answer((client) => client.close(...unavailable));
    try {
      const upstream = connect(request, target);
      const stopConnecting = () => upstream.terminate();
      socket.once('close', stopConnecting);
      upstream.once('error', refuse).once('open', () => {
        socket.off('close', stopConnecting);
        upstream.off('error', refuse);
        answer((client) => relayFrames(client, upstream));
      });
    } catch {
      refuse(); // an address that no WebSocket can have
    }
    return true;
  };

function relayFrames(client: WebSocket, upstream: WebSocket): void {
  client.on('message', (data, isBinary) => forwardFrame(client, upstream, data, isBinary));
  upstream.on('message', (data, isBinary) => forwardFrame(upstream, client, data, isBinary));
  upstream.on('error', () => client.close(...unavailable));
  client.on('close', (code, reason) => passClose(upstream, code, reason));
  upstream.on('close', (code, reason) => passClose(client, code, reason));
}

function connect(request: IncomingMessage, { host, port }: SurfaceTarget): WebSocket {
  const { headers, url = '' } = request;
  const origin = forwardedOrigin(request, `http://${host}:${port}`);
  const protocols = (headers['sec-websocket-protocol'] ?? '')
    .split(',')
    .map((name) => name.trim())
    .filter((name) => name !== '');
  return new WebSocket(`ws://${host}:${port}${url.startsWith('/') ? url : '/'}`, protocols, {
    headers: { ...(headers['user-agent'] !== undefined && { 'user-agent': headers['user-agent'] }) },
    ...(origin !== undefined && { origin }),
    perMessageDeflate: false,
    allowSynchronousEvents: false,
    handshakeTimeout: OPEN_TIMEOUT_MS,
    maxPayload: MAX_MESSAGE_BYTES,
  });
}

function forwardFrame(from: WebSocket, to: WebSocket, data: RawData, isBinary: boolean): void {
  if (to.readyState !== WebSocket.OPEN) return;
  to.send(data, { binary: isBinary }, () => from.resume());
  if (to.bufferedAmount > highWatermark) from.pause();
}

/** Passes a close on, with its code where a peer may send it. */
function passClose(to: WebSocket, code: number, reason: Buffer): void {
  const sendable = (code >= 1000 && code <= 1014 && ![1004, 1005, 1006].includes(code)) || (code >= 3000 && code <= 4999);
  if (sendable) to.close(code, reason);
  else to.close();
}
