/*
 * Checks the rules for a catalogue without network or disk. A valid catalogue for this machine
 * serves as the base, and each refused case changes a few fields of it and expects one exact
 * message. Further tests cover how the address is chosen from the environment and how a required
 * glibc version is compared with the one found.
 */
import { expect, test } from 'vitest';
import { brokerPackCatalogFileName, resolveCatalogUrl, validateCatalog, type BrokerPackAsset } from './pack-catalog.ts';
import { assertBrokerPackRequirements } from './requirements.ts';

/**
 * Validation compares with the running process, so fixed values would fail on other machines.
 */
const { platform, arch } = process;
const asset: BrokerPackAsset = {
  engine: 'ccxt',
  version: '1.0.0',
  apiVersion: 1,
  file: 'pack.tgz',
  sha256: 'a'.repeat(64),
  size: 1,
  entry: 'index.js',
};
const catalog = { schemaVersion: 1, brivoraVersion: '1.0.0', platform, arch, packs: [asset] };
const incompatible = `Broker-pack catalog is incompatible with Brivora 1.0.0 on ${platform}-${arch}`;

// Some rows carry two faults to pin the order of the checks: version 0.9 with API 2 is reported
// for its version, and API 2 with size 0 for its API. The larger size is 536,870,913, one byte
// over 512 MiB.
test.for<[unknown, string]>([
  [null, incompatible],
  [{ ...catalog, schemaVersion: 2 }, incompatible],
  [{ ...catalog, brivoraVersion: '1.0.1' }, incompatible],
  [{ ...catalog, platform: 'sun' }, incompatible],
  [{ ...catalog, arch: 'vax' }, incompatible],
  [{ ...catalog, packs: {} }, incompatible],
  [{ ...catalog, packs: [asset, asset] }, 'Duplicate broker-pack engine'],
  [{ ...catalog, packs: [null] }, 'Invalid broker-pack engine'],
  ...(
    [
      [{ engine: 'mock', file: '' }, 'Invalid broker-pack engine'],
      [{ version: '0.9', apiVersion: 2 }, 'Broker-pack asset targets Brivora 0.9; expected 1.0.0'],
      [{ apiVersion: 2, size: 0 }, 'Broker-pack API 2 is unsupported'],
      [{ file: 'a/b' }, 'Invalid broker-pack asset name'],
      [{ sha256: 'A'.repeat(64) }, 'Invalid broker-pack checksum'],
      [{ size: 0 }, 'Invalid broker-pack size'],
      [{ size: 2 ** 29 + 1 }, 'Invalid broker-pack size'],
      [{ entry: '/index.js' }, 'Invalid broker-pack entry'],
      [{ entry: 'a/../../index.js' }, 'Invalid broker-pack entry'],
      [{ entry: '' }, 'Invalid broker-pack entry'],
    ] as const
  ).map(([fields, message]): [unknown, string] => [{ ...catalog, packs: [{ ...asset, ...fields }] }, message]),
])('%j is refused', ([value, message]) => {
  // Given an Error, `toThrow` compares the whole message; a string would match any part of it.
  expect(() => validateCatalog(value, '1.0.0')).toThrow(new Error(message));
});

const url = (env: NodeJS.ProcessEnv) => resolveCatalogUrl({ env, version: '1.0.0', downloadHost: 'https://host' });

test('a catalogue is found where the environment says', () => {
  expect(validateCatalog(catalog, '1.0.0')).toEqual(catalog);
  // The space and the β each become a hyphen, and a third one joins the platform; the dot stays.
  expect(brokerPackCatalogFileName('1.0 β', 'linux', 'x64')).toBe('Brivora-Broker-Packs-1.0---linux-x64.json');
  const file = brokerPackCatalogFileName('1.0.0', platform, arch);
  // A blank base address counts as none, so the download host is used.
  expect(url({ BRIVORA_BROKER_PACK_BASE_URL: ' ' })).toBe(`https://host/${file}`);
  expect(url({ BRIVORA_BROKER_PACK_BASE_URL: 'https://own/x/ ' })).toBe(`https://own/x/${file}`);
  // The full catalogue address wins over the base and is taken as it is, with no file name added.
  expect(url({ BRIVORA_BROKER_PACK_BASE_URL: 'https://own', BRIVORA_BROKER_PACK_CATALOG_URL: 'https://a/b' })).toBe('https://a/b');
});

const needing = (minVersion: string) => ({ ...asset, requirements: { libc: { minVersion } } });

// Parts are compared as numbers: 2.17 is below 2.28, while 3 is above it without a minor part. An
// undefined third field means the pack is accepted.
test.for([
  ['linux', '2.31', undefined],
  ['linux', '2.28', undefined],
  ['linux', '2.28.1', undefined],
  ['linux', '3', undefined],
  ['linux', '2.17', '2.17'],
  ['linux', undefined, 'an unknown libc'],
  ['darwin', undefined, 'darwin (no glibc runtime)'],
] as const)('a pack for glibc 2.28 on %s with %s', ([system, glibc, found]) => {
  // The system is passed in as a function, so the darwin row runs on Linux too.
  const check = () => assertBrokerPackRequirements(needing('2.28'), () => ({ platform: system, glibc }));
  if (found === undefined) check();
  else expect(check).toThrow(new Error(`ccxt requires glibc 2.28+; this system reports ${found}`));
});

test.runIf(platform === 'linux')('this machine tells its own C library', () => {
  // No system has glibc 999, so the check must fail, and its message reveals what was read from
  // this machine.
  expect(() => assertBrokerPackRequirements(needing('999'))).toThrow(/this system reports (\d+\.\d+|an unknown libc)$/);
});
