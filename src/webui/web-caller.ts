import type { IncomingHttpHeaders } from 'node:http';
import type { Context } from 'hono';
import { callerOf, type Caller, type Peer } from '../core/local-pass.ts';

export interface PeerBindings {
  incoming?: Peer & { headers?: IncomingHttpHeaders; url?: string };
}

/** Who sent a request: what its connection tells and what the headers say. */
export const webCaller = (c: Context): Caller => callerOf((c.env as PeerBindings | undefined)?.incoming, (name) => c.req.header(name));
