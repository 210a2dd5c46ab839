/*
 * Runs both probes against a machine from `remoteMachine`, whose launcher gives the answers set
 * with `setAnswers`, and checks what is made of them. A test that talks to a machine opens its own
 * with `await using`, so no launcher or answer carries over to the next test. The launcher is
 * installed before its answers are set. The other tests need no machine: they hand text straight
 * to the parsers.
 */
import { symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { remoteMachine } from '@corvask/testing/remote-machine.ts';
import { expect, test } from 'vitest';
import { DEFAULT_INSTALL_SOURCE } from './install-source.ts';
import { CLI_VERSION } from './installed-release.ts';
import {
  interpreterVersionSupported,
  normalizeRemoteArchitecture,
  normalizeRemotePlatform,
  parseRemoteStatus,
  probeRemoteControl,
  probeRemoteHost,
  remoteRuntimePort,
} from './remote-probe.ts';
import { plainLines } from './remote-shell.ts';

/**
 * The same terminal sequence in both spellings: escape with a bracket, and the single character
 * U+009B.
 */
const escape = '\u001B[2J\u009B2J';
const usual = { appDir: '', remoteHome: '' };
/**
 * `parseRemoteVersionInfo` refuses this record unless the install source names the same version,
 * and an identity counts only as 16 lowercase hex digits.
 */
const version = { version: CLI_VERSION, installSource: DEFAULT_INSTALL_SOURCE, contentIdentity: '0123456789abcdef', managedRuntime: null };
const running = { protocol: 1, class: 'running', home: '/far', endpoints: { web: 'http://127.0.0.1:47331' }, owner: null };
/**
 * Both kinds of command take the same way, so time limits and repeats of `sshShell` play no part
 * here.
 */
const shellOf = ({ run }: { run: (command: string) => Promise<string> }) => ({ query: run, change: run });

test('a machine without a launcher is asked no more', async () => {
  await using far = await remoteMachine();
  expect(await probeRemoteHost(usual, shellOf(far))).toMatchObject({
    platform: normalizeRemotePlatform('Linux', process.arch === 'x64' ? 'x86_64' : 'aarch64'),
    shellHome: far.home,
    cliPath: null,
    cliCompatible: false,
    status: null,
  });
  // Without a path the control probe returns before it parses a status; otherwise the missing
  // answer would make it throw.
  expect(await probeRemoteControl(usual, shellOf(far))).toMatchObject({ cliPath: null, status: null });
});

test('both probes read the installed launcher, whatever its home is called, also beside that of a checkout', async () => {
  await using far = await remoteMachine();
  await far.install();
  // A second launcher that says 0.0.1: if a probe took this one, path and version would both
  // differ from `known`.
  await far.run(`mkdir bin; printf '#!/bin/sh\\necho 0.0.1\\n' >bin/brivora; chmod +x bin/brivora`);
  await far.setAnswers({ version: CLI_VERSION, 'version.json': version, 'status.json': running });
  // Quote, space and dollar sign must all reach the launcher unexpanded, which the recorded call
  // at the end proves.
  const wanted = { ...usual, remoteHome: `/srv/O'Neil $HOME` };
  const known = {
    cliPath: far.launcherPath,
    cliVersion: CLI_VERSION,
    cliContentIdentity: version.contentIdentity,
    installSource: DEFAULT_INSTALL_SOURCE,
    cliCompatible: true,
    status: { class: 'running', home: '/far' },
  };
  expect(await probeRemoteControl(wanted, shellOf(far))).toMatchObject(known);
  expect(await probeRemoteHost(wanted, shellOf(far))).toMatchObject(known);
  expect(await far.calls()).toContain(`server status --json --home /srv/O'Neil $HOME`);
});

// The flag is the expected `cliCompatible`. It comes from the status alone, so a launcher can be
// compatible while its release stays unknown. In the second case the printed 0.0.1 differs from
// the version in the record, and `readCli` then drops the identity and the install source
// together.
test.for([
  ['of another kind', {}, false],
  ['whose versions differ', { version: '0.0.1', 'version.json': version, 'status.json': running }, true],
  [
    'that says more than it is asked',
    { version: CLI_VERSION, 'version.json': 'hello\n{"version":"0.0.1"}', 'status.json': `hello\n${JSON.stringify(running)}` },
    true,
  ],
] as const)('a launcher %s is there, but its release is unknown', async ([, answers, cliCompatible]) => {
  await using far = await remoteMachine();
  await far.install();
  await far.setAnswers(answers);
  expect(await probeRemoteHost(usual, shellOf(far))).toMatchObject({
    cliPath: far.launcherPath,
    installSource: null,
    cliContentIdentity: null,
    managedRuntime: null,
    cliCompatible,
  });
  // The host probe turns an unreadable status into null, but the control probe must throw, since
  // it has nothing else to go by.
  const control = probeRemoteControl(usual, shellOf(far));
  if (cliCompatible) expect((await control).status?.class).toBe('running');
  else await expect(control).rejects.toThrow('Remote brivora server status returned an invalid payload');
});

test('a source checkout is told from anything else at its place', async () => {
  await using far = await remoteMachine();
  const at = (name: string) => join(far.home, name);
  // The spaces around the colon show that the package name is found however the JSON is laid out.
  await far.run(
    `mkdir -p ready/node_modules other; echo '{ "name" : "brivora" }' >ready/package.json; touch ready/node_modules/.installed-lock`,
  );
  // A link to nothing still occupies the place, so it has to count as invalid and not as absent.
  await symlink(at('nowhere'), at('dangling'));
  const states = ['ready', 'ready/', 'other', 'dangling/', 'none'].map(async (name) => {
    const { sourceCheckoutState, sourceArtifactsReady } = await probeRemoteHost({ ...usual, appDir: at(name) }, shellOf(far));
    return [sourceCheckoutState, sourceArtifactsReady];
  });
  // `Promise.all` keeps the order of the names, whichever probe ends first. Readiness is a boolean
  // only for a checkout that is present.
  expect(await Promise.all(states)).toEqual([
    ['present', true],
    ['present', true],
    ['invalid', null],
    ['invalid', null],
    ['absent', null],
  ]);
});

test('nothing that a machine says can steer the terminal', () => {
  const { status } = parseRemoteStatus(
    JSON.stringify({
      ...running,
      class: `running${escape}`,
      home: `/far${escape}`,
      owner: { pid: 7, surface: `x${escape}`, launchRoot: `/x${escape}` },
      provider: { kind: escape, root: `/x${escape}` },
    }),
  );
  // `JSON.stringify` writes U+001B as an escape but leaves U+009B as it is, hence the two
  // alternatives.
  expect(JSON.stringify(status)).not.toMatch(/\\u001b|\u009B/i);
  expect(status.class).toBe('incompatible');
  // Only the control characters go; the printable rest, `[2J` and `2J`, stays, and the tab becomes
  // two spaces.
  expect(plainLines(`one\r\ntwo${escape}\tthree`)).toBe('one\ntwo[2J2J  three');
});

test('a version cannot pass for further lines of a plan', async () => {
  await using far = await remoteMachine();
  await far.install();
  // The answer is cut at 80 characters, which falls among the 200 spaces, well before the word.
  await far.setAnswers({ version: `1${' '.repeat(200)}Actions  none` });
  expect((await probeRemoteHost(usual, shellOf(far))).cliVersion).not.toContain('Actions');
});

/**
 * The merge is shallow: an answer with `endpoints` replaces the whole object.
 */
const port = (answer: object) => remoteRuntimePort(parseRemoteStatus(JSON.stringify({ ...running, ...answer })).status);

test('versions, machines and ports', () => {
  expect(['v22.19.0', 'v23.0.1', '24'].map(interpreterVersionSupported)).toEqual([true, true, true]);
  // `v22` counts as lower than 22.19.0, while the last two do not begin with a digit at all.
  expect(['v22.18.9', 'v22', 'none', ''].map(interpreterVersionSupported)).toEqual([false, false, false, false]);
  expect(['x86_64', 'amd64', 'aarch64', 'arm64', 'riscv64'].map(normalizeRemoteArchitecture)).toEqual([
    'x64',
    'x64',
    'arm64',
    'arm64',
    'unsupported',
  ]);
  expect(normalizeRemotePlatform('', '')).toMatchObject({ os: 'unsupported', label: 'unknown unknown' });
  // URL parsers report an empty port for 80, the default of http, yet 80 must come out.
  expect([port({}), port({ endpoints: { web: 'http://127.0.0.1:80' } })]).toEqual([47_331, 80]);
  for (const web of ['http://localhost:47331', 'https://127.0.0.1:47331', 'http://10.0.0.1:47331', 7]) {
    expect(port({ endpoints: { web } })).toBeNull();
  }
  // The address is still there, but only the class `running` gives a port.
  expect(port({ class: 'starting' })).toBeNull();
});
