import { Hono, type Context } from 'hono';
import { getVersionInfo } from '../../core/version-info.ts';

const awaitedJson = async (c: Context, info: ReturnType<typeof getVersionInfo>) => c.json(await info);

export const createVersionRoutes = (env: NodeJS.ProcessEnv) =>
  new Hono()
    .get('/', (c) => {
      const info = getVersionInfo({ currentOnly: c.req.query('currentOnly') === '1', env });
      return info instanceof Promise ? awaitedJson(c, info) : c.json(info); // waiting for nothing would take as long as the answer
    })
    .post('/check', (c) => awaitedJson(c, getVersionInfo({ force: true, env })));
