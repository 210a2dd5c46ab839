import { isDeepStrictEqual } from 'node:util';
import { Hono } from 'hono';
import { ZodError } from 'zod';
import { errorText } from '@corvask/base/error-code.ts';
import type { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { BUILTIN_PRESETS } from '../../ai-providers/provider-presets.ts';
import { loadConfig, readConfig, writeConfigSection } from '../../core/config.ts';
import { validSections, type ConfigSections } from '../../core/config-sections.ts';
import { errorHandler, HttpError, readJson } from '../../core/http-error.ts';
import type { Roots } from '../../core/paths.ts';
import { maskSecrets } from '../../core/secret-fields.ts';
import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { readOnboardingMock } from '../onboarding-mock.ts';
import { createAgentDefaultRoutes } from './agent-defaults.ts';
import { createCredentialTestRoutes } from './credential-check.ts';
import { createCredentialRoutes } from './credentials.ts';

interface ConfigRouteOptions {
  /** The live configuration, which follows every section that is written. */
  config: ConfigSections;
  adapters: AdapterRegistry;
  roots: Omit<Roots, 'appHome'>;
  env: NodeJS.ProcessEnv;
  modelCatalog: ProviderModelCatalogStore;
  restartUTA: () => Promise<unknown>;
  utaRuns: () => Promise<boolean>;
}

/** The owner's settings. No key leaves here in the clear; a masked one that comes back means the stored one. */
export function createConfigRoutes({ config, adapters, roots, env, modelCatalog, restartUTA, utaRuns }: ConfigRouteOptions) {
  const { home } = roots;
  /** The service reads its settings only when it starts, and then loses the commits that wait for the owner. */
  const bringUTAInLine = async (changed: boolean): Promise<void> => {
    if (changed || !(await utaRuns())) await restartUTA();
  };
  return new Hono()
    .onError((error, c) => errorHandler('web')(error instanceof HttpError ? error : new HttpError(500, errorText(error)), c))
    .get('/', async (c) => c.json(maskSecrets(await readConfig(roots, env))))
    .get('/presets', (c) => c.json({ presets: BUILTIN_PRESETS }))
    .route('/credentials/test', createCredentialTestRoutes({ home, mock: readOnboardingMock(env) }))
    .route('/credentials', createCredentialRoutes({ home, adapters, modelCatalog }))
    .route('/', createAgentDefaultRoutes({ home, adapters }))
    .put('/:section', async (c) => {
      const name = validSections.find((section) => section === c.req.param('section'));
      if (name === undefined) {
        throw new HttpError(400, `Invalid section "${c.req.param('section')}". Valid: ${validSections.join(', ')}`);
      }
      const before = config[name];
      const written = await writeConfigSection(name, await readJson(c), roots).catch((error: unknown) => {
        throw error instanceof ZodError ? new HttpError(400, 'Validation failed', { details: error.issues }) : error;
      });
      // Loads take turns, so an earlier one never brings back what a later write has replaced. While the file of another section
      // cannot be used, that one stays as it is in force, and this one counts all the same.
      Object.assign(config, await loadConfig(roots, env).catch(() => ({ [name]: written })));
      if (name === 'trading' || name === 'snapshot') {
        void bringUTAInLine(!isDeepStrictEqual(before, config[name])).catch(() => undefined);
      }
      return c.json(maskSecrets(written));
    });
}
