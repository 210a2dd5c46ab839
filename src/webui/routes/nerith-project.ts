import { Hono } from 'hono';
import { readNerithProjectProduct, resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import type { Roots } from '../../core/paths.ts';

/** Tells which project, that is which data home, this runtime serves. */
export const nerithProjectRoutes = ({ home, appHome }: Pick<Roots, 'home' | 'appHome'>) =>
  new Hono().get('/', async (c) => {
    const identity = resolveNerithProjectIdentity({ home, appRoot: appHome });
    return c.json({ project: { ...identity, product: await readNerithProjectProduct(home) } });
  });
