/*
 * Covers the two decisions made before an updater is set up: which channel a version follows on a
 * platform, and whether the application can update at all.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { channelForVersion, resolveAutoUpdateCapability } from './auto-update-policy.ts';

// The channel is the prerelease part up to its first dot. A hyphen belongs to it: `beta.1` gives
// `beta`, but `rc-2` stays whole.
test.for([
  ['2.0.0', 'linux', 'x64', 'latest'],
  ['2.1.0-beta.1', 'win32', 'x64', 'beta'],
  ['1.4.0-rc-2', 'darwin', 'arm64', 'rc-2'],
  ['2.0.0', 'darwin', 'x64', 'latest-intel'],
  ['2.1.0-beta.1', 'darwin', 'x64', 'beta-intel'],
] as const)('%s on %s %s follows %s', ([version, platform, arch, channel]) => {
  expect(channelForVersion(version, platform, arch)).toBe(channel);
});

test('only an installed application that knows its feed updates itself', async () => {
  // The file is empty because its presence alone is looked at.
  await using home = await tempHome({ 'with/app-update.yml': '' });
  const configPath = home.path('with/app-update.yml');
  // The metadata exists here, yet an unpackaged application is turned down before the path is even
  // built.
  expect(resolveAutoUpdateCapability(false, home.path('with'))).toEqual({ enabled: false, reason: 'not-packaged', configPath: null });
  expect(resolveAutoUpdateCapability(true, home.path('with'))).toEqual({ enabled: true, configPath });
  expect(resolveAutoUpdateCapability(true, home.path('without'))).toEqual({
    enabled: false,
    reason: 'missing-config',
    configPath: home.path('without/app-update.yml'),
  });
});
