import { execFile } from 'node:child_process';
import { chmod, mkdir, symlink } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { startControlServer } from '@corvask/guardian-runtime/control-server.ts';
import { hasSshServer, sshNetwork } from '@corvask/testing/ssh-host.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import {
  inspectLocalMachine,
  inspectMachineFleet,
  inspectRegisteredMachine,
  REMOTE_INVENTORY_COMMAND,
  type RemoteInventoryOptions,
} from './machine-inventory.ts';
import { SshCommandError } from './ssh-failure.ts';

const run = promisify(execFile);

async function computer(files: Record<string, unknown> = {}) {
  const home = await tempHome(files);
  return { ...home, options: { env: {}, supervisorRoot: home.path('settings'), homeDir: home.root } };
}
const gpu = { key: 'gpu', displayName: 'GPU', sshTarget: 'owner@gpu', sshPort: 2222, isDefault: false };

test('this computer tells of its projects, whether they run and where, and no more', async () => {
  await using here = await computer({
    '.brivora/data/config/nerith-project.json': { version: 1, product: 'nano' },
    'settings/config.json': { schemaVersion: 2, defaultProject: 'desk', projects: { desk: { home: '~/desk', port: 5 } } },
  });
  const stop = await startControlServer({
    home: here.path('.brivora'),
    log: console.error,
    methods: {
      'runtime.status': () => ({
        state: 'running',
        owner: { surface: 'cli', pid: 4711 },
        endpoints: { web: 'http://127.0.0.1:47331/' },
        components: { nerith: 'ready', uta: 7 },
        uptimeSeconds: 9,
        detail: 'secret',
      }),
    },
  });
  try {
    const { machine } = await inspectLocalMachine(here.options);
    expect(machine).toMatchObject({ key: 'local', displayName: 'This computer', connection: 'local', defaultProject: 'desk', issue: null });
    const [usual, desk] = machine.projects;
    expect(usual).toMatchObject({ key: 'default', home: here.path('.brivora'), product: 'nano', available: true, isDefault: false });
    expect(usual?.runtime).toEqual({
      class: 'running',
      state: 'running',
      ownerSurface: 'cli',
      uptimeSeconds: 9,
      webEndpoint: 'http://127.0.0.1:47331',
      components: { nerith: 'ready' },
    });
    expect(desk).toMatchObject({
      key: 'desk',
      port: 5,
      available: false,
      product: 'trader',
      runtime: { class: 'absent', ownerSurface: null },
    });
  } finally {
    await stop();
  }
});

test('the fleet is this computer and all others, of which few are asked at once', async () => {
  const machines = Object.fromEntries(
    ['i', 'h', 'g', 'f', 'e', 'd', 'c', 'b', 'a'].map((key) => [key, { displayName: `Box ${key}`, sshTarget: key, enabled: key !== 'd' }]),
  );
  await using here = await computer({ 'settings/machines.json': { schemaVersion: 1, machines } });
  const text = JSON.stringify(await inspectLocalMachine(here.options));
  const asked: string[] = [];
  let [open, most] = [0, 0];
  const runSshCommand: RemoteInventoryOptions['runSshCommand'] = async ({ destination }) => {
    asked.push(destination);
    most = Math.max(most, ++open);
    for (let left = destination === 'a' ? 50 : 5; left > 0; left -= 1) await turn(); // the first one answers last
    open -= 1;
    return text;
  };
  const fleet = await inspectMachineFleet({ ...here.options, runSshCommand });
  expect(fleet.machines.map(({ key, connection }) => `${key} ${connection}`)).toEqual([
    'local local',
    'a online',
    'b online',
    'c online',
    'd offline',
    'e online',
    'f online',
    'g online',
    'h online',
    'i online',
  ]);
  expect(fleet.machines[1]).toMatchObject({ displayName: 'Box a', sshTarget: 'a', projects: [{ key: 'default' }] });
  expect(fleet.machines[4]?.issue).toEqual({ code: 'EMACHINEDISABLED', message: 'Machine is disabled; enable it before connecting.' });
  expect(most).toBe(4);
  expect(asked).not.toContain('d');
});

