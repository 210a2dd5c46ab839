import { Hono } from 'hono';
import type { OwnerNotices } from '@corvask/base/owner-notices.ts';

/** Notices for the owner, such as of files that could not be used. */
export const noticeRoutes = (notices: Pick<OwnerNotices, 'list' | 'clear'>) =>
  new Hono()
    .get('/', async (c) => c.json({ notices: await notices.list() }))
    .delete('/', async (c) => {
      await notices.clear();
      return c.body(null, 204);
    });
