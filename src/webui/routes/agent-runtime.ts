import { Hono } from 'hono';
import * as z from 'zod';
import { readBody } from '../../core/http-error.ts';
import { isAgentRuntimeEventType, type ActivityPayload, type ProductActivityJournal } from '../../workspaces/activity-journal.ts';
import { wholeNumber } from '../whole-number.ts';

type Journal = Pick<ProductActivityJournal, 'read' | 'query' | 'lastSeq' | 'record' | 'registerTypes'>;

const toastSchema = z.object({ state: z.enum(['running', 'success', 'error']) });
const familySchema = z.object({ family: z.enum(['inbox', 'news']) });

/** What happened in the product. The interface polls it. The last two routes are for those who work on the interface. */
export function createAgentRuntimeLogRoutes(journal: Journal): Hono {
  return new Hono()
    .get('/', (c) => {
      const { afterSeq, limit, type: named = '', types = '', family, page, pageSize } = c.req.query();
      const type = isAgentRuntimeEventType(named) ? named : undefined;
      if (afterSeq !== undefined) {
        const after = Math.max(0, Number.parseInt(afterSeq, 10) || 0);
        const entries = journal.read({ afterSeq: after, limit: wholeNumber(limit, 100, 500), type });
        return c.json({ entries, lastSeq: journal.lastSeq() });
      }
      const known = types
        .split(',')
        .map((name) => name.trim())
        .filter(isAgentRuntimeEventType);
      const filter = type !== undefined ? { type } : known.length > 0 ? { types: known } : { family: family?.trim() || undefined };
      return c.json({
        ...journal.query({ page: wholeNumber(page, 1), pageSize: wholeNumber(pageSize, 50, 100), ...filter }),
        lastSeq: journal.lastSeq(),
      });
    })
    .post('/sonner-test', async (c) => {
      const { state } = await readBody(c, toastSchema, 'state must be running, success, or error');
      const entry = await journal.record('dev.sonner_test', {
        workspaceId: '__dev__',
        resumeId: `sonner-test-${Date.now()}`,
        agent: 'Dev Panel',
        testState: state,
        message: `Sonner ${state} test`,
      });
      return c.json({ entry }, 201);
    })
    .post('/product-test', async (c) => {
      const { family } = await readBody(c, familySchema, 'family must be inbox or news');
      const [type, payload] = testEvents[family](Date.now());
      journal.registerTypes(family, [type]);
      return c.json({ entry: await journal.record(type, payload) }, 201);
    });
}

const testEvents: Record<'inbox' | 'news', (now: number) => [type: string, payload: ActivityPayload]> = {
  inbox: (now) => [
    'inbox.received',
    {
      workspaceId: '__dev__',
      workspaceLabel: 'Frontend lab',
      inboxEntryId: `inbox-test-${now}`,
      agent: 'Dev Panel',
      originKind: 'headless',
      summary: 'Product activity journal Inbox test',
      documentCount: 0,
    },
  ],
  news: (now) => [
    'news.ingested',
    {
      newsItemId: now,
      dedupKey: `dev:${now}`,
      title: 'Product activity journal News test',
      source: 'Frontend lab',
      publishedAt: now,
      ingestSource: 'dev',
    },
  ],
};
