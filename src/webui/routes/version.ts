import { Hono } from 'hono';
import { getVersionInfo } from '../../core/version-info.ts';

export const versionRoutes = (env: NodeJS.ProcessEnv) =>
  new Hono()
    .get('/', async (c) => c.json(await getVersionInfo({ currentOnly: c.req.query('currentOnly') === '1', env })))
    .post('/check', async (c) => c.json(await getVersionInfo({ force: true, env })));
