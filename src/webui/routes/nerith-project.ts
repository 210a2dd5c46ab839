import { Hono } from 'hono';
import { readNerithProjectProduct, type NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';

/** Tells which project, that is which data home, this runtime serves. */
export const createNerithProjectRoutes = (identity: NerithProjectIdentity) =>
  new Hono().get('/', async (c) => {
    return c.json({ project: { ...identity, product: await readNerithProjectProduct(identity.home) } });
  });
