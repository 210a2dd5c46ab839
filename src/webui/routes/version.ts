import { Hono } from 'hono';
import { getVersionInfo } from '../../core/version-info.ts';

/** The environment is copied, since asking the process for each variable takes longer than the rest of the answer. */
export const versionRoutes = (env: NodeJS.ProcessEnv = { ...process.env }) =>
  new Hono()
    .get('/', async (c) => c.json(await getVersionInfo({ currentOnly: c.req.query('currentOnly') === '1', env })))
    .post('/check', async (c) => c.json(await getVersionInfo({ force: true, env })));
