// The start of the desktop application, in order: a home, its system, a window; and its end, which leaves nothing behind.
import { join, resolve } from 'node:path';
import { errorDetails, errorMessage } from '@corvask/base/error-code.ts';
import { DESKTOP_DEV_PROFILE, DESKTOP_LAUNCHER, DESKTOP_PACKAGED_PROFILE } from '@corvask/base/launch-profile.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { proxyEnvFromRules } from '@corvask/guardian-runtime/proxy-env.ts';
import { assertTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { toolSocketPath } from '@corvask/supervisor/child-environment.ts';
import { cacheDirectory } from '@corvask/supervisor/made-programs.ts';
import { resolveManagedRuntimeEnv } from '@corvask/supervisor/managed-runtime-env.ts';
import { app, dialog, session } from 'electron';
import { startAcceptanceRuns } from './acceptance-runs.ts';
import { exitDesktopProcess } from './app-exit.ts';
import { ownAppImage } from './app-image.ts';
import { configureAutoUpdate } from './auto-update.ts';
import { createAppWindow, keepToOwnPages, reportPageTrouble, setApplicationMenu } from './app-window.ts';
import { installConnectionSwitching, type ConnectionSwitching } from './connection-switching.ts';
import { createDesktopDataHomeController, scheduleDataHomeRelaunch } from './data-home-desktop.ts';
import { DesktopDiagnostics } from './desktop-diagnostics.ts';
import { registerBrivoraIpc } from './ipc.ts';
import { readKeyboardInputSourceId } from './keyboard-input-source.ts';
import { localSystem, type LocalSystem } from './local-system.ts';
import { scriptBeside } from './script-beside.ts';
import { bringOlderData, dataHomePreferencePath, defaultDataHome, findStartupHome } from './startup-home.ts';
import { reportPreviousUpdate, updateSteps } from './update-steps.ts';
import { cancelBrivoraWebRequests, fetchNerithWebRequest } from './web-channel.ts';

export interface DesktopOptions {
  env: NodeJS.ProcessEnv;
  /** Whether this start was asked to stop whoever owns the home. */
  takeover: boolean;
}

export function desktopShell({ env, takeover: takeoverAsked }: DesktopOptions) {
  const mode = app.isPackaged ? DESKTOP_PACKAGED_PROFILE : DESKTOP_DEV_PROFILE;
  const appHome = app.isPackaged ? join(process.resourcesPath, 'runtime') : resolve(import.meta.dirname, '../../..');
  const appImage = ownAppImage(env);
  let diagnostics: DesktopDiagnostics | undefined;
  let local: LocalSystem | undefined;
  let switching: ConnectionSwitching | undefined;
  let isQuitting = false;
  /** Nothing is left that the end of this process would cut off. */
  let hasStopped = false;
  let wasFatalShown = false;

  async function stopChildren(): Promise<void> {
    isQuitting = true;
    try {
      await local?.stop();
    } finally {
      // Its ways to other machines are processes of their own.
      await switching?.close().catch((error: unknown) => console.error('[guardian] relay close failed:', error));
    }
  }

  /** After `stopChildren`: nobody may own the home before they are gone. */
  async function releaseHome(): Promise<void> {
    await local?.release();
    hasStopped = true;
  }

  async function shutdown(exitCode?: number): Promise<void> {
    if (exitCode) process.exitCode = exitCode;
    if (isQuitting) return;
    try {
      await stopChildren();
    } finally {
      await releaseHome();
      const code = Number(process.exitCode ?? 0);
      console.log(`[guardian] shutdown complete → exit ${code}`);
      exitDesktopProcess(code, { appExit: (status) => app.exit(status), processExit: (status) => process.exit(status) });
    }
  }

  function showFatalDesktopError(title: string, message: string, lastLines: readonly string[] = []): void {
    if (wasFatalShown) return;
    wasFatalShown = true;
    const text = [message];
    if (lastLines.length > 0) text.push(`Last Nerith output:\n${lastLines.join('\n').slice(-12_000)}`);
    if (diagnostics !== undefined) text.push(`Diagnostic log:\n${diagnostics.path}`);
    dialog.showErrorBox(title, text.join('\n\n'));
  }

  async function start(): Promise<void> {
    const log = new DesktopDiagnostics(join(app.getPath('logs'), 'desktop.log'));
    diagnostics = log;
    log.write('desktop', `starting Brivora ${app.getVersion()} pid=${process.pid}`);
    await reportPreviousUpdate(log, appImage);
    assertTradingMode(env);

    const found = await findStartupHome({ env, takeover: takeoverAsked, diagnostics: log });
    if (found === null || isQuitting) {
      await shutdown();
      return;
    }
    const { resolved, launcherRoot, takeover } = found;
    const { home } = resolved;
    const project = resolveNerithProjectIdentity({ home, appRoot: appHome, env });

    const system = localSystem({
      home,
      launcherRoot,
      appHome,
      // Nobody may write into an installed application.
      cache: app.isPackaged ? join(app.getPath('userData'), 'runtime-cache') : cacheDirectory(appHome),
      project,
      env,
      launcher: app.isPackaged ? 'guardian-desktop' : 'guardian-desktop-dev',
      provider: app.isPackaged ? DESKTOP_LAUNCHER : 'source',
      diagnostics: log,
      onOwnershipLost: (error) => {
        console.error('[guardian] runtime ownership lost:', error);
        void shutdown();
      },
      onRuntimeExit: (message, wasReady, lastLines) => {
        if (isQuitting || switching?.isSeparated()) return;
        log.write('guardian', message);
        if (wasReady) {
          showFatalDesktopError('Brivora stopped unexpectedly', 'The local Nerith service stopped, so Brivora must close.', lastLines);
        } else {
          const what = 'The local Nerith service exited before the desktop window was ready.';
          showFatalDesktopError('Brivora could not start', what, lastLines);
        }
        void shutdown(1);
      },
      onStopAsked: () => void shutdown(),
    });
    local = system;
    try {
      await system.own({ takeover });
    } catch (error) {
      const effect = 'The previous writer was not confirmed stopped, so Brivora did not unlock the data directory.';
      dialog.showErrorBox('Brivora — recovery failed', `${errorMessage(error)}\n\n${effect}`);
      await shutdown();
      return;
    }
    if (takeover) console.log('[guardian] takeover → previous Brivora runtime stopped');
    if (!(await bringOlderData(resolved))) {
      await shutdown();
      return;
    }

    const managedRuntime = resolveManagedRuntimeEnv({ appHome, launcherMode: mode, packaged: app.isPackaged });
    const prepare = async () => system.prepare({ managedRuntime, proxy: await resolveChildProxyEnv(env) });
    let prepared = await prepare();
    const { trading, ports } = prepared;
    const { BRIVORA_MANAGED_PI_PATH: pi, BRIVORA_MANAGED_PI_NODE_PATH: piHost } = managedRuntime;
    printBanner({
      mode: `${mode}; trading=${trading.mode} (${trading.source}${trading.envLocked ? ', env-locked' : ''})`,
      data: home,
      app: appHome,
      runtime: pi === undefined ? 'managed pi unavailable' : `pi=${piHost === undefined ? '' : `${piHost} `}${pi}`,
      UTA: trading.mode === 'lite' ? 'disabled (trading mode lite)' : ports.utaUrl,
      Connector: `${ports.connectorUrl} (optional)`,
      Nerith: 'app://brivora (desktop message channel)',
      Tools: toolSocketPath(),
      MCP: ports.mcpPort === undefined ? 'disabled' : `http://127.0.0.1:${ports.mcpPort}/mcp`,
    });

    // Shells of other homes may run at the same time, and two cannot share one store.
    const partition = `persist:${project.id}`;
    session.fromPartition(partition).protocol.handle('app', (request) => answerPage(request, system, env));
    registerBrivoraIpc({
      mode,
      userDataHome: home,
      appHome,
      launcherRoot,
      ports: () => prepared.ports,
      env,
      getNerithProcess: system.runtime,
      dataHome: createDesktopDataHomeController({
        currentHome: home,
        defaultHome: defaultDataHome(),
        source: resolved.source,
        selectionLock: resolved.selectionLock,
        preferencePath: dataHomePreferencePath(),
        initialPreferences: resolved.preferences,
        requestRelaunch: scheduleDataHomeRelaunch({ isQuitting: () => isQuitting, shutdown, appImage }),
      }),
      keyboard: { getInputSourceId: () => readKeyboardInputSourceId() },
    });
    await system.run();
    if (isQuitting) return;

    setApplicationMenu();
    const window = createAppWindow({ partition, env, appHome });
    keepToOwnPages(window, (address) => switching?.mayShow(address) ?? false);
    switching = installConnectionSwitching({
      window,
      project,
      local: {
        async suspend() {
          cancelBrivoraWebRequests('The desktop window is changing its backend connection.');
          await system.stop();
          log.write('guardian', 'local services stopped; releasing local ownership');
          await system.release();
          log.write('guardian', 'local ownership released');
        },
        async resume() {
          if (isQuitting) throw new Error('Brivora is closing.');
          await system.own();
          prepared = await prepare();
          if (isQuitting) throw new Error('Brivora is closing.'); // what starts now would be left behind
          await system.run();
        },
        isRunning: () => system.isRunning(),
      },
      diagnostics: log,
      bridgePath: scriptBeside('bridge'),
      uiRoot: join(appHome, 'ui/dist'),
      env,
    });
    reportPageTrouble(window);
    startAcceptanceRuns({ window, env, shutdown });
    window.loadURL('app://brivora/').catch(() => undefined); // told above
    configureAutoUpdate(
      window,
      updateSteps({ diagnostics: log, stop: stopChildren, release: releaseHome, isQuitting: () => isQuitting, appImage }),
    );
  }

  return {
    /** What goes wrong on the way ends the shell, and its owner reads why. */
    async start(): Promise<void> {
      try {
        await start();
      } catch (error) {
        if (isQuitting) return;
        console.error('[guardian] desktop startup failed:', error);
        diagnostics?.write('guardian', `desktop startup failed: ${errorDetails(error)}`);
        showFatalDesktopError('Brivora could not start', errorMessage(error));
        await shutdown(1);
      }
    },
    shutdown,
    hasStopped: () => hasStopped,
  };
}

/** Whatever goes wrong is an answer too: a page that fails to load tells its owner nothing. */
async function answerPage(request: Request, system: LocalSystem, env: NodeJS.ProcessEnv): Promise<Response> {
  const isTraced =
    env['BRIVORA_DESKTOP_SMOKE_PTY'] === '1' && request.method === 'POST' && new URL(request.url).pathname.startsWith('/api/workspaces');
  if (isTraced) console.log('[desktop-pty-smoke] main stage=web-request');
  const response = await fetchNerithWebRequest(request, system.runtime()).catch(
    (error: unknown) => new Response(errorMessage(error), { status: 503 }),
  );
  if (isTraced) console.log(`[desktop-pty-smoke] main stage=web-response status=${response.status}`);
  return response;
}

/** The children do not look at the system's proxy settings, so they are told. */
async function resolveChildProxyEnv(env: NodeJS.ProcessEnv): Promise<Record<string, string>> {
  try {
    const named = proxyEnvFromRules('', env);
    if (Object.keys(named).length > 0) return named;
    return proxyEnvFromRules(await session.defaultSession.resolveProxy('https://api.openai.com/'), env);
  } catch (error) {
    console.warn(`[guardian] could not resolve system proxy: ${errorMessage(error)}`);
    return {};
  }
}

function printBanner(lines: Record<string, string>): void {
  const text = Object.entries(lines).map(([label, value]) => `[guardian] ${label.padEnd(9)}→  ${value}`);
  console.log(['', ...text, ''].join('\n'));
}
