import type { IncomingMessage } from 'node:http';
import { WebSocket, WebSocketServer, type RawData } from 'ws';
import type { SurfaceLookup, SurfaceTarget } from '../workspaces/harness/harness-surfaces.ts';
import { originThere } from './surface-proxy.ts';
import type { UpgradeTaker } from './upgrades.ts';

const unavailable = [1011, 'Studio WebSocket unavailable'] as const;
/** Frames that wait while the surface's socket opens; later ones are lost. */
const queueLimit = 64;
/** Unsent bytes at which the other side has to wait. */
const highWatermark = 1 << 20;

/** Joins the WebSockets of surface pages to their surfaces. */
export function attachHarnessSurfaceWS(workspaces: SurfaceLookup): UpgradeTaker {
  const sockets = new WebSocketServer({ noServer: true, clientTracking: false });
  return (request, socket, head) => {
    const target = workspaces.harnessSurfaces.resolveHost(request.headers.host);
    if (!target) return false;
    sockets.handleUpgrade(request, socket, head, (client) => join(client, request, target));
    return true;
  };
}

function join(client: WebSocket, request: IncomingMessage, target: SurfaceTarget): void {
  client.on('error', () => undefined); // its close follows
  let upstream: WebSocket;
  try {
    upstream = connect(request, target);
  } catch {
    client.close(...unavailable); // an address that no WebSocket can have
    return;
  }
  const waiting: [RawData, boolean][] = [];
  client.on('message', (data, isBinary) => {
    if (upstream.readyState !== WebSocket.CONNECTING) forward(client, upstream, data, isBinary);
    else if (waiting.length < queueLimit) waiting.push([data, isBinary]);
  });
  upstream.on('open', () => {
    for (const [data, isBinary] of waiting.splice(0)) forward(client, upstream, data, isBinary);
  });
  upstream.on('message', (data, isBinary) => forward(upstream, client, data, isBinary));
  upstream.on('error', () => client.close(...unavailable));
  client.on('close', (code, reason) => closeWith(upstream, code, reason));
  upstream.on('close', (code, reason) => closeWith(client, code, reason));
}

function connect(request: IncomingMessage, { host, port }: SurfaceTarget): WebSocket {
  const { headers, url = '' } = request;
  const origin = originThere(request, `http://${host}:${port}`);
  const protocols = (headers['sec-websocket-protocol'] ?? '')
    .split(',')
    .map((name) => name.trim())
    .filter((name) => name !== '');
  return new WebSocket(`ws://${host}:${port}${url.startsWith('/') ? url : '/'}`, protocols, {
    headers: { ...(headers['user-agent'] !== undefined && { 'user-agent': headers['user-agent'] }) },
    ...(origin !== undefined && { origin }),
    perMessageDeflate: false,
  });
}

function forward(from: WebSocket, to: WebSocket, data: RawData, isBinary: boolean): void {
  if (to.readyState !== WebSocket.OPEN) return;
  to.send(data, { binary: isBinary }, () => from.resume());
  if (to.bufferedAmount > highWatermark) from.pause();
}

/** Passes a close on, with its code where a peer may send it. */
function closeWith(to: WebSocket, code: number, reason: Buffer): void {
  const sendable = (code >= 1000 && code <= 1014 && ![1004, 1005, 1006].includes(code)) || (code >= 3000 && code <= 4999);
  if (sendable) to.close(code, reason);
  else to.close();
}
