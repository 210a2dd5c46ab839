/*
 * Drives `connectRemote` from a typed command line to the opened tunnel, against a machine whose
 * commands are really carried out through `far.run`. What that machine reports about itself comes
 * from the JSON answers that a test sets before a run, or during it to imitate a change made by
 * somebody else. `farMachine` ties the two together and records prints, questions, stages and
 * tunnels, which the tests then compare with the calls that reached the remote launcher. A small
 * HTTP server hands out the installer script, so it has to be listening before `env` is built.
 * Broken connections are imitated by an `act` that throws `SshCommandError`.
 */
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { hasCurl } from '@corvask/testing/machine-tools.ts';
import { remoteMachine } from '@corvask/testing/remote-machine.ts';
import { afterAll, expect, test } from 'vitest';
import type { InstallSource } from './install-record.ts';
import { CLI_VERSION } from './installed-release.ts';
import { buildRemoteInstallCommand } from './remote-commands.ts';
import { connectRemote, type RemoteStage } from './remote-connection.ts';
import { parseRemoteArgs } from './remote-options.ts';
import type { RemotePageOptions } from './remote-page.ts';
import { SshCommandError } from './ssh-failure.ts';

/**
 * For tests whose flow downloads the installer. The others put a launcher in place with
 * `far.install()` or need none, so they run without curl too.
 */
const withCurl = test.skipIf(!hasCurl);

/** The installer puts the launcher where the real one does, and says what it was told. */
const installer = `#!/bin/bash
cd "$HOME/.brivora"
printf '%s' "$LAUNCHER" >bin/brivora && chmod +x bin/brivora
cp state/installed.json state/version.json
[ -f state/status.json ] || cp state/stopped.json state/status.json
echo "installed $BRIVORA_EXPECTED_CLI_VERSION with $*"
`;
/**
 * Port 0 lets the system choose a free port, and the reply is the same script whatever path is
 * asked for.
 */
const downloads = createServer((_, response) => response.end(installer)).listen(0, '127.0.0.1');
// `address()` gives null until the server is bound, so reading the port for `installerUrl` has to
// wait for this event.
await once(downloads, 'listening');
afterAll(() => void downloads.close());
const installerUrl = `http://127.0.0.1:${(downloads.address() as { port: number }).port}/install.sh`;

/**
 * The repository is a relative path that fits the `origin` directory made in the source checkout
 * test. The selector comes back as `--version v…` among the installer's arguments.
 */
const env = {
  BRIVORA_REMOTE_TEST_REPOSITORY_URL: './origin',
  BRIVORA_REMOTE_TEST_INSTALL_URL: installerUrl,
  BRIVORA_REMOTE_TEST_INSTALL_SELECTOR_KIND: 'version',
  BRIVORA_REMOTE_TEST_INSTALL_SELECTOR_VALUE: `v${CLI_VERSION}`,
};
/**
 * Shared by the installed release, the running provider and the project id, so by default what
 * runs counts as the release that was installed.
 */
const identity = '0123456789abcdef';
const machine = { platform: 'linux', arch: process.arch };
/**
 * Another `cliVersion` moves version, selector and runtime together, as in a machine that still
 * has 0.0.1. The content identity stays the same, so the version alone makes that release an old
 * one.
 */
const installed = (prefix: string, cliVersion = CLI_VERSION) => ({
  version: cliVersion,
  contentIdentity: identity,
  installSource: {
    schemaVersion: 3,
    repository: 'Corvask/Brivora',
    cliVersion,
    selector: { kind: 'version', value: `v${cliVersion}` },
    installerUrl,
    updateChannel: 'pinned',
    method: 'direct',
    artifact: { ...machine, sha256: 'a'.repeat(64) },
    installedAt: '2026-01-01T00:00:00Z',
  },
  managedRuntime: { path: prefix, contentIdentity: identity, productVersion: cliVersion, ...machine, compatible: true },
});
/**
 * The class `absent` is what the connection code takes as stopped; `running` below overrides only
 * the fields that differ.
 */
const stopped = { protocol: 1, class: 'absent', home: '/far', owner: null, endpoints: {}, provider: { kind: 'unknown' } };
/**
 * The pid also serves as instance id, so another pid means another owner: 7 is the usual one, 8
 * the one in `running.json`, 9 somebody who took over. Without the `runtime.stop` capability,
 * `--stop` would be refused.
 */
const running = (prefix: string, pid = 7) => ({
  ...stopped,
  class: 'running',
  endpoints: { web: 'http://127.0.0.1:47331' },
  owner: { surface: 'cli-server', pid, instanceId: String(pid), startedAt: '2026-01-01T00:00:00Z' },
  nerithProject: { id: `nerith-project-${identity}` },
  provider: { kind: 'native', root: `${prefix}/share/brivora`, contentIdentity: identity },
  capabilities: ['runtime.stop'],
});

