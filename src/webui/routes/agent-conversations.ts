import { Hono } from 'hono';
import type { AgentConversationLog } from '../../workspaces/sessions/conversation-log.ts';
import { wholeNumber } from '../whole-number.ts';

/** Questions to agents, with their answers. */
export const createAgentConversationRoutes = (log: Pick<AgentConversationLog, 'query'>): Hono =>
  new Hono().get('/', (c) => {
    const { page, pageSize } = c.req.query();
    return c.json(log.query({ page: wholeNumber(page, 1), pageSize: wholeNumber(pageSize, 50, 100) }));
  });
