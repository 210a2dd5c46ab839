import { Hono } from 'hono';
import type { AgentConversationLog } from '../../workspaces/sessions/conversation-log.ts';
import { positiveInteger } from './page-query.ts';

/** Questions to agents, with their answers. */
export const createAgentConversationRoutes = (log: Pick<AgentConversationLog, 'query'>): Hono =>
  new Hono().get('/', (c) => {
    const { page, pageSize } = c.req.query();
    return c.json(log.query({ page: positiveInteger(page, 1), pageSize: Math.min(100, positiveInteger(pageSize, 50)) }));
  });