/**
 * Starts with no release installed, only with answers laid ready: the installer script copies
 * `installed.json` and `stopped.json` into place. Tests that need an existing release call
 * `far.install()` first.
 */
async function farMachine() {
  const far = await remoteMachine();
  await far.setAnswers({
    version: CLI_VERSION,
    'installed.json': installed(far.prefix),
    'stopped.json': stopped,
    'running.json': running(far.prefix, 8),
  });
  const printed: string[] = [];
  const asked: string[] = [];
  const stages: RemoteStage[] = [];
  const tunnels: RemotePageOptions[] = [];
  const portsFile = join(far.home, 'ports.json');
  // Extends the same object instead of copying it, so that `await using` in the tests still finds
  // the machine's own disposal.
  return Object.assign(far, {
    printed,
    asked,
    stages,
    tunnels,
    portsFile,
    // The line is split at spaces and empty parts are dropped, so `''` becomes just `far`, and a
    // value that contains a space cannot be passed. `act` replaces only commands that change the
    // machine; queries go straight to `far.run`, so a probe still works after a broken action.
    connect: (line: string, { act = far.run, answer = true }: { act?: (command: string) => Promise<string>; answer?: boolean } = {}) =>
      connectRemote(parseRemoteArgs(['far', ...line.split(' ').filter(Boolean)]), {
        env,
        print: (text) => printed.push(text),
        warn: (text) => printed.push(text),
        confirmPlan: async (question) => {
          asked.push(question);
          return answer;
        },
        onProgress: (stage) => stages.push(stage),
        tunnel: {
          portsFile,
          command: 'brivora --remote far',
          // Claims local port 40001 and waits for `onReady`, so the port has been stored by the
          // time `connect` returns and a second call can read it back.
          open: async (options) => {
            tunnels.push(options);
            await options.onReady?.(40_001);
            return 0;
          },
        },
        shell: { query: far.run, change: act },
      }),
  });
}

/** The connection breaks, before or after the command has done its work. */
const dropping = (run: (command: string) => Promise<string>, part: string, isDone: boolean) => async (command: string) => {
  // Commands without `part` pass untouched. With `isDone` false the error comes before anything
  // has run; with true the command has its full effect and only the answer is lost.
  if (!command.includes(part)) return run(command);
  if (isDone) await run(command);
  throw new SshCommandError('the connection broke');
};

withCurl('an empty machine gets the release, starts it, and is reached at the same port from then on', async () => {
  await using far = await farMachine();
  // Neither a plan alone nor a declined plan may reach the launcher, hence the empty list of calls
  // below.
  expect(await far.connect('--plan')).toBe(0);
  expect(await far.connect('', { answer: false })).toBe(0);
  expect(far.printed.at(-1)).toBe('No changes made.');
  expect(await far.calls()).toEqual([]);

  expect(await far.connect('')).toBe(0);
  // One question was declined and one accepted; `--plan` returned before asking.
  expect(far.asked).toEqual(['Apply this remote plan?', 'Apply this remote plan?']);
  expect(far.printed).toContain(`installed ${CLI_VERSION} with --yes --no-modify-path --version v${CLI_VERSION}`);
  expect(far.stages).toEqual(['installing', 'verifying-install', 'restarting', 'verifying']);
  expect(await far.calls()).toContain('server start --wait 120');
  const projectId = `nerith-project-${identity}`; // the page is for this home, whoever answers at the port later
  expect(far.tunnels).toMatchObject([{ destination: 'far', remotePort: 47_331, preferredLocalPort: null, projectId }]);

  expect(await far.connect('')).toBe(0);
  // Nothing is left to change the second time, so the count of questions stays at two and the port
  // from the first tunnel is preferred.
  expect(far.asked).toHaveLength(2);
  expect(far.tunnels[1]).toMatchObject({ preferredLocalPort: 40_001 });
  expect(far.printed.join('\n')).toContain('reuse compatible remote Runtime; open local SSH tunnel');
});

withCurl('an installation whose connection broke after it was done goes on; one that was cut off fails', async () => {
  await using far = await farMachine();
  // Cut off before it ran, the installation leaves no matching release for the probe to find, so
  // the original error comes through. The next line loses the connection only after the work is
  // done, and the flow goes on.
  await expect(far.connect('--yes', { act: dropping(far.run, 'brivora-install', false) })).rejects.toThrow('the connection broke');
  expect(await far.connect('--yes', { act: dropping(far.run, 'brivora-install', true) })).toBe(0);
  expect(far.printed).toContain('The remote install completed before the disconnect; continuing from detected state.');
});

