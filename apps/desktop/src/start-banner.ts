/*
 * Turns the facts of a start into one block of aligned console lines, so that the log shows which
 * mode, paths and endpoints are in use.
 */
import type { GuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import type { SelectedPorts } from '@corvask/supervisor/ports.ts';

interface StartFacts {
  mode: string;
  home: string;
  appHome: string;
  managedRuntime: Record<string, string>;
  trading: GuardianTradingMode;
  ports: SelectedPorts;
  toolSocket: string;
}

export function printBanner({ mode, home, appHome, managedRuntime, trading, ports, toolSocket }: StartFacts): void {
  const { BRIVORA_MANAGED_PI_PATH: pi, BRIVORA_MANAGED_PI_NODE_PATH: piHost } = managedRuntime;
  // The order of the keys is the order of the printed lines.
  const lines = {
    mode: `${mode}; trading=${trading.mode} (${trading.source}${trading.envLocked ? ', env-locked' : ''})`,
    data: home,
    app: appHome,
    runtime: pi === undefined ? 'managed pi unavailable' : `pi=${piHost === undefined ? '' : `${piHost} `}${pi}`,
    UTA: trading.mode === 'lite' ? 'disabled (trading mode lite)' : ports.utaUrl,
    Connector: `${ports.connectorUrl} (optional)`,
    Nerith: 'app://brivora (desktop message channel)',
    Tools: toolSocket,
    MCP: ports.mcpPort === undefined ? 'disabled' : `http://127.0.0.1:${ports.mcpPort}/mcp`,
  };
  // The longest label, `Connector`, has nine characters, so `mode` gets five spaces and the arrows
  // line up; a longer label would need a larger width.
  const text = Object.entries(lines).map(([label, value]) => `[guardian] ${label.padEnd(9)}→  ${value}`);
  console.log(['', ...text, ''].join('\n'));
}
