/*
 * Runs `run.mjs` as a process of its own in small temporary checkouts and judges it by its output,
 * its exit code and what it leaves in `node_modules`. The script finds its root from where it
 * lies, so a copy in a checkout works on that checkout and not on this one. Shell scripts put
 * first on `PATH` play npm, so nothing is downloaded and each test decides how an installation
 * ends. The tests for Windows load a module before the script and name the platform in
 * `AS_PLATFORM`.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, readdir, readFile, readlink, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

const installed = { 'node_modules/a': { version: '1.0.0' } };

/**
 * Counts as installed from the start: `a` has the same version in the lockfile and in npm's
 * record, and `for-windows` may be missing because it is optional. A test that wants an
 * installation has to change the lockfile.
 */
const checkout = async (below = '.') =>
  tempHome({
    [`${below}/scripts/run.mjs`]: await readFile(join(import.meta.dirname, 'run.mjs'), 'utf8'),
    [`${below}/package.json`]: {},
    [`${below}/package-lock.json`]: {
      packages: { '': {}, ...installed, 'node_modules/for-windows': { version: '3.0.0', optional: true } },
    },
    [`${below}/node_modules/.package-lock.json`]: { packages: installed },
  });

test('the system starts without the tools of its developers, and anything else has them installed first', async () => {
  await using home = await checkout();
  const start = 'packages/supervisor/src/start.ts';
  await mkdir(home.path(dirname(start)), { recursive: true });
  await writeFile(home.path(start), `console.log('started')`);
  // Wanted by the lockfile but not in npm's record. As a `dev` package it is overlooked for
  // `start.ts` and for a run without a command, and missed for any other.
  const tool = { 'node_modules/tool': { version: '2.0.0', dev: true } };
  await writeFile(home.path('package-lock.json'), JSON.stringify({ packages: { ...installed, ...tool } }));
  await mkdir(home.path('bin'));
  // Shows whether npm was called: a run that succeeds did without it, and one that tried ends with
  // code 7.
  await writeFile(home.path('bin/npm'), '#!/bin/sh\nexit 7', { mode: 0o755 });
  await writeFile(home.path('node_modules/there-before'), '');
  const env = { ...process.env, PATH: `${home.path('bin')}:${process.env['PATH']}` };
  const run = (...command: string[]) => promisify(execFile)(process.execPath, [home.path('scripts/run.mjs'), ...command], { env });
  expect((await run('node', home.path(start))).stdout).toBe('started\n');
  expect(await run()).toEqual({ stdout: '', stderr: '' });
  await expect(run('node', '--version')).rejects.toMatchObject({ code: 7, stderr: expect.stringContaining('could not be installed') });
  // The file exists already, so it stays executable. An error of the network in npm's messages is
  // answered with the question instead of those messages.
  await writeFile(home.path('bin/npm'), '#!/bin/sh\necho getaddrinfo ENOTFOUND x >&2; exit 1');
  await expect(run('node', '--version')).rejects.toMatchObject({ stderr: expect.stringMatching(/Are you connected to the internet\?/) });
  // Succeeds for `install` alone and fails for `ci`, so the run passes only by adding to a copy of
  // the packages that are there. Copying the lockfile makes npm's record complete.
  await writeFile(home.path('bin/npm'), '#!/bin/sh\n[ "$1" = install ] && cp package-lock.json node_modules/.package-lock.json');
  await run('node', '--version');
  expect(await readdir(home.path('node_modules')), 'what was there is not installed again').toContain('there-before');
});

