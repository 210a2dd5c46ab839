import { Hono } from 'hono';
import { ZodError } from 'zod';
import { errorText } from '@corvask/base/error-code.ts';
import { providerModelCatalog, type ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { BUILTIN_PRESETS } from '../../ai-providers/provider-presets.ts';
import { loadConfig, readConfig, writeConfigSection } from '../../core/config.ts';
import { validSections, type ConfigSections } from '../../core/config-sections.ts';
import { errorHandler, HttpError } from '../../core/http-error.ts';
import { userDataHome } from '../../core/paths.ts';
import { maskSecrets } from '../../core/secret-fields.ts';
import { triggerUTARestart } from '../../services/uta-supervision.ts';
import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { readOnboardingMock } from '../onboarding-mock.ts';
import { createAgentDefaultRoutes } from './agent-defaults.ts';
import { createCredentialTestRoutes } from './credential-check.ts';
import { createCredentialRoutes } from './credentials.ts';

interface ConfigRouteOptions {
  /** The live configuration, which follows every section that is written. */
  config: ConfigSections;
  adapters: AdapterRegistry;
  home?: string;
  env?: NodeJS.ProcessEnv;
  modelCatalog?: ProviderModelCatalogStore;
  restartUTA?: () => Promise<unknown>;
}

/** The owner's settings. No key leaves here in the clear; a masked one that comes back means the stored one. */
export const createConfigRoutes = ({
  config,
  adapters,
  home = userDataHome,
  env = process.env,
  modelCatalog = providerModelCatalog,
  restartUTA = triggerUTARestart,
}: ConfigRouteOptions) =>
  new Hono()
    .onError((error, c) => errorHandler('web')(error instanceof HttpError ? error : new HttpError(500, errorText(error)), c))
    .get('/', async (c) => c.json(maskSecrets(await readConfig(home, env))))
    .get('/presets', (c) => c.json({ presets: BUILTIN_PRESETS }))
    .route('/credentials/test', createCredentialTestRoutes({ home, mock: readOnboardingMock(env) }))
    .route('/credentials', createCredentialRoutes({ home, adapters, modelCatalog }))
    .route('/', createAgentDefaultRoutes({ home, adapters }))
    .put('/:section', async (c) => {
      const name = validSections.find((section) => section === c.req.param('section'));
      if (name === undefined) {
        throw new HttpError(400, `Invalid section "${c.req.param('section')}". Valid: ${validSections.join(', ')}`);
      }
      const written = await writeConfigSection(name, await c.req.json(), home).catch((error: unknown) => {
        throw error instanceof ZodError ? new HttpError(400, 'Validation failed', { details: error.issues }) : error;
      });
      // Loads take turns, so an earlier one never brings back what a later write has replaced.
      Object.assign(config, await loadConfig(home, env));
      // The account service reads its settings only when it starts.
      if (name === 'trading' || name === 'snapshot') void restartUTA().catch(() => undefined);
      return c.json(maskSecrets(written));
    });
