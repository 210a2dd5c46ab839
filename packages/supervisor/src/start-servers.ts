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
    void warnIfUTALate(servers, signal);
  }
  if (readConnectorServiceEnabled(home)) servers.start('connector');
  // Before the runtime: what it asks for right after its start counts as well.
  startFlagWatcher(home, reconcilers, signal);
  return servers.start('nerith');
}

async function warnIfUTALate(servers: ServerProcesses, stopping: AbortSignal): Promise<void> {
  if ((await servers.waitFor('uta')) || stopping.aborted || !servers.isRunning('uta')) return;
  console.warn(`[guardian] UTA did not become ready within ${UTA_READY_TIMEOUT_MS / 1000}s — continuing with trading offline`);
}