test('a system whose start outlives the connection is waited for', async () => {
  await using far = await farMachine();
  await far.install();
  await far.setAnswers({ 'version.json': installed(far.prefix), 'status.json': stopped });
  // The release is already there, so the start is the only change asked for. The first probe sees
  // `starting`, and about a second later the status turns to `running`, which the polling has to
  // pick up.
  const act = async () => {
    await far.setAnswers({ 'status.json': { ...stopped, class: 'starting' } });
    setTimeout(() => void far.setAnswers({ 'status.json': running(far.prefix) }), 1000);
    throw new SshCommandError('the connection broke');
  };
  expect(await far.connect('--yes', { act })).toBe(0);
  expect(far.printed).toContain('The remote Server became ready before the disconnect; continuing from detected state.');
});

withCurl('an installer whose checksum is known runs only when it is the right one', async () => {
  await using far = await farMachine();
  const command = (expectedInstallerSha256: string) =>
    buildRemoteInstallCommand({
      installSource: { ...installed(far.prefix).installSource, updateChannel: 'development' } as InstallSource,
      installBaseUrl: '',
      expectedRemoteTarget: { platform: 'linux', arch: 'x64', sha256: 'a'.repeat(64), contentIdentity: identity },
      expectedInstallerSha256,
    });
  await expect(far.run(command('0'.repeat(64)))).rejects.toThrow('another checksum');
  // The digest is taken from the very string that the server sends. The `development` channel set
  // above is what turns the version argument into `--channel dev`.
  expect(await far.run(command(createHash('sha256').update(installer).digest('hex')))).toContain('--no-modify-path --channel dev');
});

withCurl('an update restarts the system that ran before, at its own port and without a second question', async () => {
  await using far = await farMachine();
  await far.install();
  // A port other than the usual 47331, to show that the restart takes it over from the system that
  // was stopped.
  const before = { ...running(far.prefix), endpoints: { web: 'http://127.0.0.1:47400' } };
  await far.setAnswers({ 'version.json': installed(far.prefix, '0.0.1'), 'status.json': before, version: '0.0.1' });
  const update = async (command: string) => {
    // The installer script replaces `version.json` but not the separate `version` answer, so the
    // test moves that one itself.
    if (command.includes('brivora-install')) await far.setAnswers({ version: CLI_VERSION });
    return far.run(command);
  };
  expect(await far.connect('', { act: update })).toBe(0);
  expect(far.printed.join('\n')).toContain(
    'update remote Brivora CLI; restart remote Brivora Server: agents at work there stop, and orders that wait for approval are dropped; open local SSH tunnel',
  );
  expect(far.asked).toEqual(['Apply this remote plan?']);
  const actions = (await far.calls()).filter((call) => /server st(?:art|op)/.test(call));
  expect(actions).toEqual(['server stop --wait 120', 'server start --port 47400 --wait 120']);
});

test.for([
  ['whose update is declined', '0.0.1', {}],
  ['that was updated and not started anew', CLI_VERSION, { provider: { kind: 'native', root: '/opt/before' } }],
] as const)('a system %s is opened as it is', async ([, version, status]) => {
  await using far = await farMachine();
  await far.install();
  await far.setAnswers({ 'version.json': installed(far.prefix, version), 'status.json': { ...running(far.prefix), ...status }, version });
  expect(await far.connect('', { answer: false })).toBe(0);
  expect(far.tunnels).toMatchObject([{ remotePort: 47_331 }]);
  expect((await far.calls()).filter((call) => /server st(?:art|op)/.test(call))).toEqual([]);
  // An explicit port that differs from 47331 means that what runs there is no longer usable as it
  // is, so the blocked plan is an error instead of a tunnel.
  await expect(far.connect('--remote-port 47000')).rejects.toMatchObject({ code: 'EREMOTEPLAN' });
});

withCurl.for([
  ['while the release was installed', 'brivora-install', 'owner changed during the CLI update', []],
  ['while it was stopped', 'server stop', 'owner changed while the previous Runtime was stopping', ['server stop --wait 120']],
] as const)('whoever took over %s is left alone', async ([, part, message, stops]) => {
  await using far = await farMachine();
  await far.install();
  await far.setAnswers({ 'version.json': installed(far.prefix, '0.0.1'), 'status.json': running(far.prefix), version: '0.0.1' });
  // The command runs first and the owner changes to pid 9 afterwards, so the next probe finds a
  // stranger. In the first case that is noticed before any stop is sent; in the second, one stop
  // has gone out and no start may follow.
  const act = async (command: string) => {
    const output = await far.run(command);
    if (command.includes('brivora-install')) await far.setAnswers({ version: CLI_VERSION });
    if (command.includes(part)) await far.setAnswers({ 'status.json': running(far.prefix, 9) });
    return output;
  };
  await expect(far.connect('--yes', { act })).rejects.toThrow(message);
  expect((await far.calls()).filter((call) => /server st(?:art|op)/.test(call))).toEqual(stops);
});

