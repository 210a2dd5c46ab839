import { isDeepStrictEqual } from 'node:util';
import { Hono } from 'hono';
import { errorText } from '@corvask/base/error-code.ts';
import type { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { BUILTIN_PRESETS } from '../../ai-providers/provider-presets.ts';
import { readConfig, readTradingSection } from '../../core/config.ts';
import { validSections } from '../../core/config-sections.ts';
import { failures, HttpError } from '../../core/http-error.ts';
import { maskSecrets } from '../../core/secret-fields.ts';
import { readSectionOr } from '../../core/section-file.ts';
import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { readOnboardingMock } from '../onboarding-mock.ts';
import { storeSection, type LiveConfig } from '../live-section.ts';
import { createAgentDefaultRoutes } from './agent-defaults.ts';
import { createCredentialTestRoutes } from './credential-check.ts';
import { createCredentialRoutes } from './credentials.ts';

interface ConfigRouteOptions extends LiveConfig {
  adapterRegistry: AdapterRegistry;
  modelCatalog: ProviderModelCatalogStore;
  restartUTA: () => Promise<unknown>;
  utaRuns: () => Promise<boolean>;
}

/** The owner's settings. No key leaves here in the clear; a masked one that comes back means the stored one. */
export function createConfigRoutes({ adapterRegistry, modelCatalog, restartUTA, utaRuns, ...live }: ConfigRouteOptions) {
  const { config, roots, env } = live;
  const { home } = roots;
  const mock = readOnboardingMock(env);
  /** The service reads its settings only when it starts, and then loses the commits that wait for the owner. */
  const applyToUTA = async (changed: boolean): Promise<void> => {
    if (changed || !(await utaRuns())) await restartUTA();
  };
  return new Hono()
    .onError(failures({}, (error) => new HttpError(500, errorText(error))))
    .get('/', async (c) => {
      // A file that can't be read leaves its section as it is in force, and keeps the owner from no other one.
      const sections = await readConfig(roots, env, { read: (name) => readSectionOr(name, home, config[name]) });
      sections.trading = await readTradingSection(home, config.trading);
      return c.json(maskSecrets(sections));
    })
    .get('/presets', (c) => c.json({ presets: BUILTIN_PRESETS, ...(mock && { trial: mock }) }))
    .route('/credentials/test', createCredentialTestRoutes({ home, mock }))
    .route('/credentials', createCredentialRoutes({ home, adapterRegistry, modelCatalog }))
    .route('/', createAgentDefaultRoutes({ home, adapters: adapterRegistry }))
    .put('/:section', async (c) => {
      const name = validSections.find((section) => section === c.req.param('section'));
      if (name === undefined) {
        throw new HttpError(400, `Invalid section "${c.req.param('section')}". Valid: ${validSections.join(', ')}`);
      }
      const before = config[name];
      const written = await storeSection(c, name, live);
      if (name === 'trading' || name === 'snapshot') {
        void applyToUTA(!isDeepStrictEqual(before, config[name])).catch(() => undefined);
      }
      return c.json(maskSecrets({ ...written, allowedByOwner: undefined })); // the owner's proof stays in its file
    });
}
