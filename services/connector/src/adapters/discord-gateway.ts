// The connection over which Discord sends events to a bot. It does not resume an earlier one: a command can only be answered within
// three seconds, so missed ones are lost anyway.
import type { Agent } from 'node:http';
import type { Clock } from '@corvask/base/clock.ts';
import type { Connection } from './connected-adapter.ts';

/** Discord itself asks for a sign of life every 41 s. More of them show sooner that the network has gone without a word. */
const HEARTBEAT_MS = 6000;

const op = { dispatch: 0, heartbeat: 1, identify: 2, reconnect: 7, invalidSession: 9, hello: 10, heartbeatAck: 11 };

interface GatewayMessage {
  op: number;
  /** The number and the name of an event. */
  s?: number | null;
  t?: string | null;
  d?: unknown;
}

export interface DiscordGatewayOptions {
  url: string;
  token: string;
  agent: Agent | undefined;
  signal: AbortSignal;
  clock: Clock;
  onEvent: (event: string, data: unknown) => void;
}

/** Settles once Discord has let the bot in. Ends the connection when the signal comes. */
export async function openDiscordGateway({ url, token, agent, signal, clock, onEvent }: DiscordGatewayOptions): Promise<Connection> {
  const { WebSocket } = await import('ws');
  signal.throwIfAborted();
  const socket = new WebSocket(`${url}/?v=10&encoding=json`, agent && { agent });
  const ready = Promise.withResolvers<void>();
  const over = Promise.withResolvers<unknown>();
  let sequence: number | null = null;
  let isAnswered = true;
  let cancelBeat: (() => void) | undefined;
  const end = (reason: unknown) => {
    cancelBeat?.();
    socket.terminate();
    ready.reject(reason);
    over.resolve(reason);
  };
  const send = (code: number, data: unknown) => socket.send(JSON.stringify({ op: code, d: data }));
  const beat = () => {
    if (isAnswered) {
      isAnswered = false;
      send(op.heartbeat, sequence);
      cancelBeat = clock.after(HEARTBEAT_MS, beat);
    } else end(new Error('Discord gateway has fallen silent'));
  };
  const handle = (message: GatewayMessage) => {
    sequence = message.s ?? sequence;
    if (message.op === op.hello) {
      // Commands come to every bot; all other events would have to be requested.
      send(op.identify, { token, intents: 0, properties: { os: process.platform, browser: 'brivora', device: 'brivora' } });
      beat();
    } else if (message.op === op.heartbeat) send(op.heartbeat, sequence);
    else if (message.op === op.heartbeatAck) isAnswered = true;
    else if (message.op === op.reconnect || message.op === op.invalidSession) end(new Error('Discord gateway asks for a new connection'));
    else if (message.op === op.dispatch && message.t === 'READY') ready.resolve();
    else if (message.op === op.dispatch) onEvent(message.t ?? '', message.d);
  };
  socket.on('message', (text: Buffer) => {
    try {
      handle(JSON.parse(text.toString()) as GatewayMessage);
    } catch (error) {
      end(error);
    }
  });
  socket.on('error', end);
  socket.on('close', (code, reason) => end(new Error(`Discord gateway closed the connection: ${code} ${reason.toString()}`.trim())));
  signal.addEventListener('abort', () => end(signal.reason));
  await ready.promise;
  return { over: over.promise, close: () => end(new Error('Discord gateway connection is no longer needed')) };
}
