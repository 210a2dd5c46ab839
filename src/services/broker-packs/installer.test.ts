/*
 * Installs real archives from a local host into temporary homes and judges the result by what a
 * fresh engine loader gets out of them. Most tests start from `homeWithPack`, where 'first' is
 * already installed, so a failed install can be told from a harmless one: the old pack must still
 * load and the directory must look as before. The rest covers damaged releases, the install lock,
 * the limits of a download and where a catalogue may come from.
 */
import { mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { acquireDirectoryLock } from '@corvask/base/directory-lock.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { create } from 'tar';
import { expect, test } from 'vitest';
import { packHost } from '#test/pack-host.ts';
import { brokerEngineLoader } from '#uta/domain/trading/brokers/engine-loader.ts';
import { installBrokerPack } from './installer.ts';
import { getBrokerPackLocalStatus } from './pack-status.ts';
import { downloadArchive } from './published-file.ts';
import { rootsIn } from '#test/roots.ts';

const root = 'runtime/broker-packs/ccxt';

/** A home beside a host that published one pack, which is installed. */
async function homeWithPack() {
  // Not `await using`: the host has to outlive this function, and the returned object disposes of
  // it.
  const host = await packHost();
  await host.publish('ccxt', 'first');
  const home = await tempHome();
  const { env, version } = host;
  // The options come last and replace whole fields, so a test that passes `env` drops the host's
  // catalogue address with it.
  const install = (options = {}) => installBrokerPack('ccxt', { ...rootsIn(home.root), env, version, ...options });
  await install();
  return {
    ...home,
    host,
    install,
    status: (options = {}) => getBrokerPackLocalStatus('ccxt', { ...rootsIn(home.root), env, version, ...options }),
    /** What the trading service would load at its next start. */
    async load(): Promise<unknown> {
      // Each call makes a new loader, so a pack replaced since the last call is seen as it would
      // be after a restart.
      const engine = await brokerEngineLoader({ ...rootsIn(home.root), resourcesHome: home.root, env: {} })('ccxt');
      return engine.createBroker({ id: '', label: '', brokerConfig: {} });
    },
    releases: () => readdir(home.path(root, 'releases')),
    // One `await using` in a test thus clears away both the host and the directory.
    async [Symbol.asyncDispose]() {
      await host[Symbol.asyncDispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

test('a pack is installed, kept when nothing is new, and replaced by the next', async () => {
  await using home = await homeWithPack();
  expect(await home.load()).toBe('first');
  const [first = ''] = await home.releases();
  // The version, then the first 16 hex digits of the archive's digest: the same archive gets the
  // same name, and a new one of the same version gets another.
  expect(first).toMatch(/^1\.0\.0-[0-9a-f]{16}$/);

  expect(await home.install()).toEqual({ engine: 'ccxt', installed: true, source: 'downloaded', version: '1.0.0', updateAvailable: false });
  expect(await home.releases()).toEqual([first]);

  await home.host.publish('ccxt', 'second');
  await home.install();
  expect(await home.load()).toBe('second');
  // The replaced release stays on disk; only the pointer moves on.
  expect(await home.releases()).toContain(first);
  // Neither the staging directory nor the lock may outlast an install.
  expect((await readdir(home.path(root))).toSorted()).toEqual(['active.json', 'releases']);
});

test.for([
  ['lost its code', 'index.js', ''],
  ['lost its manifest', 'broker-pack.json', '{}'],
] as const)('a release that %s is repaired beside itself', async ([, file, content]) => {
  await using home = await homeWithPack();
  const [damaged = ''] = await home.releases();
  await writeFile(home.path(root, 'releases', damaged, file), content);
  await home.install();
  expect(await home.load()).toBe('first');
  // A further install has to accept the repaired copy. If it did not, a second `-repair-`
  // directory would turn up in the list below.
  await home.install();
  expect(await home.releases()).toEqual([damaged, expect.stringMatching(`^${damaged}-repair-`)]);
  // The damaged release keeps its content, since a repair writes beside it and not into it.
  expect(await readFile(home.path(root, 'releases', damaged, file), 'utf8')).toBe(content);
});

const identity = { name: '@corvask/uta-broker-ccxt', version: '1.0.0' };
/**
 * Builds a gzipped pack from `files`, with symbolic links by name and target, and with extra
 * member names that may lead out of the pack. `ROOT` in such a name becomes the temporary
 * directory, which gives an absolute path to a file that exists.
 */
const archive = async (files: Record<string, unknown>, links: Record<string, string> = {}, names: string[] = []) => {
  await using source = await tempHome({ 'pack/index.js': '', 'outside.js': 'leaked', ...files });
  for (const [name, target] of Object.entries(links)) await symlink(target, source.path('pack', name));
  const members = [...(await readdir(source.path('pack'))), ...names.map((name) => name.replace('ROOT', source.root))];
  // `preservePaths` keeps absolute names absolute; otherwise tar would strip the leading slash and
  // the case would test nothing. The `await` matters too: without it the source directory would be
  // removed while the stream still reads it.
  return await buffer(create({ gzip: true, cwd: source.path('pack'), preservePaths: true }, members));
};

// Each row spoils the catalogue entry, the archive or both, and names a part of the expected
// message. The rows run concurrently, which works because each one has its own host and home.
test.concurrent.for<[string, { change?: Record<string, unknown>; archive?: () => Promise<Buffer> }, string]>([
  ['another digest', { change: { sha256: 'a'.repeat(64) } }, 'checksum mismatch: expected aaaa'],
  ['a larger archive', { change: { size: 300 } }, 'size mismatch: expected 300, got'],
  ['a much larger archive', { archive: async () => Buffer.alloc(2000), change: { size: 10 } }, 'larger than published metadata'],
  ['a smaller archive', { change: { size: 100_000 } }, 'size mismatch: expected 100000, got'],
  ['no archive', { change: { file: '..' } }, 'Broker-pack download failed: HTTP 404'],
  ['an archive that is none', { archive: async () => Buffer.from('text') }, 'TAR_BAD_ARCHIVE'],
  ['the pack of another engine', { archive: () => archive({ 'pack/package.json': { ...identity, name: 'x' } }) }, 'name mismatch for ccxt'],
  ['another version', { archive: () => archive({ 'pack/package.json': { ...identity, version: '2' } }) }, 'version mismatch for ccxt'],
  ['no code', { archive: () => archive({ 'pack/package.json': identity }), change: { entry: 'gone.js' } }, 'ENOENT'],
  [
    'a link outwards',
    { archive: () => archive({ 'pack/package.json': identity }, { 'x.js': '../../../../outside.js' }) },
    'linkpath escapes',
  ],
  ['an absolute link', { archive: () => archive({ 'pack/package.json': identity }, { 'x.js': '/etc/hostname' }) }, 'absolute linkpath'],
  ['a file above', { archive: () => archive({ 'pack/package.json': identity }, {}, ['../outside.js']) }, "path contains '..'"],
  ['an absolute file', { archive: () => archive({ 'pack/package.json': identity }, {}, ['ROOT/outside.js']) }, 'absolute'],
  ['a code file that is the pack itself', { change: { entry: '.' } }, 'Broker-pack entry escapes the extracted package for ccxt'],
])('%s changes nothing', async ([, { archive: other, change }, message]) => {
  await using home = await homeWithPack();
  const before = await readdir(home.root, { recursive: true });
  // The archive goes first and the catalogue fields second, so in a row with both, such as 2000
  // bytes declared as 10, the spoilt field is the one that stands.
  if (other !== undefined) await home.host.replaceArchive('ccxt', await other());
  if (change !== undefined) await home.host.changeCatalog('ccxt', change);
  await expect(home.install()).rejects.toThrow(message);
  // Compares names through the whole tree, so a leftover staging directory, lock or release fails
  // the test. The load after it shows that the active pack still works.
  expect(await readdir(home.root, { recursive: true })).toEqual(before);
  expect(await home.load()).toBe('first');
});

test('one install of an engine runs at a time, and a holder that is gone blocks nobody', async () => {
  await using home = await homeWithPack();
  const lock = home.path(root, '.install.lock');
  const held = await acquireDirectoryLock(lock);
  await expect(home.install()).rejects.toThrow('Another ccxt broker-pack install is already running');
  await held.release();
  // After a restart in a container the new process has the id of the one that died. The second name is of earlier releases.
  for (const name of ['owner-0123456789abcdef.json', 'owner.json']) {
    // Without `recursive` this throws if the directory exists, so each round also shows that the
    // lock before it was removed.
    await mkdir(lock);
    // The recorded process id is that of this running test. That the install still goes through
    // shows that a living id alone does not hold the lock.
    await writeFile(join(lock, name), JSON.stringify({ pid: process.pid, startedAt: 12345 }));
    await home.install();
  }
});

test('a download ends with the first byte too many, and when it takes too long', async () => {
  await using home = await tempHome();
  const closed = Promise.withResolvers<void>();
  await using endless = await httpPeer((_, response) => {
    // About 1000 bytes a millisecond, without an end: the reader has to be the one who stops.
    const timer = setInterval(() => response.write(Buffer.alloc(1000)), 1);
    response.on('close', () => (clearInterval(timer), closed.resolve()));
  });
  // Four chunks make 4000 bytes and fit; the fifth would make 5000 and passes the limit of 4500.
  await expect(downloadArchive(endless.url, home.path('a'), 4500, 10_000)).rejects.toThrow('size mismatch: expected 4500, got');
  // Settles only when the connection closes, so a download that failed but went on receiving would
  // leave the test hanging here.
  await closed.promise;
  expect((await stat(home.path('a'))).size).toBeLessThanOrEqual(4500);
  // In 50 ms some 50,000 bytes can arrive, far from the limit of 1e9, so it is the time that ends
  // this one.
  await expect(downloadArchive(endless.url, home.path('b'), 1e9, 50)).rejects.toThrow('Broker-pack download took longer than 0.05 s');
});

test('a catalogue comes from the owner by a safe way, or with the application, never from the download host', async () => {
  await using home = await homeWithPack();
  const { host, install, status } = home;
  // Sends every request on to a plain http address, to show that the rule holds for the target of
  // a redirect as well as for the address given.
  await using elsewhere = await httpPeer(({ url }, response) =>
    response.writeHead(302, { location: `http://corvask.example${url}` }).end(),
  );
  const from = (url: string) => install({ env: { BRIVORA_BROKER_PACK_CATALOG_URL: url } });
  await expect(from('http://corvask.example/x.json')).rejects.toThrow('over https only, not from http://corvask.example');
  await expect(from(`${elsewhere.url}/x.json`)).rejects.toThrow('over https only, not from http://corvask.example');
  // With no address in the environment and no catalogue shipped, only the download host is left,
  // and its catalogue is refused.
  await expect(install({ env: {}, downloadHost: host.url })).rejects.toThrow('is not signed yet');

  const commit = 'c'.repeat(40);
  await using resources = await tempHome();
  const shipped = { env: { BRIVORA_APP_HOME: resources.root }, downloadHost: host.url };
  // Writes the catalogue as the application would carry it. `fields` can replace the outer commit
  // but leaves `sourceCommit` alone, which lets the two disagree further down.
  const ship = async (fields = {}) =>
    writeJson(resources.path('broker-pack-source.json'), {
      schemaVersion: 1,
      commit,
      catalog: { ...(await host.readCatalog()), sourceCommit: commit },
      ...fields,
    });
  await ship();
  expect(await status(shipped)).toMatchObject({ source: 'downloaded', updateAvailable: false });
  await host.publish('ccxt', 'second');
  // Publishing alone changes nothing for this home: the update shows only once the shipped file
  // names the new archive.
  await ship();
  expect(await status(shipped)).toMatchObject({ source: 'downloaded', updateAvailable: true });
  await install(shipped);
  expect([await home.load(), await status(shipped)]).toMatchObject(['second', { updateAvailable: false }]);
  // The archive comes from the download host, under the commit that the shipped file names.
  expect(host.requests.at(-1)).toMatch(`/cli/dev/releases/${commit}/Brivora-Broker-Pack-ccxt-1.0.0`);

  await ship({ commit: 'd'.repeat(40) });
  await expect(install(shipped)).rejects.toThrow('Invalid bundled broker-pack source');
  const reason = 'Cannot check broker-pack update: Invalid bundled broker-pack source';
  // The same fault that makes an install throw becomes a `reason` here, and the installed pack is
  // still reported.
  expect(await status(shipped)).toEqual({ engine: 'ccxt', installed: true, source: 'downloaded', version: '1.0.0', reason });
});
