import { errorMessage } from '@corvask/base/error-code.ts';
import { runRendererDataHomeSmoke } from './acceptance/data-home-run.ts';
import { runRendererOnboardingSmoke } from './acceptance/onboarding-run.ts';
import { runRendererPtySmoke } from './acceptance/terminal-run.ts';
import { runRendererTradingModeSmoke } from './acceptance/trading-mode-run.ts';
import { runRendererWorkspaceAcceptanceSmoke } from './acceptance/workspace-run.ts';
import { runInPage, type PageTools, type PageWindow } from './page-script.ts';

interface AcceptanceRun {
  name: string;
  /** Holds "1" when the run is wanted. */
  variable: string;
  /** Resolves to the text for the line that reports its success. */
  run: (window: PageWindow, env: NodeJS.ProcessEnv) => Promise<string>;
  /** Runs at every load of the page; other runs start once in a process. */
  atEachLoad?: true;
  /** Starts also while the bridge is missing, and waits for it itself. Other runs start only once it is there. */
  waitsForBridge?: true;
}

const RUNS: readonly AcceptanceRun[] = [
  { name: 'pty', variable: 'BRIVORA_DESKTOP_SMOKE_PTY', run: runRendererPtySmoke, atEachLoad: true },
  { name: 'data home', variable: 'BRIVORA_DESKTOP_SMOKE_DATA_HOME', run: runRendererDataHomeSmoke },
  { name: 'onboarding', variable: 'BRIVORA_DESKTOP_SMOKE_ONBOARDING', run: runRendererOnboardingSmoke, waitsForBridge: true },
  { name: 'trading mode', variable: 'BRIVORA_DESKTOP_SMOKE_TRADING_MODE', run: runRendererTradingModeSmoke },
  { name: 'workspace acceptance', variable: 'BRIVORA_DESKTOP_SMOKE_WORKSPACE_ACCEPTANCE', run: runRendererWorkspaceAcceptanceSmoke },
];

interface AcceptanceOptions {
  window: PageWindow & { webContents: { on(event: 'did-finish-load', listener: () => void): unknown } };
  /** Read anew at each load. */
  env: NodeJS.ProcessEnv;
  shutdown: () => unknown;
}

/** Looks after each load of the window's page whether the bridge is there, and starts the checks that the environment asks for. */
export function startAcceptanceRuns({ window, env, shutdown }: AcceptanceOptions): void {
  const started = new Set<AcceptanceRun>();

  async function carryOut({ name, run }: AcceptanceRun): Promise<void> {
    const line = `[guardian] electron smoke ${name} → `;
    try {
      console.log(`${line}ok${await run(window, env)}`);
    } catch (error) {
      console.error(`${line}failed: ${errorMessage(error)}`);
      if (env['BRIVORA_DESKTOP_SMOKE_EXIT'] === '1') process.exitCode = 1;
    }
    if (env['BRIVORA_DESKTOP_SMOKE_EXIT'] === '1') shutdown();
  }

  async function startRequestedRuns(): Promise<void> {
    let isReady: boolean;
    try {
      isReady = await runInPage(window, hasBridge);
    } catch (error) {
      console.error(`[guardian] renderer bridge probe failed: ${errorMessage(error)}`);
      return;
    }
    console.log(`[guardian] renderer bridge → ${isReady ? 'ready' : 'missing'}`);
    for (const run of RUNS) {
      if (env[run.variable] !== '1' || !(isReady || run.waitsForBridge) || started.has(run)) continue;
      if (!run.atEachLoad) started.add(run);
      void carryOut(run);
    }
  }

  window.webContents.on('did-finish-load', () => void startRequestedRuns());
}

async function hasBridge({ page: { brivora } }: PageTools): Promise<boolean> {
  return Boolean(brivora?.pty && brivora.runtime && brivora.dataHome && brivora.keyboard && brivora.updater);
}
