import { expect, test } from 'vitest';
import type { InstallSource } from './install-record.ts';
import { runningRuntimeMatchesPlan } from './release-matching.ts';
import type { InstallFacts } from './remote-install.ts';
import { parseRemoteArgs } from './remote-options.ts';
import { createRemotePlan, formatRemotePlan } from './remote-plan.ts';
import type { RemoteProbe, RemoteStatus } from './remote-probe.ts';

const release = {
  schemaVersion: 3,
  repository: 'Corvask/Brivora',
  cliVersion: '1.2.3',
  selector: { kind: 'version', value: 'v1.2.3' },
  installerUrl: 'https://download.example/install.sh',
  updateChannel: 'pinned',
  method: 'direct',
  artifact: { platform: 'linux', arch: 'x64', sha256: 'a'.repeat(64) },
  installedAt: '2026-01-01T00:00:00Z',
} satisfies InstallSource;
const identity = '0123456789abcdef';
const facts: InstallFacts = {
  installSource: release,
  contentIdentity: identity,
  expectedRemoteTarget: null,
  expectedInstallerSha256: null,
  devCommit: null,
  devBlocker: '',
  installBaseUrl: '',
  repositoryUrl: 'https://git.example/Brivora.git',
};
const dev = { ...release, updateChannel: 'development' } as const;
const devTarget = { platform: 'linux', arch: 'x64', sha256: release.artifact.sha256, contentIdentity: identity } as const;

const empty: RemoteProbe = {
  platform: { os: 'linux', architecture: 'x86_64', label: 'Linux x86_64' },
  shellHome: '/root',
  managedRuntime: null,
  hasCurl: true,
  interpreterVersion: null,
  sourceCheckoutState: null,
  sourceArtifactsReady: null,
  runtimeBuildToolsMissing: [],
  cliPath: null,
  cliVersion: null,
  cliContentIdentity: null,
  installSource: null,
  cliCompatible: false,
  status: null,
};
const status: RemoteStatus = {
  class: 'running',
  home: '/far',
  endpoints: { web: 'http://127.0.0.1:47444' },
  owner: { surface: 'cli-server', pid: 7, instanceId: 'x', startedAt: '2026-01-01T00:00:00Z' },
  provider: { kind: 'native', root: '/opt/brivora/share/brivora', contentIdentity: identity },
  capabilities: ['runtime.stop'],
};
const same: RemoteProbe = {
  ...empty,
  cliPath: '/opt/brivora/bin/brivora',
  cliVersion: '1.2.3',
  cliContentIdentity: identity,
  installSource: release,
  cliCompatible: true,
  managedRuntime: { path: '/opt/brivora', contentIdentity: identity },
  status,
};
const older: RemoteProbe = { ...same, cliVersion: '1.2.2', installSource: { ...release, cliVersion: '1.2.2' } };
const newer: RemoteProbe = { ...same, cliVersion: '1.10.0', installSource: { ...release, cliVersion: '1.10.0' } };
const checkout: RemoteStatus = { ...status, provider: { kind: 'source', root: '/srv/app' } };
const stopped: RemoteStatus = { ...status, class: 'absent', owner: null, endpoints: {} };
const source = { interpreterVersion: 'v24.1.0', sourceCheckoutState: 'absent', runtimeBuildToolsMissing: [] } as const;

const planOf = (line: string, probe: Partial<RemoteProbe>, given: Partial<InstallFacts> = {}) =>
  createRemotePlan(parseRemoteArgs(['far', ...line.split(' ').filter(Boolean)]), { ...empty, ...probe }, { ...facts, ...given });

const install = 'install remote Brivora CLI';
const update = 'update remote Brivora CLI';
const start = 'start remote Brivora Server';
test.for([
  ['an empty machine', '', empty, [install, start], 'start'],
  ['the same release, running', '', same, [], 'reuse'],
  ['the same release, stopped', '', { ...same, status: stopped }, [start], 'start'],
  ['an older release, running', '', older, [update, expect.stringMatching(/^restart remote Brivora Server: agents/)], 'stop-start'],
  [
    'a newer release that rests',
    '',
    { ...newer, status: stopped },
    [expect.stringMatching(/^take remote .* back to the older/), start],
    'start',
  ],
  ['a system that was started by other means', '', { ...older, status: checkout }, [], 'unavailable'],
  [
    'a home that somebody else has',
    '--takeover',
    { ...same, status: { ...status, class: 'owned_elsewhere' } },
    ['take over cli-server Runtime and start CLI Server'],
    'start',
  ],
  [
    'a broken system',
    '--takeover',
    { ...same, status: { ...status, class: 'unhealthy' } },
    ['replace incompatible or unhealthy Runtime with CLI Server'],
    'start',
  ],
  ['a checkout that is not there yet', '--app-dir /srv/app', source, [install, 'clone Brivora source (version v1.2.3)', start], 'start'],
  ['a checkout that runs', '--app-dir /srv/./app/', { ...same, ...source, sourceCheckoutState: 'present', status: checkout }, [], 'reuse'],
] as const)('%s', ([, line, probe, mutations, activationRoute]) => {
  expect(planOf(line, probe)).toMatchObject({ blocker: '', mutations, activationRoute });
});

