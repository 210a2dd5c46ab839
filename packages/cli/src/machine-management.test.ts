import { remoteMachine } from '@corvask/testing/remote-machine.ts';
import { expect, test } from 'vitest';
import { DEFAULT_INSTALL_SOURCE } from './install-source.ts';
import { CLI_VERSION } from './installed-release.ts';
import { unavailableMachine } from './machine-inventory.ts';
import { createMachineManagement } from './machine-management.ts';
import { readMachineRegistrySummary, registerMachine, setMachineEnabled } from './machine-registry.ts';
import { connectRemote } from './remote-connection.ts';
import { SshCommandError } from './ssh-failure.ts';

/** A machine whose checkout runs, and the management of it from here. */
async function management() {
  const far = await remoteMachine();
  await far.install();
  const running = {
    protocol: 1,
    class: 'running',
    home: '/far',
    owner: { surface: 'cli-server', pid: 7 },
    endpoints: { web: 'http://127.0.0.1:47331' },
    provider: { kind: 'source', root: '/srv/app' },
  };
  await far.setAnswers({
    version: CLI_VERSION,
    'version.json': { version: CLI_VERSION, installSource: DEFAULT_INSTALL_SOURCE },
    'status.json': running,
  });
  const registry = { env: {}, supervisorRoot: `${far.home}/supervisor` };
  const clock = { ms: Date.parse('2026-01-01T00:00:00Z') };
  const projects = [{ key: 'desk', displayName: 'Desk', home: '/far/desk', available: true, runtime: { class: 'running' } }];
  const manage = createMachineManagement({
    registry,
    signal: new AbortController().signal,
    now: () => clock.ms,
    connect: (options, context) => connectRemote(options, { ...context, shell: { query: far.run, change: far.run } }),
    inspect: async (machine) => ({ ...unavailableMachine(machine, 'online', '', ''), projects: projects as never }),
  });
  return Object.assign(far, { running, registry, clock, projects, manage });
}

const add = { mode: 'add', label: 'GPU rig (home)', sshTarget: 'far' };

test('a machine is added once its plan was read, and only once', async () => {
  await using far = await management();
  const { manage, registry } = far;
  const plan = await manage.plan(add);
  expect(plan).toMatchObject({
    mode: 'add',
    machine: { key: null, label: add.label, sshTarget: 'far' },
    project: null,
    installedVersion: CLI_VERSION,
    runtime: 'running · cli-server',
    actions: [],
    blocker: null,
    deferredUpdate: true,
    expiresAt: '2026-01-01T00:05:00.000Z',
  });
  expect((await readMachineRegistrySummary(registry)).machines).toEqual([]);

  const applying = manage.apply(plan.id, async () => {
    expect(manage.busy).toBe(true);
    await expect(manage.plan(add)).rejects.toThrow('Wait for the current Machine operation to finish.');
    await expect(manage.apply('another')).rejects.toThrow('Another Machine operation is in progress.');
  });
  expect(await applying).toMatchObject({ machineKey: 'gpu-rig-home', inventory: { connection: 'online' } });
  expect(manage.busy).toBe(false);
  expect(manage.currentOperation()).toMatchObject({ planId: plan.id, phase: 'succeeded', stage: 'verifying', error: null });
  await expect(manage.apply(plan.id)).rejects.toThrow('This Machine plan expired.');
  await expect(manage.plan(add)).rejects.toThrow('Machine label "GPU rig (home)" is already registered.');
});

test('what has changed since the plan was read stops its application', async () => {
  await using far = await management();
  const { manage, registry, projects, clock } = far;
  await registerMachine({ key: 'gpu', sshTarget: 'far' }, registry);
  const upgrade = { mode: 'upgrade', machineKey: 'gpu', projectKey: 'desk' };
  const { id } = await manage.plan(upgrade);
  expect((await far.calls()).at(-1)).toBe('server status --json --home /far/desk');
  await far.setAnswers({ 'status.json': { ...far.running, class: 'absent' } });
  await expect(manage.apply(id)).rejects.toThrow('Remote state changed since the probe.');
  expect(manage.currentOperation()).toMatchObject({ phase: 'failed', error: expect.stringContaining('Remote state changed') });

  const moved = await manage.plan(upgrade);
  projects[0]!.home = '/far/elsewhere';
  await expect(manage.apply(moved.id)).rejects.toThrow('The Machine profile changed.');
  const stopped = await manage.plan(upgrade);
  projects[0]!.runtime.class = 'absent';
  await expect(manage.apply(stopped.id)).rejects.toThrow('The selected NerithProject is no longer running on this Machine.');

  const late = await manage.plan({ mode: 'upgrade', machineKey: 'gpu' });
  clock.ms += 5 * 60_000 + 1;
  await expect(manage.apply(late.id)).rejects.toThrow('This Machine plan expired.');
  await setMachineEnabled('gpu', false, registry);
  await expect(manage.plan({ mode: 'upgrade', machineKey: 'gpu' })).rejects.toThrow('is disabled');
});

test('a plan that cannot be applied is shown with its reason', async () => {
  await using far = await management();
  await far.setAnswers({ 'status.json': { ...far.running, class: 'unhealthy' } });
  const { id, blocker } = await far.manage.plan(add);
  expect(blocker).toContain('Remote Runtime is unhealthy');
  await expect(far.manage.apply(id)).rejects.toThrow(blocker ?? '');
  far.run = () => Promise.reject(new SshCommandError('Remote SSH command failed', { stderr: 'tail: disk full\n', status: 1 }));
  await expect(far.manage.plan(add)).rejects.toThrow('Remote SSH command failed: tail: disk full');
  for (const given of [null, { mode: 'add', label: 'x' }, { mode: 'remove' }]) {
    await expect(far.manage.plan(given)).rejects.toThrow('Enter an SSH target and Machine label.');
  }
});

test('only the last 32 plans are kept', async () => {
  await using far = await management();
  const { run } = far;
  const said = new Map<string, Promise<string>>();
  far.run = (command) => {
    const answer = said.get(command) ?? run(command);
    said.set(command, answer);
    return answer;
  };
  const plans = [];
  for (let count = 0; count < 33; count += 1) plans.push(await far.manage.plan(add));
  await expect(far.manage.apply(plans[0]?.id ?? '')).rejects.toThrow('expired');
  expect(await far.manage.apply(plans[1]?.id ?? '')).toMatchObject({ machineKey: 'gpu-rig-home' });
});
