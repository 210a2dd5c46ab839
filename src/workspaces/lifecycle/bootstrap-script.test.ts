/*
 * Runs real scripts from temporary homes and checks their output, their exit and that no process
 * of theirs outlives the run. The last table starts nothing: it compares the command lines that
 * would run a module under different hosts.
 */
import { chmod, readFile } from 'node:fs/promises';
import { processStartedAt } from '@corvask/base/process-identity.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { resolveMjsBootstrapInvocation, runBootstrapScript } from './bootstrap-script.ts';

const env = { PATH: process.env['PATH'] };

// A script ended by a signal or by the time limit has a null exit code, as has one that couldn't
// be started, which also gives an `errorCode`.
test.for([
  [
    'answers.mjs',
    'console.log(process.argv.slice(2).join()); console.error("é")',
    { ok: true, stdout: 'tag,dir\n', stderr: 'é\n', exitCode: 0 },
  ],
  ['fails.sh', '#!/bin/sh\necho no >&2\nexit 3', { ok: false, stderr: 'no\n', exitCode: 3 }],
  ['dies.sh', '#!/bin/sh\nkill -9 $$', { ok: false, exitCode: null }],
  ['not executable', 'echo', { ok: false, exitCode: null, errorCode: 'EACCES' }],
  // Both leave a child with the output open, one in its process group and one in a session of its own.
  ['child.sh', '#!/bin/sh\nsleep 600 &\necho done', { ok: true, stdout: 'done\n' }],
  ['daemon.sh', '#!/bin/sh\n(setsid sleep 7 &)\necho done', { ok: true, stdout: 'done\n' }],
  [
    'endless.sh',
    '#!/bin/sh\necho begun\ntrap "" TERM\nwhile :; do sleep 1; done',
    { ok: false, stdout: 'begun\n', stderr: '[timed out after 1500ms]\n', exitCode: null },
  ],
] as const)('%s', async ([name, text, expected]) => {
  await using home = await tempHome({ [name]: text });
  // The file named `not executable` is left without the permission on purpose; the module runs
  // without it.
  if (name.endsWith('.sh')) await chmod(home.path(name), 0o755);
  // The short limit is repeated in the expected stderr, so the two must change together.
  // `endless.sh` ignores TERM and would never end by itself.
  const timeoutMs = name === 'endless.sh' ? 1500 : 60_000;
  expect(await runBootstrapScript({ script: home.path(name), args: ['tag', 'dir'], env, timeoutMs })).toMatchObject(expected);
});

// The second script waits until the process id is written, so the file is filled before it exits.
// Its child ignores TERM and has left the script's session.
test.for([
  ['in its own session', 'sleep 600 >/dev/null 2>&1 &\necho $! > "$1"'],
  ['in another one', `(setsid sh -c 'trap "" TERM; echo $$ > "$0"; sleep 600' "$1" &)\nwhile ! [ -s "$1" ]; do sleep 0.01; done`],
])('what a script has started %s ends with it, before anybody cleans up', async ([where, starts]) => {
  if (where === 'in another one' && process.platform !== 'linux') return;
  await using home = await tempHome({ 'clone.sh': `#!/bin/sh\n${starts}\nexit 1` });
  await chmod(home.path('clone.sh'), 0o755);
  await runBootstrapScript({ script: home.path('clone.sh'), args: [home.path('pid')], env, timeoutMs: 60_000 });
  // Looked at right after the run, with no waiting: the process must be gone by the time the
  // promise resolves.
  expect(processStartedAt(Number(await readFile(home.path('pid'), 'utf8')))).toBeUndefined();
});

test.for([
  [{}, ['a.mjs', 'tag']],
  [{ singleFile: true }, ['--brivora-internal-bootstrap', 'a.mjs', 'tag']],
  [{ desktop: true }, ['a.mjs', 'tag']],
  [
    { desktop: true, entry: '/app/resources/app.asar/main.js' },
    ['/app/resources/app.asar/main.js', '--brivora-internal-bootstrap', 'a.mjs', 'tag'],
  ],
] as const)('a module runs in %j', ([host, args]) => {
  // Each row overrides only what it names. A desktop host with the plain entry gets no flag; with
  // the entry inside `app.asar`, that entry comes first and the flag follows.
  const plain = { execPath: '/exe', entry: '/main.js', singleFile: false, desktop: false };
  expect(resolveMjsBootstrapInvocation('a.mjs', ['tag'], { ...plain, ...host })).toEqual({ command: '/exe', args });
});