test.for([
  [
    '',
    { platform: { os: 'unsupported', architecture: 'amd64', label: 'FreeBSD amd64' } },
    { devBlocker: 'x' },
    'Unsupported remote platform: FreeBSD amd64.',
  ],
  ['', { platform: { ...empty.platform, architecture: 'riscv64' } }, {}, 'Unsupported remote architecture'],
  ['', { hasCurl: false }, {}, 'does not have curl'],
  ['', {}, { installSource: { ...release, installerUrl: 'http://download.example/install.sh' } }, 'must come over https'],
  ['', {}, { installSource: dev }, 'The latest dev target for this remote host is missing'],
  ['', {}, { installSource: { ...release, updateChannel: 'stable', cliVersion: '1.2.3-beta' } }, 'requires a stable version'],
  ['--remote-port 47331', same, {}, 'is listening on 47444; omit --remote-port to reuse it or pass 47444.'],
  ['', { ...same, status: { ...status, endpoints: {} } }, {}, 'reported an invalid non-loopback web endpoint'],
  ['', { ...older, status: { ...status, capabilities: [] } }, {}, 'does not advertise structured stop support'],
  ['', { ...older, status: { ...status, owner: null } }, {}, 'does not expose a complete owner identity'],
  ['', { ...same, status: { ...status, class: 'owned_elsewhere' } }, {}, 'Remote cli-server already owns /far. Re-run with --takeover'],
  ['', { ...same, status: { ...status, class: 'stopping' } }, {}, 'Remote Runtime is stopping'],
  ['--app-dir /srv/app', {}, {}, 'requires Node.js 22.19.0 or newer on the remote host.'],
  ['--app-dir /srv/app', { interpreterVersion: 'v20.1.0' }, {}, 'or newer on the remote host; it has v20.1.0.'],
  ['--app-dir /srv/app', { ...source, sourceCheckoutState: 'invalid' }, {}, '/srv/app exists but is not a Brivora source checkout.'],
  ['--app-dir /srv/app', { ...source, runtimeBuildToolsMissing: ['git', 'cxx'] }, {}, 'is missing Git, a C++ compiler. Install those'],
  [
    '--app-dir /srv/new',
    { ...same, ...source, status: checkout },
    {},
    'uses source Runtime /srv/app, not the requested source Runtime /srv/new.',
  ],
  [
    '',
    { ...same, status: { ...status, provider: { kind: 'native', root: '/opt/old' } } },
    {},
    'uses native Runtime /opt/old, not the requested installed native Runtime. Stop it with "brivora --remote far --stop"',
  ],
] as const)('%j on %j is refused', ([line, probe, given, blocker]) => {
  const plan = planOf(line, probe as Partial<RemoteProbe>, given);
  expect(plan.blocker).toContain(blocker);
  expect(formatRemotePlan(plan)).toContain(`Blocked: ${plan.blocker}`);
});

const artifact = { ...release.artifact, sha256: 'b'.repeat(64) };
test.for([
  ['the same release', {}, {}, true],
  ['an install record of before there were archives', { installSource: { ...release, schemaVersion: 2 } }, {}, false],
  ['another archive of the same release', { installSource: { ...release, artifact } }, {}, false],
  ['another content', { cliContentIdentity: 'f'.repeat(16) }, {}, false],
  ['a launcher whose runtime is gone', { managedRuntime: null }, {}, false],
  ['the archive for another machine', {}, { installSource: { ...release, artifact: { ...artifact, arch: 'arm64' } } }, true],
  ['a development build', { installSource: dev }, { installSource: dev, expectedRemoteTarget: devTarget }, true],
  [
    'an older development build',
    { installSource: dev },
    { installSource: dev, expectedRemoteTarget: { ...devTarget, sha256: artifact.sha256 } },
    false,
  ],
] as const)('%s: is it ours?', ([, probe, given, isOurs]) => {
  expect(planOf('', { ...same, ...(probe as Partial<RemoteProbe>) }, given as Partial<InstallFacts>).cliMatchesLocal).toBe(isOurs);
});

test('a running release that names no content is known by its launcher', () => {
  const unnamed = { ...status, provider: { kind: 'native', root: '/opt/brivora/share/brivora' } };
  expect(runningRuntimeMatchesPlan({ appDir: '' }, { ...same, status: unnamed })).toBe(true);
  expect(
    runningRuntimeMatchesPlan({ appDir: '' }, { ...same, status: unnamed, managedRuntime: { path: '/opt/brivora', contentIdentity: 'x' } }),
  ).toBe(false);
});
