import { errorMessage } from '@corvask/base/error-code.ts';
import { getBrokerPreset } from '@corvask/uta-protocol/presets.ts';
import { Hono } from 'hono';
import { readUTAsConfig, type UTAConfig } from '../../core/accounts.ts';
import type { ConfigSections } from '../../core/config-sections.ts';
import { failures, HttpError } from '../../core/http-error.ts';
import { installBrokerPack } from '../../services/broker-packs/installer.ts';
import { INSTALLABLE_BROKER_ENGINES, isInstallableBrokerEngine } from '../../services/broker-packs/pack-layout.ts';
import { getBrokerPackLocalStatus, type BrokerPackStatus } from '../../services/broker-packs/pack-status.ts';
import type { BrokerPackOptions } from '../../services/broker-packs/pack-options.ts';
import type { UTARestartResult } from '../../services/uta-supervision.ts';

interface BrokerPackAccountReadiness {
  accountId: string;
  label: string;
  presetId: string;
  configuredEnabled: boolean;
  engine?: string;
  state: 'ready' | 'needs-repair' | 'needs-install' | 'unsupported-preset';
  operational: boolean;
  action?: 'repair' | 'install' | 'update';
  reason?: string;
}

interface BrokerPackRouteOptions {
  config: Pick<ConfigSections, 'trading'>;
  packs: BrokerPackOptions;
  restartUTA: () => Promise<UTARestartResult>;
}

/** Which broker engines are installed, and which accounts need them. */
export const createBrokerPackRoutes = ({ config, packs: options, restartUTA }: BrokerPackRouteOptions) =>
  new Hono()
    .onError(failures({}, (error) => new HttpError(500, errorMessage(error))))
    .get('/', async (c) => {
      const engines = ['mock', ...INSTALLABLE_BROKER_ENGINES] as const;
      const [accounts, statuses] = await Promise.all([
        readUTAsConfig(options.home),
        Promise.all(engines.map((engine) => getBrokerPackLocalStatus(engine, options))),
      ]);
      const rows = accounts.map((account) => readiness(account, statuses));
      const vendors = config.trading.keylessDataSources.map((source) => `${source} K-line vendor`);
      const packs = statuses.map((status) => {
        const users = rows.filter(({ engine, configuredEnabled }) => configuredEnabled && engine === status.engine);
        return { ...status, requiredBy: [...users.map(({ label }) => label), ...(status.engine === 'ccxt' ? vendors : [])] };
      });
      return c.json({ packs, accounts: rows });
    })
    .post('/:engine/install', async (c) => {
      const engine = c.req.param('engine');
      if (!isInstallableBrokerEngine(engine)) throw new HttpError(404, `Unknown broker pack: ${engine}`);
      const status = await installBrokerPack(engine, options).catch((error: unknown) => {
        throw new HttpError(400, errorMessage(error));
      });
      // An engine that is loaded stays loaded until the service starts anew.
      restartUTA().then(
        ({ ready, error }) => ready || console.warn('[trading-config] UTA did not come back:', error),
        (error: unknown) => console.warn('[trading-config] UTA restart failed:', errorMessage(error)),
      );
      return c.json(status);
    });

function readiness({ id, label = id, presetId, enabled }: UTAConfig, statuses: readonly BrokerPackStatus[]): BrokerPackAccountReadiness {
  const row = { accountId: id, label, presetId, configuredEnabled: enabled };
  let engine: string;
  try {
    ({ engine } = getBrokerPreset(presetId));
  } catch (error) {
    console.warn(`[trading-config] unable to map UTA ${id} to a Broker Pack:`, errorMessage(error));
    return { ...row, state: 'unsupported-preset', operational: false, reason: `Unknown broker preset: ${presetId}` };
  }
  const { installed = false, source, updateAvailable, reason } = statuses.find((status) => status.engine === engine) ?? {};
  const broken = source === 'broken';
  const operational = installed && !broken;
  const action = broken ? 'repair' : !operational ? 'install' : updateAvailable ? 'update' : undefined;
  return {
    ...row,
    engine,
    state: operational ? 'ready' : broken ? 'needs-repair' : 'needs-install',
    operational,
    ...(action && { action }),
    ...(reason !== undefined && { reason }),
  };
}
