import type { ChildProcess } from 'node:child_process';
import { resolveGuardianTradingMode, type TradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { startFlagWatcher } from './restart-flags.ts';
import { readConnectorServiceEnabled, type ServerProcesses } from './server-processes.ts';

const logFailure = (what: string) => (error: unknown) => console.error(`[guardian] ${what} reconcile failed:`, error);

/**
 * Starts the servers that the owner wants, the runtime last. From then on the runtime's wishes for the others are followed, until
 * `signal`. Gives the runtime: waiting for it is left to those who know how it is reached.
 */
export function startServers(
  servers: ServerProcesses,
  { home, env, mode, signal }: { home: string; env: NodeJS.ProcessEnv; mode: TradingMode; signal: AbortSignal },
): ChildProcess {
  const bringTradingInLine = (wanted: TradingMode) => servers.reconcileUTA(wanted).catch(logFailure('UTA mode'));
  const reconcilers = {
    uta: () => void resolveGuardianTradingMode(env, home).then((wanted) => bringTradingInLine(wanted.mode)),
    connector: () => void servers.reconcileConnector(readConnectorServiceEnabled(home)).catch(logFailure('Connector')),
  };
  servers.setReconcilers(reconcilers);
  void bringTradingInLine(mode);
  reconcilers.connector();
  // Before the runtime: what it asks for right after its start counts as well.
  startFlagWatcher(home, reconcilers, signal);
  return servers.start('nerith');
}
