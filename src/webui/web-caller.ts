import type { IncomingHttpHeaders } from 'node:http';
import type { Context } from 'hono';
import { callerOf, type Caller } from '../core/local-pass.ts';

/** What a request's connection tells. The desktop channel gives a record of the same form. */
export interface PeerBindings {
  incoming?: { socket: { remoteAddress?: string | undefined }; headers?: IncomingHttpHeaders };
}

/** Who sent a request: the peer's address and what the headers say. */
export const webCaller = (c: Context): Caller =>
  callerOf((c.env as PeerBindings | undefined)?.incoming?.socket.remoteAddress, (name) => c.req.header(name));
