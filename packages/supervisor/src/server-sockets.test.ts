/*
 * Opens the sockets of temporary homes and checks in which directory they lie and what is left
 * once they are given back. Where a test opens the same home twice, the second opening is the one
 * that clears up after the first.
 */
import { chown, mkdir, mkdtempDisposable, readdir, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { openServerSockets } from './server-sockets.ts';

test('the socket lies in the home, and only what killed systems have left there is removed', async () => {
  const other = `tools-${process.ppid}.sock`;
  // The test's parent process is running, so its socket has to stay, while 999999999 is higher
  // than the process ids that systems give out.
  await using home = await tempHome({ 'state/tools-999999999.sock': '', [`state/${other}`]: '' });
  const { sockets, release } = await openServerSockets(home.root);
  expect(sockets.tools.path).toBe(home.path(`state/tools-${process.pid}.sock`));
  expect(await readdir(home.path('state'))).toEqual([other]);
  await release();
  expect(await readdir(home.path('state'))).toEqual([other]);
});

test.for([
  ['whose path is too long for one', 'home/'.repeat(20), undefined],
  ['whose disk takes none', '', `state/tools-${process.pid}.sock`],
] as const)('of a home %s it lies in a temporary directory of its own', async ([, below, obstacle]) => {
  await using home = await tempHome();
  // A directory in the socket's place can't be removed without `recursive`, so trying the place
  // fails as on a disk that takes no sockets.
  if (obstacle) await mkdir(home.path(obstacle), { recursive: true });
  // Never released, as if its process had been killed: the next opening finds its directory by the
  // prefix made from the home's path.
  const killed = await openServerSockets(home.path(below));
  const { sockets, release } = await openServerSockets(home.path(below));
  const { path } = sockets.uta;
  expect([dirname(dirname(path)), (await stat(dirname(path))).mode & 0o777]).toEqual([tmpdir(), 0o700]);
  await expect(stat(dirname(killed.sockets.uta.path))).rejects.toThrow('ENOENT');
  await release();
  await expect(stat(dirname(path))).rejects.toThrow('ENOENT');
});

// Only root may give a directory to another user.
test.runIf(process.getuid?.() === 0)('what another user has put into the temporary directory under such a name stays', async () => {
  await using home = await tempHome();
  const { sockets, release } = await openServerSockets(home.path('home/'.repeat(20)));
  // `mkdtemp` adds six characters to its prefix, so without the last six this directory's name
  // starts like the home's own.
  await using foreign = await mkdtempDisposable(dirname(sockets.uta.path).slice(0, -'XXXXXX'.length));
  await chown(foreign.path, 65_534, 65_534);
  await release();
  await (await openServerSockets(home.path('home/'.repeat(20)))).release();
  expect((await stat(foreign.path)).uid).toBe(65_534);
});
