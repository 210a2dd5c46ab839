import { mkdir, rename, symlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { resolveActiveBrokerPack } from './resolve-pack.ts';

const root = 'runtime/broker-packs/ccxt';
const release = `${root}/releases/1.0.0-ab`;
const pointer = { schemaVersion: 1, engine: 'ccxt', release: '1.0.0-ab', activatedAt: '2030-01-01T00:00:00.000Z' };
const manifest = {
  schemaVersion: 1,
  apiVersion: 1,
  engine: 'ccxt',
  version: '1.0.0',
  entry: 'dist/index.js',
  contentId: 'ab',
  installedAt: '2030-01-01T00:00:00.000Z',
  sourceUrl: 'https://example.com/pack.tgz',
};
const files = {
  [`${root}/active.json`]: pointer,
  [`${release}/broker-pack.json`]: manifest,
  [`${release}/package.json`]: { name: '@corvask/uta-broker-ccxt', version: '1.0.0' },
  [`${release}/dist/index.js`]: 'export {};',
};

test('an installed pack gives the module to load; without a pointer there is none', async () => {
  await using home = await tempHome(files);
  const found = await resolveActiveBrokerPack('ccxt', home.root);
  expect(found).toEqual({ root: home.path(release), entry: home.path(release, 'dist/index.js'), manifest, pointer });
  expect(await resolveActiveBrokerPack('alpaca', home.root)).toBeUndefined();
});

test.for<[string, string, unknown, string]>([
  ['a pointer that is not JSON', 'active.json', '{', 'active.json cannot be used'],
  ['a pointer that is no record', 'active.json', null, 'Invalid active broker-pack pointer for ccxt'],
  ['a pointer of another engine', 'active.json', { ...pointer, engine: 'ibkr' }, 'Broker-pack pointer mismatch for ccxt'],
  ['a newer pointer', 'active.json', { ...pointer, schemaVersion: 2 }, 'Broker-pack pointer mismatch for ccxt'],
  ['a release with a slash', 'active.json', { ...pointer, release: 'a/b' }, 'Invalid broker-pack release id for ccxt'],
  ['a release above', 'active.json', { ...pointer, release: '..' }, 'Broker-pack release escapes its allowed directory'],
  ['a release that is not there', 'active.json', { ...pointer, release: 'gone' }, 'ENOENT'],
  ['a pointer without a time', 'active.json', { ...pointer, activatedAt: 5 }, 'Invalid broker-pack activation time for ccxt'],
  ['a manifest of another engine', 'broker-pack.json', { ...manifest, engine: 'x' }, 'ccxt is incompatible with this Brivora runtime'],
  ['a manifest without content id', 'broker-pack.json', { ...manifest, contentId: '' }, 'ccxt has invalid contentId'],
  ['an entry above the release', 'broker-pack.json', { ...manifest, entry: '../../x.js' }, 'Broker-pack entry escapes'],
  ['an entry that is not there', 'broker-pack.json', { ...manifest, entry: 'gone.js' }, 'ENOENT'],
  ['a package of another version', 'package.json', { name: '@corvask/uta-broker-ccxt', version: '2' }, 'has an invalid package identity'],
])('%s is a failure', async ([, name, content, message]) => {
  const path = name === 'active.json' ? `${root}/${name}` : `${release}/${name}`;
  await using home = await tempHome({ ...files, [path]: content });
  await expect(resolveActiveBrokerPack('ccxt', home.root)).rejects.toThrow(message);
});

test.for([
  [2, 2],
  ['1', -1],
] as const)('a pack for API %o says so', async ([apiVersion, installedApiVersion]) => {
  await using home = await tempHome({ ...files, [`${release}/broker-pack.json`]: { ...manifest, apiVersion } });
  await expect(resolveActiveBrokerPack('ccxt', home.root)).rejects.toMatchObject({
    code: 'BROKER_PACK_API_VERSION_MISMATCH',
    engine: 'ccxt',
    installedApiVersion,
    installedVersion: '1.0.0',
    message: `Installed broker pack ccxt uses API ${installedApiVersion}; this Brivora runtime requires API 1`,
  });
});

test.for([
  ['release', release],
  ['manifest', `${release}/broker-pack.json`],
  ['package', `${release}/package.json`],
  ['entry', `${release}/dist/index.js`],
] as const)('a link in place of the %s leads nowhere', async ([label, path]) => {
  await using home = await tempHome(files);
  const outside = home.path('outside', path);
  await mkdir(dirname(outside), { recursive: true });
  await rename(home.path(path), outside);
  await symlink(outside, home.path(path));
  await expect(resolveActiveBrokerPack('ccxt', home.root)).rejects.toThrow(`Broker-pack ${label} escapes its allowed directory`);
});
