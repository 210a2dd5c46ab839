// Where broker packs lie under the data home, for the runtime that installs them and the trading service that loads them:
// a directory an engine, in it releases that never change, and `active.json`, which names the release in force.
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

/** The version of the pointer and the manifest. */
export const BROKER_PACK_SCHEMA_VERSION = 1;
/** The version of what the trading service and a pack's code expect from each other. */
export const BROKER_PACK_API_VERSION = 1;

/** The engines that come as packs; the simulated broker is built in. */
export const INSTALLABLE_BROKER_ENGINES = ['ccxt', 'alpaca', 'ibkr', 'leverup', 'longbridge'] as const;
export type InstallableBrokerEngine = (typeof INSTALLABLE_BROKER_ENGINES)[number];

export const isInstallableBrokerEngine = (text: string): text is InstallableBrokerEngine =>
  (INSTALLABLE_BROKER_ENGINES as readonly string[]).includes(text);

export const brokerPackEngineRoot = (engine: InstallableBrokerEngine, home: string): string =>
  resolve(home, 'runtime/broker-packs', engine);
export const brokerPackActivePath = (engine: InstallableBrokerEngine, home: string): string =>
  resolve(brokerPackEngineRoot(engine, home), 'active.json');
export const brokerPackReleasesRoot = (engine: InstallableBrokerEngine, home: string): string =>
  resolve(brokerPackEngineRoot(engine, home), 'releases');

/** The engine that comes with the system: a release's, made into one file, or its source. */
export function workspacePackEntry(engine: InstallableBrokerEngine, resourcesHome: string): string {
  const directory = resolve(resourcesHome, `packages/uta-broker-${engine}/src`);
  const made = resolve(directory, 'engine.mjs');
  return existsSync(made) ? made : resolve(directory, 'index.ts');
}

/** Whether engines may be loaded from the source tree instead of an installed pack. */
export function workspacePacksAllowed(env: NodeJS.ProcessEnv): boolean {
  const choice = env['BRIVORA_BROKER_PACK_ALLOW_WORKSPACE'];
  return choice === '1' || (choice !== '0' && isDevelopmentRun(env));
}

export const isDevelopmentRun = (env: NodeJS.ProcessEnv): boolean => env['BRIVORA_LAUNCHER'] === 'dev' || env['NODE_ENV'] === 'test';
