import { execFile } from 'node:child_process';
import { readFile, symlink } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

const brivora = resolve(import.meta.dirname, '../../../bin/brivora');
const run = promisify(execFile);

test('a home is started in the background, asked, and stopped, by a link to the launcher', async () => {
  await using home = await tempHome();
  const link = home.path('launcher');
  await symlink(brivora, link);
  const [port] = await freePorts(1);
  const env = { PATH: '/usr/bin:/bin', HOME: home.root, BRIVORA_PROJECT_ID: 'nerith-project-of-another-home' };
  const call = (...args: string[]) => run(link, [...args, '--home', home.path('desk')], { env });
  const status = async () =>
    JSON.parse((await call('server', 'status', '--json')).stdout) as { class: string; endpoints: { web?: string } };
  expect(await status()).toMatchObject({ class: 'absent' });
  try {
    // It comes back although the system goes on: nothing of the caller's stays open.
    const first = (await call('server', 'start', '--port', String(port))).stdout;
    expect(first).toContain(`http://127.0.0.1:${port}`);
    const [token = ''] = /(?<=admin token[^]*\n +)[\w-]{43}(?=\n)/.exec(first) ?? [];
    expect(token).not.toBe('');
    expect(await readFile(home.path('desk/logs/server.log'), 'utf8')).not.toContain(token);
    expect(await status()).toMatchObject({
      class: 'running',
      endpoints: { web: `http://127.0.0.1:${port}` },
      owner: { surface: 'cli-server' },
    });
    const project = (await (await fetch(`http://127.0.0.1:${port}/api/nerith-project`)).json()) as { project: { id: string } };
    expect(project.project.id).not.toBe(env.BRIVORA_PROJECT_ID);
    expect((await call('server', 'start')).stdout).toMatch(/^Brivora runs.*\n$/);
  } finally {
    await call('server', 'stop');
  }
  expect(await status()).toMatchObject({ class: 'absent' });
  await expect(run(link, ['update'], { env })).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringContaining('update its checkout with git'),
  });
  await expect(run(link, ['servr'], { env })).rejects.toMatchObject({ code: 1, stderr: expect.stringContaining('Unknown command: servr') });
});

test('a new release that cannot start names the command of the one that ran before', async () => {
  const [proven, current] = ['brivora-1.0.0-0123456789abcdef', 'brivora-1.1.0-fedcba9876543210'];
  const receipt = { schemaVersion: 1, activeRelease: current, previousRelease: null, provenRelease: proven, productVersion: '1.1.0' };
  await using home = await tempHome({
    'cli/activation.json': { ...receipt, state: 'pending', activatedAt: '2030-01-01T00:00:00Z' },
    [`cli/releases/${current}/programs/supervisor.mjs`]: 'throw new Error("no such module")',
    [`cli/releases/${proven}/bin/brivora`]: '',
  });
  const release = home.path('cli/releases', current);
  await symlink(release, home.path('cli/current'));
  const env = {
    PATH: '/usr/bin:/bin',
    HOME: home.root,
    BRIVORA_INSTALL_ROOT: home.root,
    BRIVORA_RELEASE_DIR: release,
    BRIVORA_CONTENT_IDENTITY: 'fedcba9876543210',
  };
  const desk = home.path('desk');
  const command = `'${home.path('cli/releases', proven, 'bin/brivora')}' server start --home '${desk}'`;
  await expect(run(brivora, ['server', 'start', '--home', desk, '--app-dir', release], { env })).rejects.toMatchObject({
    stderr: expect.stringMatching(new RegExp(`no such module[^]*To go on with it: ${command}\n$`)),
  });
});

test('other computers are kept by their key, and asked of this one it says nothing else', async () => {
  await using owner = await tempHome();
  const env = { PATH: '/usr/bin:/bin', HOME: owner.root };
  const machine = async (...args: string[]) => (await run(brivora, ['machine', ...args], { env })).stdout;
  await machine('add', 'gpu-rig', 'owner@gpu');
  expect(await machine('disable', 'gpu-rig')).toContain('Gpu Rig is disabled.');
  await machine('remove', 'gpu-rig');
  await expect(machine('enable', 'gpu-rig')).rejects.toMatchObject({ code: 1, stderr: 'Machine "gpu-rig" is not registered.\n' });
  expect(JSON.parse(await machine('inspect', 'local', '--json'))).toMatchObject({
    machine: { projects: [{ home: owner.path('.brivora') }] },
  });
});

test('a restart for an update keeps what its owner had set, such as that everybody logs in', async () => {
  await using home = await tempHome();
  const [port] = await freePorts(1);
  const server = (command: string, env: Record<string, string> = {}) =>
    run(brivora, ['server', command, '--home', home.path('desk')], { env: { PATH: '/usr/bin:/bin', HOME: home.root, ...env } });
  const config = async () => (await fetch(`http://127.0.0.1:${port}/api/config`)).status;
  const BRIVORA_WEB_PORT = String(port);
  try {
    await server('start', { BRIVORA_WEB_PORT, BRIVORA_TRUSTED_PROXIES: '127.0.0.1' });
    expect(await config()).toBe(401);
    await server('stop');
    await server('start', { BRIVORA_WEB_PORT, BRIVORA_START_AS_BEFORE: '1' });
    expect(await config()).toBe(401);
  } finally {
    await server('stop');
  }
});
