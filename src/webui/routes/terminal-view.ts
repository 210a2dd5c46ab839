import { Hono } from 'hono';
import { readBody } from '../../core/http-error.ts';
import type { TerminalPool } from '../../core/workspace-service.ts';
import { terminalViewAttributesSchema } from '../../workspaces/terminal/view-attributes.ts';

/** Takes how the owner's page draws terminals. */
export const terminalViewRoutes = (pool: Pick<TerminalPool, 'setTerminalViewAttributes'>) =>
  new Hono().put('/terminal-view-attributes', async (c) => {
    const attributes = await readBody(c, terminalViewAttributesSchema, 'bad_request', 'invalid terminal view attributes');
    return c.json({ ok: true, changed: pool.setTerminalViewAttributes(attributes) });
  });