const schemaMessage = 'Remote Brivora uses an incompatible Machine inventory schema.';
const invalidMessage = 'Remote Brivora returned an invalid Machine inventory.';
const web = (webEndpoint: string) => (text: string) => text.replace('"webEndpoint":null', `"webEndpoint":"${webEndpoint}"`);
test.for<[change: (text: string) => string, message: string | undefined]>([
  [(text) => text.replace('"issue":null', '"issue":null,"new":1'), undefined],
  [(text) => `Welcome\n${text}`, 'Remote Brivora returned invalid inventory JSON.'],
  [(text) => text.replace('"schemaVersion":1', '"schemaVersion":2'), schemaMessage],
  [(text) => text.replace(/"generatedAt":"[^"]*"/, '"generatedAt":"yesterday"'), invalidMessage],
  [(text) => text.replace('This computer', 'a'.repeat(81)), invalidMessage],
  [(text) => text.replace('This computer', String.raw`\u001b[2J`), invalidMessage],
  [web('http://127.0.0.1:47331'), undefined],
  [web('http://10.0.0.1:47331'), invalidMessage],
  [web('http://owner@127.0.0.1:47331'), invalidMessage],
])('%#: another computer says %s: %s', async ([change, message]) => {
  await using there = await computer();
  const text = change(JSON.stringify(await inspectLocalMachine(there.options)));
  const machine = await inspectRegisteredMachine(gpu, { runSshCommand: async () => text });
  expect(machine).toMatchObject({ key: 'gpu', displayName: 'GPU', sshTarget: 'owner@gpu' });
  expect(machine.issue).toEqual(message === undefined ? null : { code: 'EINCOMPATIBLE', message });
  expect(machine.connection).toBe(message === undefined ? 'online' : 'incompatible');
});

test.for([
  [255, 'owner@gpu: Permission denied (publickey).', 'unauthorized', 'ESSHAUTH'],
  [255, 'REMOTE HOST IDENTIFICATION HAS CHANGED!\nHost key verification failed.', 'unauthorized', 'ESSHHOSTKEY'],
  [255, 'ssh: connect to host gpu port 22: Connection refused', 'offline', 'ESSHUNAVAILABLE'],
  [null, '.bashrc: nvm: command not found', 'offline', 'ESSHUNAVAILABLE'],
  [127, 'sh: 1: exec: brivora: nicht gefunden', 'incompatible', 'ECLIMISSING'],
  [1, 'Could not read projects: permission denied', 'incompatible', 'EINCOMPATIBLE'],
] as const)('%s: %s', async ([status, stderr, connection, code]) => {
  const failure = new SshCommandError('Remote SSH command failed', { stderr, status });
  const machine = await inspectRegisteredMachine(gpu, { runSshCommand: () => Promise.reject(failure) });
  expect(machine).toMatchObject({ connection, issue: { code }, projects: [], capabilities: { openTunnel: false } });
});

test('the launcher of another computer is found on its path or where it is installed', async () => {
  const script = '#!/bin/sh\necho $0 "$@"\n';
  await using there = await tempHome({ 'bin/brivora': script, '.brivora/bin/brivora': script });
  await mkdir(there.path('empty'));
  for (const file of ['bin/brivora', '.brivora/bin/brivora']) await chmod(there.path(file), 0o755);
  const ask = (path: string, home: string) =>
    run('/bin/sh', ['-c', REMOTE_INVENTORY_COMMAND], { env: { PATH: there.path(path), HOME: there.path(home) } });
  expect(await ask('bin', '.')).toMatchObject({ stdout: `${there.path('bin/brivora')} machine inspect local --json\n` });
  expect(await ask('empty', '.')).toMatchObject({ stdout: `${there.path('.brivora/bin/brivora')} machine inspect local --json\n` });
  await expect(ask('empty', 'empty')).rejects.toMatchObject({
    code: 127,
    stderr: 'Brivora CLI is not installed\n',
  });
});

test.skipIf(!hasSshServer)('another computer tells over SSH of its projects, one without a launcher does not', async () => {
  const machines = { far: { displayName: 'Far', sshTarget: 'far' }, bare: { displayName: 'Bare', sshTarget: 'bare' } };
  await using here = await computer({
    'settings/machines.json': { schemaVersion: 1, machines },
    'far/.config/brivora/config.json': { schemaVersion: 2, projects: { desk: { home: '~/desk' } } },
  });
  const before = process.env['PATH'];
  const network = await sshNetwork(here.root);
  await using hosts = new AsyncDisposableStack();
  for (const name of ['far', 'bare']) hosts.use(await network.open(name));
  await mkdir(here.path('far/.brivora/bin'), { recursive: true });
  await symlink(resolve(import.meta.dirname, '../../../bin/brivora'), here.path('far/.brivora/bin/brivora'));
  process.env['PATH'] = network.path;
  try {
    const [, bare, far] = (await inspectMachineFleet(here.options)).machines;
    expect(bare).toMatchObject({ connection: 'incompatible', issue: { code: 'ECLIMISSING' } });
    expect(far).toMatchObject({ connection: 'online', projects: [{ key: 'default' }, { key: 'desk', home: here.path('far/desk') }] });
  } finally {
    process.env['PATH'] = before;
  }
});
