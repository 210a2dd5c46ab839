/*
 * Builds a directory of sample launchers for each test, puts some of its subdirectories on PATH
 * and compares the command line that comes out. The first two tests cover `resolveLaunchCommand`,
 * by PATH and then by the form of the name; the last feeds its results to `assertShellSafe`.
 * `win32` is passed as an option, so the Windows branch runs whatever `process.platform` says.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { assertShellSafe, resolveLaunchCommand, type LaunchCommandOptions } from './launch-command.ts';

/**
 * Has the shape that `shimEntry` looks for: `run('a.js')` holds `"%dp0%\a.js" %*`, from which
 * `a.js` is captured.
 */
const run = (entry: string) => `"%_prog%"  "%dp0%\\${entry}" %*\r\n`;
/**
 * The refused launchers point at files that exist, so that only the rule in question can refuse
 * them: `escaping` leaves its directory, `percent` has a `%` in its entry, `two` names two
 * programs. `stock` names one program twice, which still counts as one.
 */
const files = {
  'both/agent.cmd': '',
  'both/agent.exe': '',
  'stock/agent.cmd': `@ECHO off\r\n${run('lib\\cli.js')}) ELSE (\r\n${run('lib\\cli.js')}`,
  'stock/lib/cli.js': '',
  'binary/agent.cmd': '"%~dp0\\real.EXE" %*',
  'binary/real.EXE': '',
  'modules/.bin/agent.cmd': run('..\\pkg\\cli.mjs'),
  'modules/pkg/cli.mjs': '',
  'escaping/sub/agent.cmd': run('..\\outside.js'),
  'escaping/outside.js': '',
  'two/agent.cmd': run('a.js') + run('b.js'),
  'two/agent': '',
  'two/a.js': '',
  'two/b.js': '',
  'percent/agent.cmd': run('%x%.js'),
  'percent/%x%.js': '',
  'batch/agent.cmd': 'anything',
  'r&d/agent.cmd': 'anything',
  'git/bash.exe': '',
};

const prompt = 'say "hi" & %PATH%\n';

// Each row: the directories on PATH, what is started, and how; "~" stands for the directory with the files.
test.for([
  ['both', {}, 'direct', ['~/both/agent.exe']],
  ['batch;both', {}, 'cmd-shim', ['cmd.exe', '/d', '/c', 'call', '~/batch/agent.cmd']],
  ['stock', {}, 'node-shim', ['node', '~/stock/lib/cli.js']],
  ['modules/.bin', {}, 'node-shim', ['node', '~/modules/pkg/cli.mjs']],
  ['binary', {}, 'direct', ['~/binary/real.EXE']],
  ['two;git', {}, 'bash-shim', ['~/git/bash.exe', '~/two/agent']],
  ['two', {}, 'cmd-shim', ['cmd.exe', '/d', '/c', 'call', '~/two/agent.cmd']],
  ['escaping/sub', {}, 'cmd-shim', ['cmd.exe', '/d', '/c', 'call', '~/escaping/sub/agent.cmd']],
  ['percent', {}, 'cmd-shim', ['cmd.exe', '/d', '/c', 'call', '~/percent/agent.cmd']],
  ['nowhere', {}, 'direct', ['agent']],
  ['stock', { platform: 'linux' }, 'direct', ['agent']],
] as const)('agent on PATH "%s" %o: %s', async ([path, options, mode, argv]) => {
  await using home = await tempHome(files);
  // Only the text between semicolons is replaced, so `two;git` becomes two absolute directories in
  // the same order. With no `ComSpec` in here, the shell is plain `cmd.exe`.
  const env = { PATH: path.replaceAll(/[^;]+/g, (directory) => home.path(directory)) };
  // A row's options come last and can replace the platform. The fixed interpreter keeps
  // `process.execPath` out of the expected lines.
  const resolved = resolveLaunchCommand(['agent', '-p', prompt], { platform: 'win32', env, interpreter: 'node', ...options });
  expect(resolved).toEqual({
    argv: [...argv.map((part) => part.replace('~', home.root)), '-p', prompt],
    viaShell: mode === 'cmd-shim',
    mode,
  });
});

// `agent.exe` is no batch file and keeps its bare name. A relative batch path is looked up from
// `cwd`, and stays as written when nothing is there.
test.for([
  ['agent.exe', {}, 'agent.exe'],
  ['agent.cmd', {}, '~/stock/lib/cli.js'],
  ['./stock/agent.cmd', {}, '~/stock/lib/cli.js'],
  ['./stock/missing.cmd', {}, './stock/missing.cmd'],
  // A single-file executable cannot run scripts: without a node on PATH the batch file itself has to be started.
  ['agent', { standalone: true }, '~/stock/agent.cmd'],
] as const)('the name %s %o starts %s', async ([name, options, last]) => {
  await using home = await tempHome(files);
  const base: LaunchCommandOptions = { platform: 'win32', env: { PATH: home.path('stock') }, cwd: home.root };
  expect(resolveLaunchCommand([name], { ...base, ...options }).argv.at(-1)).toBe(last.replace('~', home.root));
});

test('what the command interpreter would read differently is refused, only when it is used', async () => {
  await using home = await tempHome(files);
  const resolve = (directory: string, argument: string) =>
    resolveLaunchCommand(['agent', argument], { platform: 'win32', env: { PATH: home.path(directory) } });
  for (const argument of ['a&b', 'a|b', '<a', 'a>', '^a', '%PATH%', 'a\nb']) {
    // `batch/agent.cmd` has no stock entry, so it goes through the interpreter and its arguments
    // are checked.
    expect(() => assertShellSafe(resolve('batch', argument))).toThrow('is a batch file');
    assertShellSafe(resolve('stock', argument));
  }
  assertShellSafe(resolve('batch', '{"a": "b (c)"}'));
  // The argument is harmless here; the `&` in the launcher's own path is enough for a refusal.
  expect(() => assertShellSafe(resolve('r&d', 'fine'))).toThrow('is a batch file');
});
