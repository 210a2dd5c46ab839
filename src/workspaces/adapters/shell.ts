import { resolveBashPath } from '../launch/workspace-bash.ts';
import type { CliAdapter } from '../cli-adapter.ts';

/** A login shell: the bash that workspaces use where there is one, else the user's own. */
export function composeShellCommand(env: NodeJS.ProcessEnv, platform: NodeJS.Platform = process.platform): string[] {
  const bash = resolveBashPath(env, platform);
  if (bash !== undefined) return [bash, '--login'];
  if (platform === 'win32') return [env['SHELL'] || env['ComSpec'] || env['COMSPEC'] || 'cmd.exe'];
  return [env['SHELL'] || (platform === 'darwin' ? '/bin/zsh' : '/bin/bash'), '--login'];
}

export const shellAdapter: CliAdapter = {
  id: 'shell',
  displayName: 'Shell',
  namePrefix: 'sh',
  kind: 'utility',
  capabilities: { parallelPerCwd: true, resumeLast: false, resumeById: false, transcriptDiscovery: 'none' },
  composeCommand: (_base, { env }) => composeShellCommand(env),
};
