// The installer with small archives: their Node is this one, and they hold nothing but the step that puts them in use.
import { execFile } from 'node:child_process';
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { chmod, copyFile, mkdir, readdir, readFile, readlink, realpath, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { hasCurl } from '@corvask/testing/machine-tools.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { create } from 'tar';
import { expect, test } from 'vitest';

/**
 * When the command fails, the promise rejects with an error that carries its `stderr`, which the
 * tests below match.
 */
const run = promisify(execFile);
const activation = resolve(import.meta.dirname, '../../packages/cli/src/activate-release.ts');
const { platform, arch } = process;
const isSupported = (platform === 'linux' || platform === 'darwin') && hasCurl;

/**
 * Serves archives from memory and runs the installer against them, with an installation root in a
 * temporary home. Tests change `files` and `faults` between two installs, and the next request
 * sees it.
 */
async function releaseServer() {
  const home = await tempHome();
  const files = new Map<string, Buffer>();
  const sums: string[] = [];
  /** How much of an archive goes out before the connection breaks. */
  const faults = { cutAt: Number.POSITIVE_INFINITY, fallsSilent: false };
  const peer = await httpPeer((request, response) => {
    // Only the last part of the address counts. A name that was not published gets the list of
    // checksums with status 200, never a 404.
    const content = files.get(basename(request.url ?? '')) ?? Buffer.from(`${sums.join('\n')}\n`);
    // The full length is announced even when less goes out, so the client can tell that something
    // is missing.
    response.writeHead(200, { 'content-length': content.length });
    if (content.length <= faults.cutAt) response.end(content);
    else response.write(content.subarray(0, faults.cutAt), () => faults.fallsSilent || response.destroy());
  });
  // The blank and the letter outside ASCII make each test also one of how the installer quotes its
  // paths.
  const root = home.path('Jörg K', 'installed');
  const env = { PATH: '/usr/bin:/bin', HOME: home.root, BRIVORA_INSTALL_ROOT: root, BRIVORA_INSTALL_URL: `${peer.url}/install.sh` };
  return {
    root,
    files,
    faults,
    url: peer.url,
    // `label` is what the archive's name says, `version` what the release inside says of itself.
    // They differ for a channel: `publish('1.3.0', 'dev')` makes an archive named after `dev` that
    // holds 1.3.0.
    publish: async (version: string, label = version) => {
      const name = `brivora-cli-${label}-${platform}-${arch}.tar.gz`;
      const directory = home.path('new', version);
      // Derived from the version alone, so each version has an identity of its own that is the
      // same on every run.
      const contentIdentity = hash('sha256', version).slice(0, 16);
      await mkdir(join(directory, 'bin'), { recursive: true });
      await mkdir(join(directory, 'share/brivora'), { recursive: true });
      // `shift` drops the script that this Node is told to run, and the activation from the
      // sources takes its place with the other arguments: `node x a b` becomes `node
      // activate-release.ts a b`.
      const node = `#!/bin/sh\nshift\nexec '${process.execPath}' '${activation}' "$@"\n`;
      await writeFile(join(directory, 'bin/node'), node);
      await chmod(join(directory, 'bin/node'), 0o755);
      const release = { version, contentIdentity, platform, arch };
      await writeFile(join(directory, 'share/brivora/release.json'), JSON.stringify(release));
      await create({ file: home.path(name), cwd: directory, gzip: true }, ['bin', 'share']);
      const archive = await readFile(home.path(name));
      files.set(name, archive);
      const sha256 = hash('sha256', archive);
      sums.push(`${sha256}  ${name}`);
      return { name, sha256, contentIdentity, directory: `brivora-${version}-${contentIdentity}` };
    },
    env,
    // The environment is `env` and `more` only, nothing of the one the tests run in. `more` wins,
    // which is how a test puts its own `PATH` first.
    install: (options: string[] = [], more: Record<string, string> = {}) =>
      run('bash', [join(import.meta.dirname, 'install.sh'), ...options], { env: { ...env, ...more } }),
    // Reads where the link leads without following it, so the name comes back even if the release
    // is gone.
    current: async () => basename(await readlink(join(root, 'cli/current'))),
    installed: async () => (await readdir(join(root, 'cli/releases'))).toSorted(),
    // The server closes before the home it belongs to is removed.
    async [Symbol.asyncDispose]() {
      await peer[Symbol.asyncDispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

test.skipIf(!isSupported)('the newest release comes into use, the one before stays, and older ones go', async () => {
  await using server = await releaseServer();
  const first = await server.publish('1.0.0');
  // A lost connection has it run twice.
  await Promise.all([server.install(), server.install(['--yes', '--no-modify-path', '--channel', 'stable', '--version', '1.0.0'])]);
  const source = await readFile(join(server.root, 'cli/current/install-source.json'), 'utf8');
  expect(JSON.parse(source)).toMatchObject({
    cliVersion: '1.0.0',
    selector: { kind: 'branch', value: 'master' },
    updateChannel: 'stable',
    installerUrl: `${server.url}/install.sh`,
    artifact: { platform, arch, sha256: first.sha256 },
  });
  const second = await server.publish('1.1.0');
  // Published last and with the highest number, yet the plain install below has to pass over it
  // and take 1.1.0.
  await server.publish('2.0.0-beta.1');
  await server.install();
  expect(await server.installed()).toEqual([first.directory, second.directory]);
  // Nothing has started the new release yet, so its activation is still `pending`.
  const receipt = JSON.parse(await readFile(join(server.root, 'cli/activation.json'), 'utf8')) as unknown;
  expect(receipt).toMatchObject({ state: 'pending', activeRelease: second.directory, previousRelease: first.directory });
  const third = await server.publish('1.2.0');
  // A leading `v` is accepted. With 1.2.0 in use and 1.1.0 as the one before, 1.0.0 has to go.
  await server.install(['--version', 'v1.2.0']);
  expect(await server.installed()).toEqual([second.directory, third.directory]);
  // Going back is an install like any other: 1.1.0 becomes current again although 1.2.0 is newer.
  await server.install(['--version', '1.1.0']);
  expect(await server.current()).toBe(second.directory);
  const newest = await server.publish('1.3.0', 'dev');
  await server.install(['--channel', 'dev'], {
    BRIVORA_EXPECTED_CLI_VERSION: '1.3.0',
    BRIVORA_EXPECTED_CLI_ARTIFACT_SHA256: newest.sha256,
    BRIVORA_EXPECTED_CLI_CONTENT_IDENTITY: newest.contentIdentity,
  });
  expect(await server.current()).toBe(newest.directory);
});

test.skipIf(!isSupported)('the last release that has run stays, however many come after it that never do', async () => {
  await using server = await releaseServer();
  const receipt = join(server.root, 'cli/activation.json');
  const proven = await server.publish('1.0.0');
  await server.install();
  // Stands in for a first successful run of 1.0.0, which these small archives cannot have.
  await writeFile(receipt, (await readFile(receipt, 'utf8')).replace('pending', 'confirmed'));
  const names: string[] = [];
  for (const version of ['1.1.0', '1.2.0', '1.3.0']) {
    names.push((await server.publish(version)).directory);
    await server.install();
  }
  // After 1.3.0, three are left: 1.0.0 as the proven one, 1.2.0 as the one before and 1.3.0 in
  // use. Only 1.1.0, which is `names[0]`, has gone.
  expect(await server.installed()).toEqual([proven.directory, ...names.slice(1)]);
  expect(JSON.parse(await readFile(receipt, 'utf8'))).toMatchObject({ provenRelease: proven.directory, previousRelease: names[1] });
});

test.skipIf(!isSupported)('what is not the release that was meant changes nothing', async () => {
  await using server = await releaseServer();
  const good = await server.publish('1.0.0');
  await server.install();
  const next = await server.publish('1.1.0');
  const archive = server.files.get(next.name) ?? Buffer.alloc(0);
  // Each refusal has to name its problem, leave 1.0.0 in use and leave no half-made directory: the
  // list of what lies in `cli` is compared whole.
  const refused = async (problem: string, options: string[] = [], env: Record<string, string> = {}) => {
    await expect(server.install(options, env)).rejects.toMatchObject({ stderr: expect.stringContaining(problem) });
    expect(await server.current()).toBe(good.directory);
    expect((await readdir(join(server.root, 'cli'))).toSorted()).toEqual(['activation.json', 'current', 'releases']);
  };
  // Both values have the right length and alphabet, so it is the comparison that fails and not a
  // check of their form.
  await refused('not the release that was asked for', [], { BRIVORA_EXPECTED_CLI_ARTIFACT_SHA256: 'a'.repeat(64) });
  await refused('not the release that was asked for', [], { BRIVORA_EXPECTED_CLI_CONTENT_IDENTITY: 'b'.repeat(16) });
  await refused('no such release', ['--version', '1.9.0']);
  await refused('is no version', ['--version', '../1.0.0']);
  // Plain http to another host, `localhost` as a user name before the `@`, `localhost` as the
  // start of a longer host name, and a scheme that is not http at all. The message has to repeat
  // the address.
  for (const address of ['http://example.invalid', 'http://localhost@example.invalid', 'http://localhost.example.invalid', 'file:///tmp']) {
    await refused(address, [], { BRIVORA_DOWNLOAD_BASE_URL: address });
  }
  // Two checksum lines of about 100 bytes each stay below 300 and arrive whole, so it is the
  // archive that breaks off.
  server.faults.cutAt = 300;
  await refused('could not be fetched');
  // The same, but a minute is a second.
  const hasty = join(server.root, 'hasty');
  await mkdir(hasty);
  // In every argument, a leading 60 becomes 1, so a limit of 60 seconds is one of 1. The real curl
  // does the rest.
  await writeFile(join(hasty, 'curl'), '#!/bin/bash\nexec /usr/bin/curl "${@/#60/1}"\n', { mode: 0o755 });
  // The connection now stays open after the 300 bytes, and only a time limit of the client can end
  // the wait.
  server.faults.fallsSilent = true;
  await refused('could not be fetched', [], { PATH: `${hasty}:/usr/bin:/bin` });
  // The archive has to arrive whole again, or the installer would never come to unpacking.
  server.faults.cutAt = Number.POSITIVE_INFINITY;
  // One line for each of 2400 files, as from a full disk. The pattern below has no `m` flag and
  // spans the whole output: one heading and three of these lines, no more.
  const full = 'for file in {1..2400}; do echo "tar: $file: No space left on device" >&2; done';
  await writeFile(join(hasty, 'tar'), `#!/bin/bash\n${full}\nexit 2\n`, { mode: 0o755 });
  const unpacking = server.install([], { PATH: `${hasty}:/usr/bin:/bin` });
  await expect(unpacking).rejects.toMatchObject({
    stderr: expect.stringMatching(/^\S+ could not be unpacked:\n(tar: .*\n){3}$/),
  });
  // One byte more than what was published, while the list still has the checksum of the archive
  // without it.
  server.files.set(next.name, Buffer.concat([archive, Buffer.from('x')]));
  await refused('another checksum');
});

test.skipIf(!isSupported)('the same release once more mends what a killed installer or a bad disk has left', async () => {
  await using server = await releaseServer();
  const { directory } = await server.publish('1.0.0');
  await server.install();
  // The link to the launcher, the link to the release in use, and a file within the release. They
  // go one at a time, and each install has to bring back the one that is missing.
  const lost = ['bin/brivora', 'cli/current', `cli/releases/${directory}/bin/node`].map((path) => join(server.root, path));
  for (const path of lost) {
    await rm(path);
    await server.install();
    expect(await readlink(join(server.root, 'bin/brivora'))).toBe('../cli/current/bin/brivora');
    expect(await server.current()).toBe(directory);
    expect(await readFile(join(server.root, 'cli/current/bin/node'), 'utf8')).toContain('exec');
    expect((await readdir(join(server.root, 'cli'))).toSorted()).toEqual(['activation.json', 'current', 'releases']);
  }
  const receipt = join(server.root, 'cli/activation.json');
  // A receipt whose writing broke off is no JSON. It has to be replaced, not stop the installer.
  await writeFile(receipt, '{"schemaVersion": 1, "acti');
  await server.install();
  expect(JSON.parse(await readFile(receipt, 'utf8'))).toMatchObject({ activeRelease: directory, previousRelease: null });
});

test.skipIf(!isSupported)('what killed installers have left goes before anything new is fetched', async () => {
  await using server = await releaseServer();
  const [old, young] = ['.new.old', '.new.young'].map((name) => join(server.root, 'cli', name)) as [string, string];
  await Promise.all([old, young].map((directory) => mkdir(join(directory, 'release'), { recursive: true })));
  // Only age tells the two apart. The young one could belong to an installer that is still at
  // work, so it has to stay.
  await utimes(old, 0, 0);
  // Nothing was published, so the install fails at finding a release. That the old directory is
  // gone all the same shows that clearing up comes before.
  await expect(server.install()).rejects.toMatchObject({ stderr: expect.stringContaining('no such release') });
  expect(await readdir(join(server.root, 'cli'))).toEqual(['.new.young']);
});

test.skipIf(!isSupported)('a release that a system runs from stays through two updates', async () => {
  await using server = await releaseServer();
  const { directory } = await server.publish('1.0.0');
  await server.install();
  const program = join(server.root, 'cli/releases', directory, 'server.sh');
  // `read` waits on a pipe that this test holds open, so the program runs from the release until
  // it is killed.
  await writeFile(program, 'echo up; read -r line');
  const running = spawnChild('/bin/sh', [program], { stdio: ['pipe', 'pipe', 'ignore'] });
  try {
    // Without waiting for its first output, an update could come before the program runs.
    await once(running.stdout, 'data');
    for (const version of ['1.1.0', '1.2.0']) {
      await server.publish(version);
      // This locale does not cover the `ö` in the root's path, and the running release has to be
      // recognised even so. Without a running program, the second update would remove 1.0.0.
      await server.install([], { LC_ALL: 'C' });
    }
    expect(await server.installed()).toContain(directory);
  } finally {
    running.kill();
  }
});

test.skipIf(!isSupported)('nobody else may write to a release, however open the files of its owner are', async () => {
  await using server = await releaseServer();
  await server.publish('1.0.0');
  // `sh -c` takes the argument after the script as `$0`, here the installer's path. It inherits a
  // umask that takes no permission away from new files.
  await run('sh', ['-c', 'umask 000; exec bash "$0"', join(import.meta.dirname, 'install.sh')], { env: server.env });
  for (const path of ['', 'bin', 'cli', 'cli/releases', 'cli/current/', 'cli/current/install-source.json']) {
    // `0o022` are the write bits of the group and of others: `0o755` gives 0, `0o775` gives
    // `0o020`. The path as second argument names the culprit when it fails.
    expect((await stat(join(server.root, path))).mode & 0o022, path).toBe(0);
  }
});

test.skipIf(!isSupported).for(['scripts/release/brivora', 'bin/brivora'])(
  '%s finds its own place under a search path for cd',
  async (launcher) => {
    // This Node only prints its first argument, the path that the launcher worked out for its
    // script.
    await using home = await tempHome({ 'release/bin/node': '#!/bin/sh\necho "$1"\n', 'release/node_modules/.installed-lock': '' });
    await copyFile(resolve(import.meta.dirname, '../..', launcher), home.path('release/bin/brivora'));
    await Promise.all(['node', 'brivora'].map((name) => chmod(home.path('release/bin', name), 0o755)));
    // With `CDPATH` set, `cd` may look elsewhere for a relative path and print where it went,
    // which would end up in a path read from its output.
    const env = { PATH: `${home.path('release/bin')}:/usr/bin:/bin`, CDPATH: `.:${home.root}` };
    const { stdout } = await run('release/bin/brivora', { cwd: home.root, env });
    // The temporary directory can itself lie behind a link, hence `realpath`. A second line of
    // output would not match.
    expect(stdout).toMatch(new RegExp(`^${await realpath(home.path('release'))}/\\S+\\n$`));
  },
);
