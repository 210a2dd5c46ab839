import { compareVersions } from '@corvask/base/version-order.ts';
import { expect, test } from 'vitest';
import { createReleaseFeed } from './release-feed.ts';
import { getVersionInfo, resolveUpdateContext } from './version-info.ts';

test.for([
  ['1.10.0', '1.9.9'],
  ['1.2.3', '1.2.3-beta.9'],
  ['1.2.3-beta.10', '1.2.3-beta.2'],
  ['1.2.3-beta.1', '1.2.3-beta'],
  ['1.2.3-alpha', '1.2.3-1'],
] as const)('%s is newer than %s', ([newer, older]) => {
  expect(compareVersions(newer, older)).toBeGreaterThan(0);
  expect(compareVersions(older, newer)).toBeLessThan(0);
  expect(compareVersions(`v${newer}`, newer)).toBe(0);
});

const source = {
  schemaVersion: 1,
  repository: 'Corvask/Brivora',
  cliVersion: '1.0.0',
  selector: { kind: 'branch', value: 'master' },
  installerUrl: 'https://elsewhere.example/install.sh',
};
const invalid = 'Installed Brivora update metadata is invalid';

test.for<[env: Record<string, string>, record: unknown, expected: [channel: string, authority: string, error: string | null]]>([
  [{ BRIVORA_RUNTIME_PROFILE: ' ', BRIVORA_LAUNCHER: 'desktop', BRIVORA_INSTALL_SOURCE: 'x' }, source, ['dev', 'source', null]],
  [{ BRIVORA_RUNTIME_PROFILE: 'desktop-packaged' }, undefined, ['beta', 'desktop', null]],
  [{ BRIVORA_RUNTIME_PROFILE: 'docker', BRIVORA_INSTALL_SOURCE: 'x' }, {}, ['custom', 'service', invalid]],
  [{}, undefined, ['beta', 'source', null]],
  [{ BRIVORA_INSTALL_SOURCE: 'x' }, source, ['custom', 'none', null]],
  [{ BRIVORA_INSTALL_SOURCE: 'x' }, { ...source, selector: { kind: 'version', value: '1.0.0' } }, ['pinned', 'none', null]],
  [{ BRIVORA_INSTALL_SOURCE: 'x' }, { ...source, schemaVersion: 2, updateChannel: 'development' }, ['dev', 'cli', null]],
  [{ BRIVORA_INSTALL_SOURCE: 'x' }, { ...source, schemaVersion: 2, updateChannel: 'stable' }, ['stable', 'cli', null]],
  [{ BRIVORA_INSTALL_SOURCE: 'x' }, { ...source, schemaVersion: 3, updateChannel: 'stable' }, ['custom', 'none', invalid]],
  [{ BRIVORA_INSTALL_SOURCE: 'x' }, { ...source, selector: { kind: 'branch', value: 'a/../b' } }, ['custom', 'none', invalid]],
])('updates under %o with %o', async ([env, record, [channel, authority, error]]) => {
  const read = () => JSON.stringify(record);
  expect(resolveUpdateContext(env, read, '2.0.0-Beta.3')).toEqual({ channel, authority, error });
});

const manifest = { channel: 'stable', version: '99.0.0', releaseNotesUrl: 'https://notes.example/99', publishedAt: '2026-01-31T08:05:09Z' };

test.for<[status: number, body: unknown, latest: string | null, error: string | null]>([
  [200, manifest, '99.0.0', null],
  [200, { ...manifest, version: '99.0.0-beta.1' }, null, 'stable release manifest advertises out-of-channel version 99.0.0-beta.1'],
  [200, { ...manifest, channel: 'beta' }, null, 'stable release manifest declares channel beta'],
  [200, [], null, 'stable release manifest is not an object'],
  [404, {}, null, 'Brivora stable manifest 404 Not Found'],
])('release feed answers %i %o', async ([status, body, latest, error]) => {
  let asked = 0;
  let now = 0;
  const request = async () => {
    asked += 1;
    return Response.json(body, { status, statusText: 'Not Found' });
  };
  const options = { env: {}, feed: createReleaseFeed({ request, clock: { elapsed: () => now } }) };
  expect(await getVersionInfo({ ...options, currentOnly: true })).toMatchObject({ latest: null, hasUpdate: false, error: null });
  expect(asked).toBe(0);

  const answer = { latest, hasUpdate: latest !== null, error };
  expect(await getVersionInfo(options)).toMatchObject(answer);
  now = 5 * 60_000; // an error is old by now, an answer is not
  expect(await getVersionInfo(options)).toMatchObject(answer);
  expect(asked).toBe(latest === null ? 2 : 1);
  await getVersionInfo({ ...options, force: true });
  expect(asked).toBe(latest === null ? 3 : 2);
});
