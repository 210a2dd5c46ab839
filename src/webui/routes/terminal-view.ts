/*
 * Checks the body of a PUT against the view schema, hands the result to the session pool and
 * answers whether that changed something.
 */
import { Hono } from 'hono';
import { readBody } from '../../core/http-error.ts';
import type { SessionPool } from '../../workspaces/terminal/session-pool.ts';
import { terminalViewAttributesSchema } from '../../workspaces/terminal/view-attributes.ts';

/** Takes how the owner's page draws terminals. */
export const terminalViewRoutes = (pool: Pick<SessionPool, 'setTerminalViewAttributes'>) =>
  new Hono().put('/terminal-view-attributes', async (c) => {
    // A refused body ends the request here, before the pool is touched.
    const attributes = await readBody(c, terminalViewAttributesSchema, 'bad_request', 'invalid terminal view attributes');
    return c.json({ ok: true, changed: pool.setTerminalViewAttributes(attributes) });
  });
