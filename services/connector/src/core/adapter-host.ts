// The chat adapters that run: how each is started, replaced and stopped, and the one way to call them.
import { isDeepStrictEqual } from 'node:util';
import { pause, systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { ownValue } from '@corvask/base/is-record.ts';
import { endsWithin, resultWithin } from '@corvask/base/time-limit.ts';
import type { ConnectorAdapterConfig, ConnectorConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorSettingValue } from '@corvask/connector-protocol/connector-definition.ts';
import type { ConnectorAdapterHealth, ConnectorServiceHealth } from '@corvask/connector-protocol/connector-health.ts';
import { formatAdapterError, secretsOf } from './adapter-error.ts';
import { CommandRegistry } from './command-registry.ts';
import type { ConnectorAdapter, ConnectorAdapterContext } from './connector-adapter.ts';
import type { ConnectorRegistry } from './connector-registry.ts';
import type { ConnectorIORecorder } from './io-journal.ts';
import { MAX_SENDING_MS } from './sending-queue.ts';

/** How long the start of one platform may delay the next; its own start goes on after that. */
const startTurnMs = 30_000;
/** How long a stop waits for a start that it has aborted. */
const abandonedStartMs = 2000;
/** How long a call waits for a bot that is coming up, and how often it looks. */
const readyWaitMs = 10_000;
const pollMs = 100;

export interface AdapterHostOptions {
  registry: ConnectorRegistry;
  /** This object is changed: by adapters that store settings, and by `reconcileAdapter`. */
  configuration: ConnectorConfig;
  startedAt: string;
  recorder: ConnectorIORecorder;
  patchAdapter: (connectorId: string, patch: Record<string, ConnectorSettingValue>) => Promise<void>;
  /** What adapters may ask of the rest of the service. */
  servicesFor: (connectorId: string) => Omit<ConnectorAdapterContext, 'signal' | 'commands' | 'updateSettings' | 'getServiceStatus'>;
  clock?: Clock | undefined;
}

interface Installed {
  id: string;
  adapter: ConnectorAdapter;
  /** Aborted when the adapter is to stop. */
  end: AbortController;
  start?: Promise<void>;
}

interface Reconcile {
  config: ConnectorAdapterConfig;
  begun: boolean;
  result: Promise<ConnectorAdapterHealth>;
}

export class AdapterHost {
  readonly #options: AdapterHostOptions;
  readonly #clock: Clock;
  readonly #installed = new Map<string, Installed>();
  /** The last one asked for of each connector. */
  readonly #reconciles = new Map<string, Reconcile>();
  #stopped = false;

  constructor(options: AdapterHostOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  get stopped(): boolean {
    return this.#stopped;
  }

  /** The connectors whose adapters are installed, running or not. */
  ids(): string[] {
    return [...this.#installed.keys()];
  }

  settingsOf(id: string): ConnectorAdapterConfig['settings'] {
    return this.#configOf(id)?.settings ?? {};
  }

  /** To see what an adapter can do; its methods are called through `callAdapter`. */
  adapter(id: string): ConnectorAdapter {
    const installed = this.#installed.get(id);
    if (installed === undefined) throw new Error(`Connector is not running: ${id}`);
    return installed.adapter;
  }

  /** Whether a connector that runs, or is being replaced, has no way to its platform at the moment. */
  isDisconnected(id: string): boolean {
    const installed = this.#installed.get(id);
    return installed === undefined ? this.#reconciles.has(id) : installed.adapter.isConnected?.() === false;
  }

  /**
   * Calls an adapter. While it starts or is replaced, the call waits up to ten seconds: else the owner would never
   * hear what became of an order while the service was down. A failure is told without the adapter's secrets, and a platform that never
   * answers is one.
   */
  async callAdapter(id: string, call: (adapter: ConnectorAdapter) => Promise<void>): Promise<void> {
    const until = this.#clock.elapsed() + readyWaitMs;
    while (this.#isComingUp(id) && this.#clock.elapsed() < until) {
      await pause(pollMs, this.#clock);
    }
    const adapter = this.adapter(id);
    const silent = `${id} did not answer within ${MAX_SENDING_MS / 60_000} minutes`;
    try {
      await resultWithin(call(adapter), MAX_SENDING_MS, this.#clock, silent);
    } catch (error) {
      throw this.#concealedError(id, error);
    }
  }

  #isComingUp(id: string): boolean {
    const installed = this.#installed.get(id);
    const isReplaced = this.#reconciles.has(id) && (installed === undefined || installed.end.signal.aborted);
    return !this.#stopped && (isReplaced || installed?.adapter.health().status === 'starting');
  }

  /** Makes the adapters that are switched on, so that health names them, and starts none. */
  installEnabledAdapters(): void {
    const { configuration, registry } = this.#options;
    for (const [id, { enabled }] of Object.entries(configuration.adapters)) {
      if (enabled && registry.has(id) && !this.#installed.has(id)) this.#install(id);
    }
  }

  /** Starts them one after another. Never fails: an adapter that does not start says so in its health. */
  async start(): Promise<void> {
    this.installEnabledAdapters();
    for (const installed of this.#installed.values()) {
      if (installed.start !== undefined || installed.end.signal.aborted) continue;
      await endsWithin(this.#bootAdapter(installed), startTurnMs, this.#clock);
    }
  }

  /** Starts an adapter anew with the settings that it has. */
  async reconnect(id: string): Promise<ConnectorAdapterHealth> {
    const config = this.#reconciles.get(id)?.config ?? this.#configOf(id);
    if (!config?.enabled) throw new Error(`Connector is not enabled: ${id}`);
    return this.reconcile(id, config);
  }

  /**
   * Replaces, starts or stops an adapter as its new configuration says. One at a time: a call with the same configuration as the
   * last one joins it, and of those that wait only the latest is carried out, for all of them.
   */
  reconcile(id: string, config: ConnectorAdapterConfig): Promise<ConnectorAdapterHealth> {
    const last = this.#reconciles.get(id);
    if (last !== undefined && !last.begun) last.config = config;
    if (last !== undefined && isDeepStrictEqual(last.config, config)) return last.result;
    const run = async (): Promise<ConnectorAdapterHealth> => {
      await last?.result.catch(() => undefined);
      next.begun = true;
      try {
        return await this.#reconcileAdapter(id, next.config);
      } finally {
        if (this.#reconciles.get(id) === next) this.#reconciles.delete(id);
      }
    };
    const next: Reconcile = { config, begun: false, result: Promise.resolve().then(run) };
    this.#reconciles.set(id, next);
    return next.result;
  }

  health(): ConnectorServiceHealth {
    const { configuration, startedAt } = this.#options;
    const adapters = Object.entries(configuration.adapters).map(([id, { enabled }]): ConnectorAdapterHealth => {
      const installed = this.#installed.get(id);
      if (installed !== undefined) return installed.adapter.health();
      if (!enabled) return { id, enabled, status: 'disabled' };
      return { id, enabled, status: 'degraded', detail: 'Adapter is configured but not running.' };
    });
    const status = adapters.some((adapter) => adapter.status === 'degraded') ? 'degraded' : 'healthy';
    return { status, startedAt, adapters };
  }

  /** Stops all adapters. None can be started after that. */
  async stop(): Promise<void> {
    this.#stopped = true;
    await Promise.allSettled(Array.from(this.#installed.values(), (installed) => this.#remove(installed)));
  }

  /** The text of an error without the secrets of any adapter, for errors that can't be traced to one adapter. */
  describe(error: unknown): string {
    return formatAdapterError(
      error,
      Object.keys(this.#options.configuration.adapters).flatMap((id) => this.#secretsOf(id)),
    );
  }

  #configOf(id: string): ConnectorAdapterConfig | undefined {
    const { adapters } = this.#options.configuration;
    return ownValue(adapters, id);
  }

  #secretsOf(id: string): string[] {
    const definition = this.#options.registry.definitions().find((known) => known.id === id);
    const config = this.#configOf(id);
    return definition === undefined || config === undefined ? [] : secretsOf(definition, config);
  }

  /** Without the error itself as its cause, since a log of the cause would print the adapter's secrets. */
  #concealedError(id: string, error: unknown): Error {
    return Object.assign(new Error(formatAdapterError(error, this.#secretsOf(id))), { code: errorCode(error) });
  }

  #install(id: string): Installed {
    const installed: Installed = { id, adapter: this.#options.registry.create(id), end: new AbortController() };
    this.#installed.set(id, installed);
    return installed;
  }

  async #bootAdapter(installed: Installed): Promise<void> {
    const { id, adapter, end } = installed;
    const config = this.#configOf(id) ?? { enabled: false, settings: {} };
    const context: ConnectorAdapterContext = {
      ...this.#options.servicesFor(id),
      signal: end.signal,
      commands: new CommandRegistry(id, this.#options.recorder, (error) => formatAdapterError(error, this.#secretsOf(id))),
      updateSettings: async (patch) => {
        end.signal.throwIfAborted();
        await this.#options.patchAdapter(id, patch);
        const { enabled = false, settings = {} } = this.#configOf(id) ?? {};
        this.#options.configuration.adapters[id] = { enabled, settings: { ...settings, ...patch } };
      },
      getServiceStatus: () => this.health().status,
    };
    installed.start = (async () => adapter.start(config, context))();
    try {
      await installed.start;
    } catch (error) {
      const failure = this.#concealedError(id, error);
      if (!end.signal.aborted) console.error(`[connector] ${id} failed to start: ${failure.message}`);
      throw failure;
    }
  }

  async #reconcileAdapter(id: string, { enabled, settings }: ConnectorAdapterConfig): Promise<ConnectorAdapterHealth> {
    if (!this.#options.registry.has(id)) throw new Error(`Unknown connector adapter: ${id}`);
    const old = this.#installed.get(id);
    const failure = old && (await this.#remove(old, enabled).catch((error: unknown) => this.#concealedError(id, error)));
    if (this.#stopped) throw new Error('The connector service is stopping');
    // Also after a failure: the next start must not obey an account that the owner has just removed.
    this.#options.configuration.adapters[id] = { enabled, settings: { ...settings } };
    if (failure) throw failure;
    if (!enabled) return { id, enabled, status: 'disabled' };
    const installed = this.#install(id);
    await this.#bootAdapter(installed);
    return installed.adapter.health();
  }

  /** Stops an adapter, however far its start has come. It is gone whatever the outcome. */
  async #remove(installed: Installed, isReplaced = false): Promise<void> {
    const { id, adapter, end, start } = installed;
    end.abort();
    try {
      if (start !== undefined) await endsWithin(start, abandonedStartMs, this.#clock);
      await adapter.stop(isReplaced);
    } finally {
      this.#installed.delete(id);
    }
  }
}
