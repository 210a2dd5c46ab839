import type { ChildProcess } from 'node:child_process';
import { DESKTOP_LAUNCHER, type LaunchProfile } from '@corvask/base/launch-profile.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import type { SelectedPorts } from '@corvask/supervisor/ports.ts';
import { ipcMain } from 'electron';
import type { RendererBridge, RuntimeInfo } from './renderer-bridge.ts';
import { registerTerminalChannel } from './terminal-channel.ts';
import { listWorkspaceFiles, readWorkspaceFile } from './workspace-files.ts';

export interface BrivoraIpcOptions {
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
  keyboard: RendererBridge['keyboard'];
}

const answer = (channel: string, handler: (given: unknown) => unknown) =>
  ipcMain.handle(`brivora:${channel}`, (_event, given: unknown) => handler(given));

/** Answers what the page asks the window itself. To be called once. */
export function registerBrivoraIpc(options: BrivoraIpcOptions): void {
  const { mode, userDataHome, appHome, launcherRoot, ports, env, getNerithProcess, dataHome, keyboard } = options;

  answer('runtime:info', (): RuntimeInfo => {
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
  answer('keyboard:get-input-source-id', () => keyboard.getInputSourceId());

  answer('data-home:get-status', () => dataHome.getStatus());
  answer('data-home:choose-and-restart', () => dataHome.chooseAndRestart());
  answer('data-home:use-recent-and-restart', (path) => {
    if (typeof path !== 'string' || path === '' || path.length > 4096) throw new Error('invalid data-home path');
    return dataHome.useRecentAndRestart(path);
  });
  answer('data-home:set-ask-on-startup', (ask) => {
    if (typeof ask !== 'boolean') throw new Error('invalid ask-on-startup value');
    return dataHome.setAskOnStartup(ask);
  });
  answer('data-home:open-current', () => dataHome.openCurrent());

  answer('workspace:list-files', (file) => listWorkspaceFiles(launcherRoot, file));
  answer('workspace:read-file', (file) => readWorkspaceFile(launcherRoot, file));
  registerTerminalChannel(getNerithProcess);
}
