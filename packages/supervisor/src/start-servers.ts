import type { ChildProcess } from 'node:child_process';
import { resolveGuardianTradingMode, type TradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { startFlagWatcher } from './restart-flags.ts';
import { readConnectorServiceEnabled, UTA_READY_TIMEOUT_MS, type ServerProcesses } from './server-processes.ts';

/**
 * Starts the servers that the owner wants, the runtime last. From then on the runtime's wishes for the others are followed, until
 * `signal`. Gives the runtime: waiting for it is left to those who know how it is reached.
 */
export function startServers(
  servers: ServerProcesses,
  { home, env, mode, signal }: { home: string; env: NodeJS.ProcessEnv; mode: TradingMode; signal: AbortSignal },
): ChildProcess {
  const reconcilers = {
    uta: () => {
      resolveGuardianTradingMode(env, home)
        .then(({ mode: wanted }) => servers.reconcileUTA(wanted))
        .catch((error: unknown) => console.error('[guardian] UTA mode reconcile failed:', error));
    },
    connector: () => {
      servers
        .reconcileConnector(readConnectorServiceEnabled(home))
        .catch((error: unknown) => console.error('[guardian] Connector reconcile failed:', error));
    },
  };
  servers.setReconcilers(reconcilers);
  if (mode !== 'lite') {
    servers.start('uta');
    void warnIfLate(servers, 'uta', signal);
  }
  if (readConnectorServiceEnabled(home)) {
    servers.start('connector');
    void warnIfLate(servers, 'connector', signal);
  }
  // Before the runtime: what it asks for right after its start counts as well.
  startFlagWatcher(home, reconcilers, signal);
  return servers.start('nerith');
}

const lateEffects = {
  uta: ['UTA', 'continuing with trading offline'],
  connector: ['Connector', 'external notifications offline'],
} as const;

async function warnIfLate(servers: ServerProcesses, name: keyof typeof lateEffects, stopping: AbortSignal): Promise<void> {
  if ((await servers.waitFor(name)) || stopping.aborted || !servers.isRunning(name)) return;
  const [service, effect] = lateEffects[name];
  console.warn(`[guardian] ${service} did not become ready within ${UTA_READY_TIMEOUT_MS / 1000}s — ${effect}`);
}
