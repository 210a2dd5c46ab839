import { Hono } from 'hono';
import type { OwnerNotices } from '../../core/owner-notices.ts';

/** What the owner has to know of his files. */
export const noticeRoutes = (notices: Pick<OwnerNotices, 'list' | 'clear'>) =>
  new Hono()
    .get('/', async (c) => c.json({ notices: await notices.list() }))
    .delete('/', async (c) => {
      await notices.clear();
      return c.body(null, 204);
    });
