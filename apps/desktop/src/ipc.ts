import type { ChildProcess } from 'node:child_process';
import { DESKTOP_LAUNCHER, type LaunchProfile } from '@corvask/base/launch-profile.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import type { SelectedPorts } from '@corvask/supervisor/ports.ts';
import { ipcMain } from 'electron';
import { readKeyboardInputSourceId } from './keyboard-input-source.ts';
import type { RendererBridge, RuntimeInfo } from './renderer-bridge.ts';
import { registerTerminalChannel } from './terminal-channel.ts';
import { listWorkspaceFiles, readWorkspaceFile } from './workspace-files.ts';

interface BrivoraIpcOptions {
  mode: LaunchProfile;
  userDataHome: string;
  appHome: string;
  /** Where the registry of the workspaces lies. */
  launcherRoot: string;
  /** They may change when the home's servers start anew. */
  ports: () => Partial<Pick<SelectedPorts, 'webPort' | 'mcpPort' | 'utaPort'>>;
  env: Record<string, string | undefined>;
  getNerithProcess: () => ChildProcess | undefined;
  dataHome: RendererBridge['dataHome'];
}

const handle = (channel: string, handler: (input: unknown) => unknown) =>
  ipcMain.handle(`brivora:${channel}`, (_event, given: unknown) => handler(given));

/** Answers what the page asks the window itself. To be called once. */
export function registerBrivoraIpc(options: BrivoraIpcOptions): void {
  const { mode, userDataHome, appHome, launcherRoot, ports, env, getNerithProcess, dataHome } = options;

  handle('runtime:info', (): RuntimeInfo => {
    const { webPort: web = null, mcpPort: mcp = null, utaPort: uta = null } = ports();
    return {
      mode,
      transport: `${DESKTOP_LAUNCHER}-ipc`,
      ports: { web, mcp, uta },
      userDataHome,
      appHome,
      nerithProject: resolveNerithProjectIdentity({ home: userDataHome, appRoot: appHome, env }),
    };
  });
  handle('keyboard:get-input-source-id', () => readKeyboardInputSourceId());

  handle('data-home:get-status', () => dataHome.getStatus());
  handle('data-home:choose-and-restart', () => dataHome.chooseAndRestart());
  handle('data-home:use-recent-and-restart', (path) => {
    if (typeof path !== 'string' || path === '' || path.length > 4096) throw new Error('invalid data-home path');
    return dataHome.useRecentAndRestart(path);
  });
  handle('data-home:set-ask-on-startup', (ask) => {
    if (typeof ask !== 'boolean') throw new Error('invalid ask-on-startup value');
    return dataHome.setAskOnStartup(ask);
  });
  handle('data-home:open-current', () => dataHome.openCurrent());

  handle('workspace:list-files', (file) => listWorkspaceFiles(launcherRoot, file));
  handle('workspace:read-file', (file) => readWorkspaceFile(launcherRoot, file));
  registerTerminalChannel(getNerithProcess);
}
