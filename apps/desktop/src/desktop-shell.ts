// The shell's table of contents: a home, its system, a window, and what belongs to them, each at its step and nowhere else.
import { join, resolve } from 'node:path';
import { errorDetails, errorMessage } from '@corvask/base/error-code.ts';
import { DESKTOP_DEV_PROFILE, DESKTOP_LAUNCHER, DESKTOP_PACKAGED_PROFILE } from '@corvask/base/launch-profile.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { assertTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { localSystem } from '@corvask/supervisor/local-system.ts';
import { cacheDirectory } from '@corvask/supervisor/program-build.ts';
import { resolveManagedRuntimeEnv } from '@corvask/supervisor/managed-runtime-env.ts';
import { app, dialog, session } from 'electron';
import { startAcceptanceRuns } from './acceptance-runs.ts';
import { ownAppImage } from './app-image.ts';
import { createAppWindow, keepToOwnPages, reportPageTrouble, setApplicationMenu } from './app-window.ts';
import { configureAutoUpdate } from './auto-update.ts';
import { installConnectionSwitching } from './connection-switching.ts';
import { scheduleDataHomeRelaunch } from './data-home-desktop.ts';
import { DesktopDiagnostics } from './desktop-diagnostics.ts';
import { registerBrivoraIpc } from './ipc.ts';
import { preloadScript } from './preload-script.ts';
import { shellEnd, type Running } from './shell-end.ts';
import { printBanner } from './start-banner.ts';
import { dataHomeController, findStartupHome, acquireStartupHome } from './startup-home.ts';
import { homeOfOtherWindow } from './other-window.ts';
import { reportPreviousUpdate, updateSteps } from './update-steps.ts';
import { answerPage } from './web-channel.ts';
import { windowConnection } from './window-connection.ts';

export interface DesktopOptions {
  env: NodeJS.ProcessEnv;
  /** Whether this start is to stop the process that owns the home. */
  takeover: boolean;
}

export function desktopShell({ env, takeover }: DesktopOptions) {
  const { isPackaged } = app;
  const mode = isPackaged ? DESKTOP_PACKAGED_PROFILE : DESKTOP_DEV_PROFILE;
  const appHome = isPackaged ? join(process.resourcesPath, 'runtime') : resolve(import.meta.dirname, '../../..');
  const appImage = ownAppImage(env);
  const diagnostics = new DesktopDiagnostics(join(app.getPath('logs'), 'desktop.log'));
  const running: Running = {};
  const end = shellEnd({ running, diagnostics });
  const { shutdown } = end;

  async function start(): Promise<void> {
    diagnostics.write('desktop', `starting Brivora ${app.getVersion()} pid=${process.pid}`);
    await reportPreviousUpdate(diagnostics, appImage);
    assertTradingMode(env);

    const startupHome = await findStartupHome({ env, takeover, diagnostics });
    if (startupHome === null || end.hasBegun()) {
      await shutdown();
      return;
    }
    const { home } = startupHome.resolved;
    const { launcherRoot } = startupHome;
    const project = resolveNerithProjectIdentity({ home, appRoot: appHome, env });
    const managedRuntime = resolveManagedRuntimeEnv({ appHome, launcherMode: mode, packaged: isPackaged });
    const system = localSystem({
      home,
      launcherRoot,
      appHome,
      // The directory of an installed application is read-only.
      cache: isPackaged ? join(app.getPath('userData'), 'runtime-cache') : cacheDirectory(appHome),
      project,
      // The shell's executable runs a script instead of opening another window.
      env: { ...env, ELECTRON_RUN_AS_NODE: '1' },
      managedRuntime,
      launcher: isPackaged ? 'guardian-desktop' : 'guardian-desktop-dev',
      runtimeLauncher: DESKTOP_LAUNCHER,
      provider: { kind: isPackaged ? DESKTOP_LAUNCHER : 'source' },
      web: windowConnection(env, diagnostics),
      // An installed application has no terminal that would show it.
      note(line) {
        console.log(line);
        diagnostics.write('guardian', line.replace('[guardian] ', ''));
      },
      onOwnershipLost(error) {
        console.error('[guardian] runtime ownership lost:', error);
        diagnostics.write('guardian', `runtime ownership lost: ${errorDetails(error)}`);
        void shutdown(undefined, () => dialog.showErrorBox('Brivora has lost its data location', error.message));
      },
      onRuntimeExit(wasReady) {
        if (end.hasBegun() || running.connections?.isSeparated()) return;
        const [title, what] = wasReady
          ? ['Brivora stopped unexpectedly', 'The local Nerith service stopped, so Brivora must close.']
          : ['Brivora could not start', 'The local Nerith service exited before the desktop window was ready.'];
        void end.fail(title, what, system.lastLines());
      },
      onStopRequest: () => void shutdown(),
    });
    running.system = system;
    if (!(await acquireStartupHome(startupHome, system))) {
      await shutdown();
      return;
    }

    // What the window's pages ask for. Shells of other homes may run at the same time, and two cannot share one store.
    const partition = `persist:${project.id}`;
    session.fromPartition(partition).protocol.handle('app', (request) => answerPage(request, system.runtime(), env));
    registerBrivoraIpc({
      mode,
      userDataHome: home,
      appHome,
      launcherRoot,
      ports: system.ports,
      env,
      getNerithProcess: system.runtime,
      dataHome: dataHomeController(startupHome, scheduleDataHomeRelaunch({ isQuitting: end.hasBegun, shutdown, appImage })),
    });

    printBanner({ mode, home, appHome, managedRuntime, ...(await system.prepare()) });
    await system.run();
    console.log(`[guardian] Nerith pid=${system.runtime()?.pid} web=ipc mcpPort=${system.ports().mcpPort ?? 'disabled'}`);

    setApplicationMenu();
    const window = createAppWindow({ partition, env, appHome });
    const connections = installConnectionSwitching({
      window,
      project,
      local: system,
      diagnostics,
      bridgePath: preloadScript('bridge'),
      uiRoot: join(appHome, 'ui/dist'),
      env,
    });
    running.connections = connections;
    keepToOwnPages(window, connections.mayShow);
    reportPageTrouble(window);
    startAcceptanceRuns({ window, env, shutdown });
    window.loadURL('app://brivora/').catch(() => undefined); // reported by the listeners above
    const { stopChildren: stop, releaseHome: release, hasBegun: isQuitting } = end;
    // An AppImage may be replaced while another window runs from it.
    const otherWindow = process.platform === 'linux' ? undefined : homeOfOtherWindow;
    configureAutoUpdate(window, updateSteps({ diagnostics, stop, release, isQuitting, appImage, otherWindow }));
  }

  return {
    /** An error during the start ends the shell with a message to the owner. */
    async start(): Promise<void> {
      try {
        await start();
      } catch (error) {
        if (end.hasBegun()) return;
        console.error('[guardian] desktop startup failed:', error);
        diagnostics.write('guardian', `desktop startup failed: ${errorDetails(error)}`);
        await end.fail('Brivora could not start', errorMessage(error), running.system?.lastLines());
      }
    },
    shutdown,
    hasStopped: end.isComplete,
  };
}
