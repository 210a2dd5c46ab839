// The entry of the demonstration: the real window and companion, and behind them prepared content instead of a system. Nothing of
// the owner's is used, and everything lies in a directory of its own. With --demo-smoke it looks whether all of that holds, and ends.
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { DESKTOP_DEV_PROFILE } from '@corvask/base/launch-profile.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { buildInterface } from '@corvask/supervisor/interface-build.ts';
import { buildPrograms } from '@corvask/supervisor/program-build.ts';
import { app, ipcMain, protocol } from 'electron';
import { registerAppScheme } from './app-scheme.ts';
import { createAppWindow, keepToOwnPages, setApplicationMenu } from './app-window.ts';
import { runDemoSmoke } from './demo-run.ts';
import { registerBrivoraIpc } from './ipc.ts';
import type { DataHomeStatus } from './renderer-bridge.ts';
import { handleBrivoraIpcMessage } from './runtime-messages.ts';
import { answerPage } from './web-channel.ts';
import { isWindowPage } from './window-page.ts';

const READY_TIMEOUT_MS = 15_000;

if (app.isPackaged) throw new Error('electron demo is a source-development entry only');
const appHome = resolve(import.meta.dirname, '../../..');
const root = mkdtempSync(join(tmpdir(), 'brivora-demo-'));
const home = join(root, 'home');
const launcherRoot = join(home, 'workspaces');
const userData = join(root, 'electron');
for (const directory of [home, userData]) mkdirSync(directory);
app.setPath('userData', userData);
const { env } = process;
Object.assign(env, { BRIVORA_HOME: home, VD_LAUNCHER_ROOT: launcherRoot, BRIVORA_GLOBAL_DIR: join(root, 'global') });
registerAppScheme();

let backend: ChildProcess | undefined;
app.on('window-all-closed', () => app.quit());
app.on('before-quit', () => void backend?.kill());

async function startBackend(): Promise<ChildProcess> {
  const [programOf] = await Promise.all([
    buildPrograms(appHome, { 'demo-backend': 'apps/desktop/src/demo/backend.ts' }),
    buildInterface(appHome),
  ]);
  const { TZ, SYSTEMROOT } = env;
  const child = spawnChild(process.execPath, [programOf('demo-backend')], {
    env: {
      // The shell's executable runs a script instead of opening another window.
      ELECTRON_RUN_AS_NODE: '1',
      BRIVORA_DEMO_UI: join(appHome, 'ui/dist'),
      VD_LAUNCHER_ROOT: launcherRoot,
      ...(TZ !== undefined && { TZ }),
      ...(SYSTEMROOT !== undefined && { SYSTEMROOT }),
    },
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    serialization: 'advanced',
  });
  const ready = Promise.withResolvers<void>();
  child.on('message', (message) => {
    if ((message as { type?: unknown }).type === 'demo:ready') ready.resolve();
    handleBrivoraIpcMessage(message);
  });
  child.once('error', ready.reject);
  child.once('exit', (code) => ready.reject(new Error(`Demo backend exited: ${code}`)));
  const timer = setTimeout(() => ready.reject(new Error('Demo backend readiness timed out')), READY_TIMEOUT_MS);
  backend = child;
  await ready.promise.finally(() => clearTimeout(timer));
  child.once('exit', () => app.quit());
  return child;
}

function serveWindow(child: ChildProcess): void {
  const status: DataHomeStatus = {
    currentHome: home,
    defaultHome: home,
    source: 'environment',
    recentHomes: [home],
    askOnStartup: false,
    selectionLocked: true,
    selectionLock: 'brivora-home-env',
  };
  const locked = () => Promise.resolve({ outcome: 'locked' as const, status });
  registerBrivoraIpc({
    mode: DESKTOP_DEV_PROFILE,
    userDataHome: home,
    appHome,
    launcherRoot,
    ports: () => ({}),
    env,
    getNerithProcess: () => child,
    dataHome: {
      getStatus: () => Promise.resolve(status),
      chooseAndRestart: locked,
      useRecentAndRestart: locked,
      setAskOnStartup: () => Promise.resolve(status),
      openCurrent: () => Promise.resolve(''),
    },
  });
  ipcMain.handle('brivora:updater:get-status', () => null);
  ipcMain.handle('brivora:updater:check-for-updates', () => ({ supported: false, reason: 'not-packaged' }));
  for (const channel of ['install-and-restart', 'open-release']) {
    ipcMain.handle(`brivora:updater:${channel}`, () => {
      throw new Error('Unavailable in demo mode');
    });
  }
  protocol.handle('app', (request) => answerPage(request, child, env));
}

async function start(): Promise<void> {
  serveWindow(await startBackend());
  setApplicationMenu();
  const window = createAppWindow({ title: 'Brivora — Demo', env, appHome });
  keepToOwnPages(window, (address) => isWindowPage(address, 'app://brivora'));
  window.webContents.on('console-message', ({ level, message }) => {
    if (level === 'warning' || level === 'error') console.error(`[demo renderer] ${message}`);
  });
  await window.loadURL('app://brivora/inbox');
  console.log(`[electron-demo] ready app://brivora/inbox; isolated state: ${root}`);
  if (!process.argv.includes('--demo-smoke')) return;
  await runDemoSmoke(window);
  app.quit();
}

app
  .whenReady()
  .then(start)
  .catch((error: unknown) => {
    console.error(error);
    app.exit(1);
  });
