import { readdir, readFile, stat } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { parseMachineRegistry } from './machine-record.ts';
import {
  deriveMachineKey,
  readMachineRegistrySummary,
  registerMachine,
  registerMachineProfile,
  removeMachine,
  setMachineEnabled,
  validateMachineProfile,
} from './machine-registry.ts';

async function computer(registry?: unknown) {
  const home = await tempHome(registry === undefined ? {} : { 'settings/machines.json': registry });
  const options = { env: {}, supervisorRoot: home.path('settings'), homeDir: '/home/owner', cwd: '/work' };
  const stored = async () => JSON.parse(await readFile(home.path('settings/machines.json'), 'utf8')) as unknown;
  return { ...home, options, stored };
}

test('machines are added, switched off and removed, and what a newer release has added stays', async () => {
  const old = { note: 'kept', displayName: 'Old', sshTarget: 'old' };
  await using here = await computer({ schemaVersion: 1, comment: 'mine', defaultMachine: 'old', machines: { zeta: old, old } });
  const added = await registerMachineProfile(
    { label: ' GPU rig (home) ', sshTarget: 'owner@gpu', sshPort: 2222, identityFile: '~/.ssh/id_ed25519' },
    here.options,
  );
  const gpu = {
    id: expect.stringMatching(/^[0-9a-f]{32}$/),
    displayName: 'GPU rig (home)',
    sshTarget: 'owner@gpu',
    sshPort: 2222,
    identityFile: '/home/owner/.ssh/id_ed25519',
    enabled: true,
  };
  expect(added).toEqual({ ...gpu, key: 'gpu-rig-home', isDefault: false });
  expect(await registerMachine({ key: 'build-box_2', sshTarget: 'box' }, here.options)).toMatchObject({ displayName: 'Build Box 2' });
  await setMachineEnabled('gpu-rig-home', false, here.options);
  const summary = await readMachineRegistrySummary(here.options);
  expect(summary.defaultMachine).toBe('old');
  expect(summary.machines.map(({ key }) => key)).toEqual(['build-box_2', 'gpu-rig-home', 'old', 'zeta']);
  expect(summary.machines[2]).toEqual({ ...old, key: 'old', isDefault: true });
  await removeMachine('old', here.options);
  await removeMachine('build-box_2', here.options);
  expect(await here.stored()).toEqual({
    comment: 'mine',
    schemaVersion: 1,
    defaultMachine: 'local',
    machines: { zeta: old, 'gpu-rig-home': { ...gpu, enabled: false } },
  });
  expect(await readdir(here.options.supervisorRoot)).toEqual(['machines.json']);
});

test('launchers that add machines at the same moment lose none', async () => {
  await using here = await computer();
  expect(await readMachineRegistrySummary(here.options)).toEqual({ defaultMachine: 'local', machines: [] });
  await Promise.all(
    Array.from({ length: 20 }, (_, index) => registerMachineProfile({ label: `Box #${index}`, sshTarget: 'x' }, here.options)),
  );
  expect((await readMachineRegistrySummary(here.options)).machines).toHaveLength(20);
  expect((await stat(here.options.supervisorRoot)).mode & 0o777).toBe(0o700);
});

test('what cannot be added leaves the file as it was', async () => {
  const registry = { schemaVersion: 1, machines: { box: { id: 'a'.repeat(32), displayName: 'Box', sshTarget: 'box' } } };
  await using here = await computer(registry);
  const add = (input: object) => registerMachine({ key: 'new', sshTarget: 'x', ...input }, here.options);
  await expect(add({ key: 'box' })).rejects.toThrow('Machine "box" is already registered.');
  await expect(add({ key: 'local' })).rejects.toThrow('The implicit local machine cannot be replaced.');
  await expect(add({ id: 'a'.repeat(32) })).rejects.toThrow('is already registered.');
  await expect(add({ sshTarget: '-oProxyCommand=x' })).rejects.toThrow('sshTarget contains unsupported characters.');
  await expect(add({ enabled: 'no' })).rejects.toThrow('machines.new.enabled must be a boolean.');
  await expect(setMachineEnabled('constructor', true, here.options)).rejects.toThrow('Machine "constructor" is not registered.');
  const summary = await readMachineRegistrySummary(here.options);
  for (const [label, message] of [
    ['Box', 'Machine label "Box" is already registered.'],
    ['local', 'Machine label cannot be'],
    ['a\tb', 'label must contain 1-80 printable characters.'],
  ] as const) {
    expect(() => validateMachineProfile({ label, sshTarget: 'x' }, summary)).toThrow(message);
    await expect(registerMachineProfile({ label, sshTarget: 'x' }, here.options)).rejects.toThrow(message);
  }
  expect(await here.stored()).toEqual(registry);
});

test('a registry that cannot be used is never replaced', async () => {
  await using here = await computer({ schemaVersion: 2 });
  const added = registerMachine({ key: 'box', sshTarget: 'x' }, here.options);
  await expect(added).rejects.toMatchObject({
    code: 'ENEWERMACHINECONFIG',
    message: 'Machine registry schema 2 requires a newer Brivora.',
  });
  expect(await here.stored()).toEqual({ schemaVersion: 2 });
});

const box = { displayName: 'Box', sshTarget: 'box' };
const machines = (value: unknown) => ({ schemaVersion: 1, machines: value });
test.for<[unknown, string]>([
  [null, 'Machine registry must be a JSON object.'],
  [{ schemaVersion: '1' }, 'Machine registry schemaVersion must be 1.'],
  [{ schemaVersion: 1, defaultMachine: 'box' }, 'defaultMachine "box" is not present in machines.'],
  [machines({ local: box }), 'machines.local is reserved for this computer.'],
  [machines({ ' box': box }), 'Machine key must begin with a lowercase letter and use only letters, numbers, "_", or "-".'],
  [machines({ a: { ...box, id: 'a'.repeat(32) }, b: { ...box, id: 'a'.repeat(32) } }), `Machine id "${'a'.repeat(32)}" is duplicated.`],
  [machines({ box: { sshTarget: 'box' } }), 'machines.box.displayName must be a non-empty string.'],
  [machines({ box: { ...box, displayName: 'a'.repeat(81) } }), 'machines.box.displayName must contain 1-80 printable characters.'],
  [machines({ box: { ...box, sshPort: 0 } }), 'machines.box.sshPort must be an integer between 1 and 65535.'],
  [machines({ box: { ...box, identityFile: 'id' } }), 'machines.box.identityFile must be an absolute local path.'],
])('%j is refused', ([value, message]) => {
  expect(() => parseMachineRegistry(value)).toThrow(expect.objectContaining({ message, code: 'EMACHINECONFIG' }));
});

test.for([
  ['My Server #1', [], 'my-server-1'],
  ['Local', [], 'local-2'],
  ['123 Build Box', ['build-box'], 'build-box-2'],
  ['###', [], 'machine'],
  ['a'.repeat(40), ['a'.repeat(32)], `${'a'.repeat(30)}-2`],
] as const)('%s beside %j becomes %s', ([label, existing, key]) => {
  expect(deriveMachineKey(label, existing)).toBe(key);
});
