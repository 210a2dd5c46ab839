import { Hono } from 'hono';
import type { ToolCallLog } from '../../core/tool-call-log.ts';
import { wholeNumber } from '../whole-number.ts';

/** What tools were called with. */
export const createAgentStatusRoutes = (log: Pick<ToolCallLog, 'query' | 'recent' | 'lastSeq'>): Hono =>
  new Hono()
    .get('/', (c) => {
      const { page, pageSize, name } = c.req.query();
      return c.json(log.query({ page: wholeNumber(page, 1), pageSize: wholeNumber(pageSize, 100), name: name || undefined }));
    })
    .get('/recent', (c) => {
      const { afterSeq, limit, name } = c.req.query();
      const entries = log.recent({ afterSeq: wholeNumber(afterSeq, 0), limit: wholeNumber(limit, 100), name: name || undefined });
      return c.json({ entries, lastSeq: log.lastSeq() });
    });
