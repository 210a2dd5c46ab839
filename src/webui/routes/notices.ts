import { isNearlyFull } from '@corvask/base/disk-reserve.ts';
import type { OwnerNotices } from '@corvask/base/owner-notices.ts';
import { Hono } from 'hono';
import * as z from 'zod';
import { readBody } from '../../core/http-error.ts';
import { unconfirmedPermissionSince } from '../../core/trading-permission.ts';

const readSchema = z.object({ texts: z.array(z.string()) });

/**
 * Notices for the owner, such as of files that could not be used. `tradingAllowedAt` stands there until he has decided whether agents
 * may send orders without asking, as his settings file says.
 */
export const noticeRoutes = (notices: Pick<OwnerNotices, 'list' | 'clear'>, home: string) =>
  new Hono()
    .get('/', async (c) =>
      c.json({
        notices: await notices.list(),
        tradingAllowedAt: (await unconfirmedPermissionSince(home))?.getTime(),
        isDiskFull: await isNearlyFull(home),
      }),
    )
    .post('/read', async (c) => {
      await notices.clear((await readBody(c, readSchema)).texts);
      return c.json({ ok: true });
    });
