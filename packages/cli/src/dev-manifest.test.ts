import { createServer } from 'node:http';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { fetchDevManifestDocument, requireDevManifestDocument } from './dev-manifest.ts';
import type { InstallSource } from './install-record.ts';
import { resolveDevInstallExpectation } from './remote-install.ts';
import { normalizeRemotePlatform } from './remote-probe.ts';

const target = (platform: string, arch: string, change = {}) => ({
  platform,
  arch,
  archive: `brivora-cli-dev-${platform}-${arch}.tar.gz`,
  sha256: (platform === 'linux' ? 'a' : 'b').repeat(64),
  contentIdentity: (arch === 'x64' ? 'a' : 'b').repeat(16),
  ...change,
});
const targets = ['linux', 'darwin'].flatMap((platform) => [target(platform, 'x64'), target(platform, 'arm64')]);
const windows = [target('win32', 'x64'), target('win32', 'arm64')];
const installer = { url: 'https://x.example/i.sh', versionedUrl: 'https://x.example/1/i.sh', sha256: 'c'.repeat(64) };
const manifest = {
  schemaVersion: 1,
  channel: 'dev',
  repository: 'Corvask/Brivora',
  version: '1.2.3-dev.4',
  commit: '0123456789abcdef',
  targets,
  installer,
};

test.for([
  [{ additionalTargets: windows, extra: 1 }, null],
  [{ additionalTargets: [] }, null],
  [{ version: '1.2' }, 'dev manifest is invalid'],
  [{ commit: 'ABCDEF0' }, 'dev manifest is invalid'],
  [{ targets: [...targets, ...windows] }, 'dev manifest is invalid'],
  [{ additionalTargets: windows.slice(1) }, 'dev manifest has an incomplete additional target set'],
  [{ targets: [...targets.slice(1), targets[1]] }, 'dev manifest contains an invalid linux-arm64 target'],
  [{ targets: [target('linux', 'x64', { archive: 'x' }), ...targets.slice(1)] }, 'dev manifest contains an invalid linux-x64 target'],
  [{ targets: [...targets.slice(1), windows[0]] }, 'dev manifest target fields do not match their platform groups'],
  [{ installer: { ...installer, url: 'ftp://x.example/i.sh' } }, 'dev manifest does not contain a valid CLI installer'],
  [{ windowsInstaller: {} }, 'Windows dev manifest does not contain a valid CLI installer'],
] as const)('%j', ([change, message]) => {
  const read = () => requireDevManifestDocument({ ...manifest, ...change });
  if (message === null) expect(read()).toMatchObject({ version: manifest.version, installer });
  else expect(read).toThrow(message);
});

test('only the newest development build manages other machines, and gives them the archive made for them', async () => {
  await using server = createServer((request, response) => {
    response.statusCode = request.url === '/dev.json' ? 200 : 404;
    response.end(JSON.stringify(manifest));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
  await expect(fetchDevManifestDocument(address, 5000)).rejects.toThrow('dev manifest returned HTTP 404');

  const { platform, arch, sha256, contentIdentity } = target('darwin', 'arm64');
  const own = {
    schemaVersion: 3,
    repository: 'Corvask/Brivora',
    cliVersion: manifest.version,
    selector: { kind: 'branch', value: 'dev' },
    installerUrl: installer.url,
    updateChannel: 'development',
    method: 'direct',
    artifact: { platform, arch, sha256 },
    installedAt: '2026-01-01',
  } satisfies InstallSource;
  const expectation = (installSource: InstallSource, kernel = 'Linux', path = '/dev.json') =>
    resolveDevInstallExpectation({ installSource, contentIdentity }, normalizeRemotePlatform(kernel, 'x86_64'), {
      BRIVORA_REMOTE_TEST_DEV_MANIFEST_URL: `${address}${path}`,
    });
  const { archive: _, ...expected } = target('linux', 'x64');
  expect(await expectation(own)).toEqual({
    expectedRemoteTarget: expected,
    expectedInstallerSha256: installer.sha256,
    devCommit: manifest.commit,
    devBlocker: '',
  });
  expect((await expectation({ ...own, cliVersion: '1.2.3-dev.3' })).devBlocker).toContain('not the latest dev build (0123456789ab).');
  expect((await expectation(own, 'FreeBSD')).devBlocker).toContain('does not contain exactly one unsupported-x64 target');
  expect((await expectation(own, 'Linux', '/')).devBlocker).toBe(
    'Could not verify the latest dev CLI artifact: dev manifest returned HTTP 404',
  );
  expect(await expectation({ ...own, updateChannel: 'pinned' }, 'Linux', '/')).toMatchObject({
    devBlocker: '',
    expectedRemoteTarget: null,
  });
});
