import { Hono } from 'hono';
import { readNerithProjectProduct, resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { appResourcesHome, userDataHome } from '../../core/paths.ts';

/** Tells which project, that is which data home, this runtime serves. */
export const nerithProjectRoutes = () =>
  new Hono().get('/', async (c) => {
    const identity = resolveNerithProjectIdentity({ home: userDataHome, appRoot: appResourcesHome });
    return c.json({ project: { ...identity, product: await readNerithProjectProduct(userDataHome) } });
  });