withCurl('a machine that has changed since the approval is shown again before anything else happens there', async () => {
  await using far = await farMachine();
  // The installation itself succeeds, but a desktop owns the home afterwards. The refreshed plan
  // is therefore printed and then refused, without a start.
  const act = async (command: string) => {
    const output = await far.run(command);
    await far.setAnswers({ 'status.json': { ...stopped, class: 'owned_elsewhere', owner: { surface: 'desktop', pid: 3 } } });
    return output;
  };
  await expect(far.connect('', { act })).rejects.toThrow('Remote desktop already owns /far. Re-run with --takeover');
  expect(far.printed).toContain('Remote facts changed after the CLI install. Review the refreshed plan:');
  expect(await far.connect('--takeover', { answer: false })).toBe(0);
  expect(far.printed.join('\n')).toContain('take over desktop Runtime and start CLI Server');
});

test('a source checkout is cloned once, also when the connection breaks and it is asked for again', async () => {
  await using far = await farMachine();
  await far.install();
  // The quote in the directory name shows that the path survives quoting in the remote shell
  // commands.
  const checkout = join(far.home, `src/O'Neil`);
  const source = { ...running(far.prefix), provider: { kind: 'source', root: checkout } };
  await far.setAnswers({ 'version.json': installed(far.prefix), 'status.json': stopped, 'running.json': source });
  // Node is the real one, while the build tools are links to `/bin/true`, enough to be found and
  // to succeed. The tag has to be `v` plus the CLI version, because that is the selector in `env`.
  await far.run(`mkdir bin && ln -s '${process.execPath}' bin/node && for tool in python3 make c++; do ln -s /bin/true bin/$tool; done
    git init -q origin && cd origin && echo '{"name": "brivora"}' >package.json && git add . &&
    git -c user.name=x -c user.email=x@x.x commit -qm x && git tag v${CLI_VERSION}`);
  const clones: string[] = [];
  const act = async (command: string) => {
    const output = await far.run(command);
    if (command.includes('git clone')) clones.push(command);
    return output;
  };
  expect(await far.connect(`--app-dir ${checkout}`, { act })).toBe(0);
  expect(far.printed.join('\n')).toContain(`Actions        clone Brivora source (version v${CLI_VERSION}); start remote Brivora Server`);
  expect(far.asked).toHaveLength(1);
  expect(await far.calls()).toContain(`server start --wait 120 --app-dir ${checkout}`);
  // The recorded command is sent a second time by hand, as after a lost answer. It has to refuse
  // the existing path, and the listing below shows that no second directory appeared.
  await expect(far.run(clones[0] ?? '')).rejects.toThrow(`Source path already exists: ${checkout}`);
  expect(await far.run('ls src')).toBe(`O'Neil\n`);
});

test('--stop and --status', async () => {
  await using far = await farMachine();
  await expect(far.connect('--stop')).rejects.toThrow('No managed Brivora CLI was found on far');
  expect(await far.connect('--status')).toBe(1);
  expect(far.printed.at(-1)).toContain('CLI:     not installed\nRuntime: unknown\n');
  await far.install();
  await far.setAnswers({ 'version.json': installed(far.prefix), 'status.json': running(far.prefix) });
  expect(await far.connect('--status')).toBe(0);
  // The stop takes effect before the connection breaks, so the probe finds the system gone and the
  // command still ends with 0.
  expect(await far.connect('--stop', { act: dropping(far.run, 'server stop', true) })).toBe(0);
  expect(far.printed.at(-1)).toBe('Brivora Server is stopped on far.');
  expect(await far.connect('--stop')).toBe(0);
  expect(far.printed.at(-1)).toBe('Brivora Server is already stopped on far.');
  // Neither `absent` nor `running`: the command can't claim that it is stopped and doesn't try to
  // stop it.
  await far.setAnswers({ 'status.json': { ...running(far.prefix), class: 'unhealthy' } });
  await expect(far.connect('--stop')).rejects.toThrow('Remote Runtime is unhealthy and is not controllable');
});

test('a tunnel stays open when its port cannot be remembered', async () => {
  await using far = await farMachine();
  await far.install();
  await far.setAnswers({ 'version.json': installed(far.prefix), 'status.json': running(far.prefix) });
  // A link into a directory that doesn't exist makes the write fail. The failure may only be
  // printed, since the tunnel is already open by then.
  await far.run(`ln -s /no/such/disk/ports ${far.portsFile}`);
  expect(await far.connect('')).toBe(0);
  expect(far.printed.at(-1)).toContain('Brivora could not remember this tunnel port');
  expect(await readFile(join(far.prefix, 'state/calls'), 'utf8')).not.toContain('server start');
});
