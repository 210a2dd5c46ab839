import { splitPathList } from '#src/core/runtime-profile.ts';
import { resolveBashPath } from '../launch/workspace-bash.ts';
import type { CliAdapter } from '../cli-adapter.ts';

/** A login shell: the bash that workspaces use where there is one, else the user's own. */
export function composeShellCommand(env: NodeJS.ProcessEnv, platform: NodeJS.Platform = process.platform): string[] {
  const bash = resolveBashPath(env, platform);
  if (platform === 'win32') return bash === undefined ? [env['SHELL'] || env['ComSpec'] || env['COMSPEC'] || 'cmd.exe'] : [bash, '--login'];
  const shell = bash ?? (env['SHELL'] || (platform === 'darwin' ? '/bin/zsh' : '/bin/bash'));
  const [commands] = splitPathList(env['PATH'], platform);
  if (commands === undefined || !/\/(bash|zsh)$/.test(shell)) return [shell, '--login'];
  // Many systems set PATH anew for a login shell, and the system's own commands, which stand first on it, would be gone.
  return [shell, '--login', '-c', 'PATH="$1:$PATH" exec "$0" -i', shell, commands];
}

export const shellAdapter: CliAdapter = {
  id: 'shell',
  displayName: 'Shell',
  namePrefix: 'sh',
  kind: 'utility',
  capabilities: { parallelPerCwd: true, resumeLast: false, resumeById: false, transcriptDiscovery: 'none' },
  composeCommand: (_base, { env }) => composeShellCommand(env),
};
