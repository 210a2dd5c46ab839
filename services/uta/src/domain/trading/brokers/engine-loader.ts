// An engine turns settings into a broker. The simulated one is built in, the others come as packs under the data home; what
// is loaded stays loaded, so a new pack takes effect when the service restarts.
import { pathToFileURL } from 'node:url';
import { CodedError, errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import {
  BROKER_PACK_API_VERSION,
  isDevelopmentRun,
  isInstallableBrokerEngine,
  workspacePackEntry,
  workspacePacksAllowed,
  type InstallableBrokerEngine,
} from '#src/services/broker-packs/pack-layout.ts';
import { resolveActiveBrokerPack } from '#src/services/broker-packs/resolve-pack.ts';
import { MockBroker } from './mock/mock-broker.ts';

export interface BrokerEngineEntry {
  /** Throws on settings that the engine cannot work with. */
  configSchema: { parse(brokerConfig: unknown): unknown };
  createBroker: (account: { id: string; label: string; brokerConfig: unknown }) => IBroker;
}

export class BrokerPackUnavailableError extends CodedError<'BROKER_PACK_UNAVAILABLE'> {
  override name = 'BrokerPackUnavailableError';
  readonly engine: string;

  constructor(engine: string, message = `Broker support for "${engine}" is not installed. Install it from the Trading screen.`) {
    super('BROKER_PACK_UNAVAILABLE', message);
    this.engine = engine;
  }
}

const mockEngine: BrokerEngineEntry = {
  configSchema: MockBroker.configSchema,
  createBroker: (account) => MockBroker.fromConfig(account),
};

export type LoadBrokerEngine = (engine: string) => Promise<BrokerEngineEntry>;

/** `home` holds the installed packs, `resourcesHome` the source tree whose packs a development run may use. */
export function brokerEngineLoader(options: { home: string; resourcesHome: string; env: NodeJS.ProcessEnv }): LoadBrokerEngine {
  const { home, resourcesHome, env } = options;
  const loads = new Map<string, Promise<BrokerEngineEntry>>();
  let failures = 0;

  async function loadModule(engine: InstallableBrokerEngine, kind: 'Installed' | 'Workspace', path: string): Promise<BrokerEngineEntry> {
    const url = pathToFileURL(path);
    // The platform remembers a module that failed; under another address it is tried afresh.
    if (failures > 0) url.searchParams.set('retry', String(failures));
    try {
      return validateModule(engine, await import(url.href));
    } catch (error) {
      failures += 1;
      throw new BrokerPackUnavailableError(engine, `${kind} broker pack "${engine}" failed to load: ${errorMessage(error)}`);
    }
  }

  const loadWorkspacePack = (engine: InstallableBrokerEngine) => loadModule(engine, 'Workspace', workspacePackEntry(engine, resourcesHome));

  async function loadBrokerEngineUncached(engine: string): Promise<BrokerEngineEntry> {
    if (engine === 'mock') return mockEngine;
    if (!isInstallableBrokerEngine(engine)) throw new Error(`Unknown broker engine "${engine}"`);
    const workspaceAllowed = workspacePacksAllowed(env);
    if (env['BRIVORA_BROKER_PACK_PREFER_WORKSPACE'] === '1' && workspaceAllowed && isDevelopmentRun(env)) return loadWorkspacePack(engine);
    const active = await resolveActiveBrokerPack(engine, home).catch((error: unknown) => {
      throw new BrokerPackUnavailableError(engine, `Installed broker pack "${engine}" is invalid: ${errorMessage(error)}`);
    });
    if (active !== undefined) return loadModule(engine, 'Installed', active.entry); // a broken pack is never quietly replaced
    if (workspaceAllowed) return loadWorkspacePack(engine);
    throw new BrokerPackUnavailableError(engine);
  }

  return (engine) => {
    const running = loads.get(engine);
    if (running !== undefined) return running;
    const load = loadBrokerEngineUncached(engine);
    loads.set(engine, load);
    load.catch(() => loads.delete(engine));
    return load;
  };
}

export function validateModule(engine: string, module: unknown): BrokerEngineEntry {
  if (!isRecord(module)) throw new Error('module did not export a broker pack');
  if (module['BROKER_PACK_API_VERSION'] !== BROKER_PACK_API_VERSION) {
    throw new Error(`API version mismatch (expected ${BROKER_PACK_API_VERSION})`);
  }
  if (module['BROKER_ENGINE'] !== engine) throw new Error(`engine mismatch (got ${String(module['BROKER_ENGINE'])})`);
  const { configSchema, createBroker } = module as Partial<BrokerEngineEntry>;
  if (!configSchema || typeof createBroker !== 'function') throw new Error('missing configSchema/createBroker exports');
  return { configSchema, createBroker };
}
