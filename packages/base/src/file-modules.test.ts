/*
 * Runs the file helpers of this package on real files in a temporary home: atomic writes,
 * directory locks, JSON updates and JSON-lines logs. What one process cannot show by itself goes
 * into child processes, as scripts given to node with -e: two of them patch the fs module before
 * they import the helpers, another competes with copies of itself for one file. Many tests end by
 * listing the whole directory, so a temporary file or a lock left behind makes them fail.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, chown, lstat, mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { setAside, temporarySibling, writeFileAtomic } from './atomic-file.ts';
import { acquireDirectoryLock, DirectoryLockedError, withDirectoryLock, type DirectoryLock } from './directory-lock.ts';
import { updateJson } from './json-file.ts';
import { JsonLinesWriter, readJsonLines, readJsonLinesBackwards } from './json-lines.ts';

const counter = z.object({ n: z.number() });

test('a write keeps the mode, goes through links and clears what a killed writer left', async () => {
  await using home = await tempHome({ 'a.json': 'old', '.a.json.999999999-1.tmp': 'half' });
  // Differs from the 0o644 that a new file gets under the common umask of 022, so a mode that was
  // not carried over shows.
  await chmod(home.path('a.json'), 0o640);
  await symlink('a.json', home.path('link.json'));
  // Must change a.json itself: a rename onto the link's own name would put a plain file in its
  // place.
  await writeFileAtomic(home.path('link.json'), 'new');
  expect(await readFile(home.path('a.json'), 'utf8')).toBe('new');
  expect((await stat(home.path('a.json'))).mode & 0o777).toBe(0o640);
  expect((await lstat(home.path('link.json'))).isSymbolicLink()).toBe(true);
  expect((await readdir(home.root)).toSorted()).toEqual(['a.json', 'link.json']);
  // Both conditions decline, as a.json exists and onlyIf says no. That gives false instead of an
  // error, and leaves neither new content nor a temporary file.
  expect(await writeFileAtomic(home.path('a.json'), 'other', { onlyIfFree: true })).toBe(false);
  expect(await writeFileAtomic(home.path('a.json'), 'other', { onlyIf: () => false })).toBe(false);
  expect(await readFile(home.path('a.json'), 'utf8')).toBe('new');
  expect((await readdir(home.root)).toSorted()).toEqual(['a.json', 'link.json']);
});

// Giving files to another user takes root. Where getuid does not exist, as on Windows, the
// undefined is not 0 either, and the test is skipped.
test.skipIf(process.getuid?.() !== 0)('the superuser leaves files to the user whose directory it is', async () => {
  await using home = await tempHome({ 'old.json': '' });
  await chown(home.root, 65_534, 65_534);
  // The chown reached the directory alone, so old.json still belongs to the superuser and must
  // change hands, while new.json must get the right owner from the start.
  for (const name of ['old.json', 'new.json']) {
    await writeFileAtomic(home.path(name), 'x');
    expect((await stat(home.path(name))).uid).toBe(65_534);
  }
});

test('no write is taken for a leftover by one that reaches the directory through a link', async () => {
  await using home = await tempHome({ 'disk/x': '' });
  await symlink('disk', home.path('home'));
  // "disk" and "home" lead to the same directory. The unfinished file is named by one path and the
  // next write comes by the other, so telling live writes from leftovers must not depend on how
  // the path is spelled.
  const unfinished = await temporarySibling(home.path('disk/a.json'));
  await writeFile(unfinished, 'half');
  await writeFileAtomic(home.path('home/b.json'), 'new');
  expect(await readFile(unfinished, 'utf8')).toBe('half');
});

test('a name may be as long as the file system allows', async () => {
  await using home = await tempHome();
  // 85 characters of three bytes each in UTF-8 make 255 bytes, the usual limit for one name. A
  // temporary name that merely added something to this one would be too long.
  const name = '漢'.repeat(85);
  await writeFileAtomic(home.path(name), 'text');
  expect(await readdir(home.root)).toEqual([name]);
});

test('a disk without second names, modes and directory syncs serves too', async () => {
  await using home = await tempHome({ 'bad.json': '{' });
  // syncBuiltinESMExports carries the replaced functions over to named imports. The methods of
  // file handles are reached through the prototype of one opened handle, which the later ones
  // share; sync goes on working for files and fails for directories only.
  const script = `
    import fs from 'node:fs/promises';
    import { syncBuiltinESMExports } from 'node:module';
    const refuse = (code) => Promise.reject(Object.assign(new Error(code), { code }));
    fs.link = fs.copyFile = () => refuse('EPERM'); // copying sets the mode, too
    syncBuiltinESMExports();
    const handle = await fs.open(process.argv[1]);
    const { sync } = Object.getPrototypeOf(handle);
    Object.assign(Object.getPrototypeOf(handle), {
      chmod: () => refuse('EPERM'),
      async sync() { return (await this.stat()).isDirectory() ? refuse('EINVAL') : sync.call(this); },
    });
    await handle.close();
    process.chdir(process.argv[1]);
    const { setAside, writeFileAtomic } = await import('${new URL('atomic-file.ts', import.meta.url).href}');
    const write = (text, options) => writeFileAtomic('a', text, { mode: 0o600, ...options });
    console.log(await write('1', { onlyIfFree: true }), await write('2', { onlyIfFree: true }), await write('3'), await setAside('bad.json'));`;
  // With -e there is no script path, so argv[1] is the first argument after the script, here the
  // home.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script, home.root]);
  // In order: the name was free, then taken by the first write, then overwritten without a
  // condition, and bad.json went aside under a numbered name.
  expect(stdout).toMatch(/^true false true bad\.json\.unreadable-\d+\n$/);
  expect(await readFile(home.path('a'), 'utf8')).toBe('3');
  expect(await readdir(home.root)).toEqual(['a', stdout.trim().split(' ').at(-1)]);
});

test('a refused write says why and leaves the file and its directory as they were', async () => {
  await using home = await tempHome({ 'dir/a.json': 'old' });
  // a.json is a file, so nothing can be created below it.
  await expect(writeFileAtomic(home.path('dir/a.json/b'), 'x')).rejects.toThrow(/Could not write .*The file is as it was/);
  expect(await readdir(home.path('dir'))).toEqual(['a.json']);
  await symlink('/no/such/disk/b.json', home.path('dir/b.json'));
  await expect(writeFileAtomic(home.path('dir/b.json'), 'x')).rejects.toThrow('a link to /no/such/disk/b.json, which is not there');
  expect((await lstat(home.path('dir/b.json'))).isSymbolicLink()).toBe(true);
});

test('updates at once, from two processes, all count', async () => {
  await using home = await tempHome({ 'n.json': { n: 0 } });
  const script = `
    import { exclusively, readJson, writeJson } from '${new URL('json-file.ts', import.meta.url).href}';
    import { z } from 'zod';
    const [file, lock] = process.argv.slice(1);
    await Promise.all(Array.from({ length: 50 }, () =>
      exclusively(file, lock, async () => {
        const { n } = await readJson(file, z.object({ n: z.number() }), { n: 0 });
        await writeJson(file, { n: n + 1 }, { sync: false });
      })));`;
  // Three processes with 50 updates each make 150. An update reads n and writes n + 1, so without
  // a lock around both steps two of them could read the same n, and one would be lost.
  const children = [1, 2, 3].map(() =>
    spawn(process.execPath, ['--input-type=module', '-e', script, home.path('n.json'), home.path('n.lock')], { stdio: 'inherit' }),
  );
  const statuses = await Promise.all(children.map(async (child) => (await once(child, 'exit'))[0] as number));
  expect(statuses).toEqual([0, 0, 0]);
  expect(JSON.parse(await readFile(home.path('n.json'), 'utf8'))).toEqual({ n: 150 });
  expect(await readdir(home.root)).toEqual(['n.json']);
});

test('a failed change leaves the file and lets the next one through', async () => {
  await using home = await tempHome({ 'n.json': { n: 1 } });
  const update = (change: (current: { n: number }) => { n: number }) => updateJson(home.path('n.json'), counter, { n: 0 }, change);
  const failing = update(() => {
    throw new Error('no');
  });
  // Started before the first update is awaited, so it has to get through although the one ahead
  // fails. It gives 2 because n is still 1.
  const next = update(({ n }) => ({ n: n + 1 }));
  await expect(failing).rejects.toThrow('no');
  expect(await next).toEqual({ n: 2 });
});

test('a file is set aside under a free name, never over another', async () => {
  await using home = await tempHome();
  const kept: string[] = [];
  // The same name is set aside four times in quick succession, where names made from the time
  // alone could collide. Reading all four back shows that none replaced another.
  for (const content of ['1', '2', '3', '4']) {
    await writeFile(home.path('n.json'), content);
    kept.push(await setAside(home.path('n.json')));
  }
  expect(await Promise.all(kept.map((path) => readFile(path, 'utf8')))).toEqual(['1', '2', '3', '4']);
  await expect(setAside(home.path('n.json'))).rejects.toThrow('ENOENT');
  expect(await readdir(home.root)).toHaveLength(4);
});

test('a lock is exclusive, also in one process, and only a dead holder loses it', async () => {
  await using home = await tempHome();
  const directory = home.path('x.lock');
  const lock = await acquireDirectoryLock(directory, { who: 'test' });
  await expect(acquireDirectoryLock(directory)).rejects.toMatchObject({ owner: { pid: process.pid, details: { who: 'test' } } });
  // The lock is held all the while, so waiting 30 ms ends in an error and the callback's 1 is
  // never returned.
  await expect(withDirectoryLock(directory, async () => 1, { waitMs: 30 })).rejects.toThrow(DirectoryLockedError);
  await lock.release();
  // Releasing twice must be harmless.
  await lock.release();
  expect(await readdir(home.root)).toEqual([]);

  // The holder's process id was given to another process since: only its start time tells.
  await mkdir(directory);
  // The parent process runs as long as the test does, so by its id alone this holder would look
  // alive.
  await writeFile(home.path('x.lock', 'owner-0123456789abcdef.json'), JSON.stringify({ pid: process.ppid, startedAt: 12345 }));
  // A stray file must not keep the lock from being taken over nor, further down, its directory
  // from being removed: rmdir refuses one that isn't empty.
  await writeFile(home.path('x.lock', '.DS_Store'), 'of the Finder');
  // Five takers find the same dead holder at once. allSettled lets the refusals pass, an empty
  // "others" says that at most one has won, and next! fails below if none has.
  const taken = await Promise.allSettled([1, 2, 3, 4, 5].map(() => acquireDirectoryLock(directory)));
  const [next, ...others] = taken.filter(({ status }) => status === 'fulfilled') as PromiseFulfilledResult<DirectoryLock>[];
  expect(others).toEqual([]);
  await writeFile(home.path('x.lock', '.DS_Store'), 'of the Finder');
  await next!.value.release();
  expect(await readdir(home.root)).toEqual([]);
});

test('Windows may refuse to rename what a virus scanner looks at, for a moment', async () => {
  await using home = await tempHome({ a: 'old' });
  // pop takes the codes from the end: the first three renames fail with EBUSY, EACCES and EPERM,
  // and the fourth goes through. From then on each rename let through puts one EBUSY ahead of the
  // next.
  const script = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { renameSync } = fs;
    let refusals = ['EPERM', 'EACCES', 'EBUSY'];
    fs.renameSync = (...names) => {
      const code = refusals.pop();
      if (code) throw Object.assign(new Error(code), { code });
      refusals = ['EBUSY'];
      renameSync(...names);
    };
    syncBuiltinESMExports();
    const { writeFileAtomic } = await import('${new URL('atomic-file.ts', import.meta.url).href}');
    const { withDirectoryLock } = await import('${new URL('directory-lock.ts', import.meta.url).href}');
    process.chdir(process.argv[1]);
    await writeFileAtomic('a', 'new');
    await withDirectoryLock('a.lock', () => writeFileAtomic('b', 'new'));
    let asked = 0;
    console.log(await writeFileAtomic('a', 'newest', { onlyIf: () => ++asked === 1 }));`;
  const asWindows = new URL('../../../test/other-system.mjs', import.meta.url).href;
  // --import loads its module before the script runs, and the emptied NODE_OPTIONS keeps options
  // of the test run out of the child.
  const { stdout } = await promisify(execFile)(process.execPath, ['--import', asWindows, '--input-type=module', '-e', script, home.root], {
    env: { ...process.env, NODE_OPTIONS: '', AS_PLATFORM: 'win32' },
  });
  // onlyIf agrees only when first asked, and the last rename is refused once. So false takes a
  // condition that is asked again before the next attempt, and "a" keeps the text of the first
  // write.
  expect(stdout).toBe('false\n');
  expect(await readFile(home.path('a'), 'utf8')).toBe('new');
  expect(await readdir(home.root)).toEqual(['a', 'b']);
});

test('a log goes on below a line that a crash cut short', async () => {
  await using home = await tempHome({ 'log/a.jsonl': '{"n":1}\n{"n":' });
  const log = new JsonLinesWriter(home.path('log/a.jsonl'));
  await Promise.all([2, 3].map((n) => log.append({ n })));
  // "ü" takes two bytes in UTF-8, so the text has 600,000. Readers that go piece by piece must
  // join the line again without splitting a character.
  await log.append({ n: 4, text: 'ü'.repeat(300_000) });
  const bad: string[] = [];
  const numbers = [];
  for await (const value of readJsonLines(log.path, (line) => bad.push(line))) numbers.push((value as { n: number }).n);
  // The cut line is reported alone. Without a line break put behind it first, {"n":2} would run
  // into it and be lost as well.
  expect([numbers, bad]).toEqual([[1, 2, 3, 4], ['{"n":']]);
  const backwards = [];
  for await (const value of readJsonLinesBackwards(log.path)) backwards.push(value);
  expect(backwards).toEqual([{ n: 4, text: 'ü'.repeat(300_000) }, { n: 3 }, { n: 2 }, { n: 1 }]);
});

test('reading a long line takes no longer than reading many short ones', async () => {
  // 20 << 20 is 20,971,520 characters. A reader that searched all it holds again with each new
  // piece would need time that grows with the square of the length.
  await using home = await tempHome({ 'a.jsonl': `"${'x'.repeat(20 << 20)}"\n1\n` });
  const began = process.cpuUsage();
  const lengths = [];
  for await (const value of readJsonLines(home.path('a.jsonl'))) lengths.push(String(value).length);
  expect(lengths).toEqual([20 << 20, 1]);
  // cpuUsage counts microseconds, so the limit is five seconds of computing, whatever else the
  // machine is busy with.
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(5000);
});

test('a line that is longer than any of ours counts as none, and its neighbours are read', async () => {
  // The long text alone has 65 << 20, or 68,157,440, bytes. Neither direction may yield it, throw
  // or stop there.
  await using home = await tempHome({ 'a.jsonl': `1\n2\n"${'x'.repeat(65 << 20)}"\n3\n4\n` });
  const [forwards, backwards] = [[], []] as unknown[][];
  for await (const value of readJsonLines(home.path('a.jsonl'))) forwards?.push(value);
  for await (const value of readJsonLinesBackwards(home.path('a.jsonl'))) backwards?.push(value);
  expect([forwards, backwards]).toEqual([
    [1, 2, 3, 4],
    [4, 3, 2, 1],
  ]);
});

test('what replaces a log takes what came before it and nothing that comes after', async () => {
  await using home = await tempHome({ 'a.jsonl': '{"n":1}\n{"n":' });
  const log = new JsonLinesWriter(home.path('a.jsonl'), { sync: true });
  // Nothing is awaited in between, so the order of the calls decides: the old lines and {"n":2}
  // go, {"n":3} stays.
  await Promise.all([log.append({ n: 2 }), log.replace([{ n: 0 }]), log.append({ n: 3 })]);
  expect(await readFile(log.path, 'utf8')).toBe('{"n":0}\n{"n":3}\n');
  // Replacing with no entries leaves an empty file, without a lone line break.
  await Promise.all([log.append({ n: 4 }), log.replace([])]);
  expect(await readFile(log.path, 'utf8')).toBe('');
});
