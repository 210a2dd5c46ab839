import { Hono } from 'hono';
import { refusal } from '../../core/http-error.ts';
import { resolveInboxFile } from '../../workspaces/inbox-file.ts';
import { serveFile } from '../served-file.ts';

/** The bytes of one file of an active workspace. Mounted under `/api/workspaces`. */
export const createWorkspaceContentRoutes = (directoryOf: (workspaceId: string) => string | undefined) =>
  new Hono().get('/:id/content', async (c) => {
    const path = c.req.query('path') ?? '';
    const file = await resolveInboxFile(directoryOf(c.req.param('id')), path);
    if (file === undefined) throw refusal(404, 'file_not_found');
    return serveFile(c, file, path);
  });
