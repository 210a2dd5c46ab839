import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { cliBinPath } from '#src/core/paths.ts';
import { composeShellCommand } from '../adapters/shell.ts';
import { buildCliPath, buildSpawnEnv } from './agent-environment.ts';
import { withoutInheritedCredentials } from './inherited-credentials.ts';
import { resolveBashPath, windowsBashSupportPaths } from './workspace-bash.ts';

test('a child gets the environment of the runtime without what would mislead it', () => {
  const parent = {
    NO_COLOR: '',
    FORCE_COLOR: '0',
    CLICOLOR: '1',
    CLAUDE_CODE_X: 'parent',
    VSCODE_PID: '1',
    BRIVORA_MCP_URL: 'parent',
    BRIVORA_UTA_URL: 'parent',
    VD_RUN_ID: 'parent',
    BRIVORA_CALLER: 'parent',
    TERM: 'dumb',
    LANG: '',
    LC_ALL: 'C',
    Path: '/gone',
    HOME: '/nobody',
    KEPT: 'yes',
  };
  const env = buildSpawnEnv(parent, { CLAUDE_CODE_X: 'extra', TERM_PROGRAM: 'extra' }, '/work/space');
  const { PATH, ...rest } = env;
  expect(rest).toEqual({
    CLICOLOR: '1',
    CLAUDE_CODE_X: 'extra',
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    TERM_PROGRAM: 'extra',
    TERM_PROGRAM_VERSION: '0.1.0',
    LANG: 'en_US.UTF-8',
    LC_ALL: 'C',
    PWD: '/work/space',
    BRIVORA_RESUME_ID: 'none',
    HOME: '/nobody',
    KEPT: 'yes',
  });
  expect(PATH?.split(':')[0]).toBe('/gone');
});

test('PATH holds the shims once and first, what was inherited, and only those other directories that exist', async () => {
  await using home = await tempHome({ 'shims/x': '', 'tools/x': '', 'pi/pi': '', '.bun/bin/x': '', 'pnpm/x': '' });
  const env = {
    HOME: home.root,
    PATH: ['/gone', home.path('shims')].join(':'),
    PNPM_HOME: home.path('pnpm'),
    BRIVORA_WORKSPACE_CLI_BIN_PATH: home.path('shims'),
    BRIVORA_MANAGED_PI_PATH: home.path('pi/pi'),
    BRIVORA_MANAGED_TOOLCHAIN_PATH: [home.path('tools'), home.path('no-tools')].join(':'),
  };
  const own = (path: string) => path.split(':').filter((entry) => entry === '/gone' || entry.startsWith(home.root));
  const expected = ['shims', 'pi', 'tools', '/gone', 'pnpm', '.bun/bin'].map((name) => (name === '/gone' ? name : home.path(name)));
  expect(own(buildCliPath(env, { platform: 'linux' }))).toEqual(expected);
  // A script is started through its interpreter, so its directory isn't needed on the PATH.
  const script = { ...env, BRIVORA_MANAGED_PI_NODE_PATH: home.path('tools/x') };
  expect(own(buildCliPath(script, { platform: 'linux' }))).not.toContain(home.path('pi'));
});

test('on Windows, bash is the chosen one, the managed one, the one of Git or one that is on PATH', async () => {
  await using home = await tempHome({
    'Git/cmd/git.exe': '',
    'Git/usr/bin/bash.exe': '',
    'other/bash.exe': '',
    'programs/Git/bin/bash.exe': '',
    'programs/Git/usr/bin/x': '',
  });
  const installed = { ProgramFiles: home.path('programs'), HOME: home.root, PATH: 'C:\\inherited' };
  const onPath = { ...installed, PATH: `${home.path('other')};"${home.path('Git/cmd')}"` };
  const managed = { ...onPath, SHELL: 'C:\\tools\\Bash.exe', BRIVORA_MANAGED_SHELL_PATH: 'managed' };
  expect(resolveBashPath({ ...managed, BRIVORA_WORKSPACE_SHELL_PATH: ' chosen ' }, 'win32')).toBe('chosen');
  expect(resolveBashPath({ ...managed, BRIVORA_WORKSPACE_SHELL_PATH: 'chosen' }, 'linux')).toBe('managed');
  expect(resolveBashPath({ ...managed, BRIVORA_MANAGED_SHELL_PATH: ' ' }, 'win32')).toBe('C:\\tools\\Bash.exe');
  expect(resolveBashPath(onPath, 'win32')).toBe(home.path('Git/usr/bin/bash.exe'));
  expect(resolveBashPath({ ...onPath, PATH: home.path('other') }, 'win32')).toBe(home.path('other/bash.exe'));
  expect(resolveBashPath(installed, 'win32')).toBe(home.path('programs/Git/bin/bash.exe'));
  expect(resolveBashPath(onPath, 'linux')).toBeUndefined();

  expect(buildCliPath(installed, { platform: 'win32' })).toBe(
    [home.path('programs/Git/bin'), home.path('programs/Git/usr/bin'), 'C:\\inherited'].join(';'),
  );
  expect(new Set(windowsBashSupportPaths('/g/usr/bin/bash.exe'))).toEqual(new Set(['/g/usr/bin', '/g/bin']));
});

test.for([
  ['win32', { ComSpec: 'C:\\cmd.exe' }, ['C:\\cmd.exe']],
  ['win32', {}, ['cmd.exe']],
  ['darwin', {}, ['/bin/zsh', '--login']],
  ['linux', { SHELL: '/bin/fish' }, ['/bin/fish', '--login']],
  ['linux', { SHELL: '/bin/fish', BRIVORA_MANAGED_SHELL_PATH: '/m/bash' }, ['/m/bash', '--login']],
] as const)('a login shell on %s with %o', ([platform, env, expected]) => {
  expect(composeShellCommand(env, platform)).toEqual(expected);
});

test('a login shell has the commands of the system, whatever PATH its profile makes', async () => {
  await using home = await tempHome({ '.bash_profile': 'PATH=/usr/bin:/bin' });
  const env = { HOME: home.root, SHELL: '/bin/bash', PATH: `${cliBinPath(process.cwd())}:/usr/bin:/bin` };
  const [shell = '', ...args] = composeShellCommand(env, 'linux');
  const child = spawn(shell, args, { env });
  child.stdin.end('command -v nerith-uta; exit');
  expect(await text(child.stdout)).toBe(`${cliBinPath(process.cwd())}/nerith-uta\n`);
});

test('a key of the vault never goes to an inherited address', () => {
  const inherited = { ANTHROPIC_BASE_URL: 'http://proxy', ANTHROPIC_API_KEY: 'inherited', XAI_API_KEY: 'other', HOME: '/h' };
  expect(withoutInheritedCredentials(inherited, { ANTHROPIC_AUTH_TOKEN: 'vault' })).toEqual({ XAI_API_KEY: 'other', HOME: '/h' });
  expect(withoutInheritedCredentials(inherited, {})).toEqual(inherited);
});
