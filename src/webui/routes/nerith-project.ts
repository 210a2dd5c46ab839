import { Hono } from 'hono';
import { readNerithProjectProduct, resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { appResourcesHome, userDataHome } from '../../core/paths.ts';

interface ProjectOptions {
  home?: string;
  appRoot?: string | null;
  env?: Record<string, string | undefined>;
}

/** Tells which project, that is which data home, this runtime serves. */
export const nerithProjectRoutes = ({ home = userDataHome, appRoot = appResourcesHome, env }: ProjectOptions = {}) =>
  new Hono().get('/', async (c) => {
    const identity = resolveNerithProjectIdentity({ home, appRoot, ...(env && { env }) });
    return c.json({ project: { ...identity, product: await readNerithProjectProduct(home) } });
  });