test('what npm started ends with it', async () => {
  await using home = await checkout();
  // `up` is printed once the handler is in place, so a signal after it cannot come too early. The
  // five seconds end the program if no signal arrives, and the test then fails on the output.
  const command = `process.on('SIGTERM', () => { console.log('stopped in order'); process.exit(); }); console.log('up'); setTimeout(process.exit, 5000);`;
  // As npm does it: a shell that stays, and dies of a signal without passing it on.
  const shell = spawn('sh', ['-c', '"$@"; true', 'sh', process.execPath, home.path('scripts/run.mjs'), process.execPath, '-e', command], {
    env: { ...process.env, npm_lifecycle_event: 'start' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  shell.stdout.on('data', (data) => (output += data));
  await once(shell.stdout, 'data');
  // Only the shell gets the signal. The script notices within half a second that its parent is
  // another one, and then stops its command.
  shell.kill('SIGTERM');
  await once(shell.stdout, 'end'); // once the last process that could write has gone
  expect(output).toBe('up\nstopped in order\n');
});

test('on Windows, a checkout may lie below a name with a blank', async () => {
  await using home = await checkout('John Smith');
  const directory = home.path('John Smith');
  await writeFile(join(directory, 'start.mjs'), 'console.log(process.argv[2]);');
  const asWindows = ['--import', join(import.meta.dirname, '../test/other-system.mjs')];
  // A shell would take `a & b` apart, so it arrives whole only if Node is started without one.
  const command = [join(directory, 'scripts/run.mjs'), 'node', join(directory, 'start.mjs'), 'a & b'];
  const env = { ...process.env, AS_PLATFORM: 'win32' };
  expect((await promisify(execFile)(process.execPath, [...asWindows, ...command], { env })).stdout).toBe('a & b\n');
});

test('on Windows, where links have whole paths, those that npm has made lead to the packages of the checkout', async () => {
  await using home = await checkout();
  const lock = { packages: { 'node_modules/own': { resolved: 'packages/own', link: true } } };
  await writeFile(home.path('package-lock.json'), JSON.stringify(lock));
  await mkdir(home.path('bin'));
  // The loop leaves the last argument in `line`, and its first and last character are cut off:
  // `"npm ci"` runs as `npm ci`.
  const shell = '#!/bin/sh\nfor line; do :; done\nline="${line#?}"\nexec sh -c "${line%?}"'; // the command comes last, in quotes
  await writeFile(home.path('bin/cmd.exe'), shell, { mode: 0o755 });
  // `$PWD` is the directory in which the script has npm install, so the link leads there at first,
  // and that directory is removed at the end. `-n` replaces the link when npm runs a second time.
  const npm =
    '#!/bin/sh\nmkdir -p node_modules && ln -sfn "$PWD/packages/own" node_modules/own && cp package-lock.json node_modules/.package-lock.json';
  await writeFile(home.path('bin/npm'), npm, { mode: 0o755 });
  const env = { PATH: `${home.path('bin')}:${process.env['PATH']}`, AS_PLATFORM: 'win32' };
  const asWindows = ['--import', join(import.meta.dirname, '../test/other-system.mjs')];
  await promisify(execFile)(process.execPath, [...asWindows, home.path('scripts/run.mjs')], { env });
  expect(await readlink(home.path('node_modules/own'))).toBe(home.path('packages/own'));
});

test.skipIf(process.platform !== 'linux')('the Node that came with the packages runs, also where npm took its link away', async () => {
  await using home = await checkout();
  const program = home.path(`node_modules/node-linux-${process.arch}/bin/node`);
  await mkdir(dirname(program), { recursive: true });
  await writeFile(program, '#!/bin/sh\necho brought along', { mode: 0o755 });
  await mkdir(home.path('node_modules/.bin'));
  // A link to the Node of another architecture, which has to be replaced by one to the program
  // above.
  await symlink('../node-linux-other/bin/node', home.path('node_modules/.bin/node'));
  const run = promisify(execFile)(process.execPath, [home.path('scripts/run.mjs'), 'node']);
  expect((await run).stdout).toBe('brought along\n');
});

// Only root can start a process as another user. Where `getuid` does not exist, the test is
// skipped too.
test.skipIf(process.getuid?.() !== 0)('who may not write in a checkout reads whose copy to take', async () => {
  await using home = await checkout();
  // Others may read the checkout but not write in it. Its packages count as installed, so the
  // first thing to fail is writing the mark in `node_modules`.
  await chmod(home.root, 0o755);
  const run = promisify(execFile)(process.execPath, [home.path('scripts/run.mjs')], { uid: 65534, gid: 65534 });
  await expect(run).rejects.toMatchObject({ code: 1, stderr: expect.stringMatching(/^You may not write in .* a copy of your own/) });
});
