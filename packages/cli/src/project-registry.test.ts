import { mkdir, symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { buildNerithProjectRegistry, readSupervisorNerithProjectRegistry } from './project-registry.ts';
import { parseSupervisorConfig } from './supervisor-config.ts';

test('a machine without settings has the usual project', async () => {
  await using machine = await tempHome();
  const home = machine.path('.brivora');
  expect(await readSupervisorNerithProjectRegistry({ supervisorRoot: machine.path('none') }, { homeDir: machine.root })).toEqual({
    defaultProject: 'default',
    projects: [
      {
        id: expect.stringMatching(/^nerith-project-/),
        key: 'default',
        displayName: 'Default NerithProject',
        home,
        port: 47_331,
        portAutomatic: true,
        isDefault: true,
      },
    ],
  });
});

test('projects come in the order of their keys, with their own values before those of the machine', () => {
  const keys = ['ab', 'a_b', 'a0', 'a-b'];
  const projects = Object.fromEntries(keys.map((key) => [key, { home: `~/${key}`, ...(key === 'ab' && { port: 5 }) }]));
  const config = parseSupervisorConfig({ schemaVersion: 2, defaultProject: 'ab', defaults: { port: 4 }, projects });
  const registry = buildNerithProjectRegistry(config, { homeDir: '/home/owner', platform: 'linux' });
  expect(registry.projects.map(({ key }) => key)).toEqual(['default', 'a-b', 'a0', 'a_b', 'ab']);
  expect(registry.projects.at(-1)).toMatchObject({ home: '/home/owner/ab', port: 5, portAutomatic: false, isDefault: true });
  expect(registry.projects[0]).toMatchObject({ port: 4, isDefault: false });
});

test('a file that cannot be used is told with its path', async () => {
  await using machine = await tempHome({ 'a/config.json': '{', 'b/config.json/x': '', 'c/config.json': { schemaVersion: 3 } });
  const registryOf = (root: string) => readSupervisorNerithProjectRegistry({ supervisorRoot: machine.path(root) });
  await expect(registryOf('a')).rejects.toThrow(`Invalid Supervisor configuration at ${machine.path('a/config.json')}: `);
  await expect(registryOf('b')).rejects.toThrow(`Could not read Supervisor configuration at ${machine.path('b/config.json')}: `);
  await expect(registryOf('c')).rejects.toMatchObject({
    code: 'ESUPERVISORSCHEMA',
    message:
      'Supervisor configuration schemaVersion 3 is newer than this Brivora (supports 2). Update Brivora to read this NerithProject configuration.',
  });
});

test.for<[home: string, platform: string, isFree: boolean]>([
  ['~/.brivora/desk', 'linux', false],
  ['~/.brivora/..desk', 'linux', false],
  ['~', 'linux', false],
  ['~/link/desk/new', 'linux', false],
  ['~/.brivora-desk', 'linux', true],
  ['~/.BRIVORA', 'linux', true],
  ['~/.BRIVORA', 'win32', false],
])('beside the usual home, %s is free on %s: %s', async ([home, platform, isFree]) => {
  await using machine = await tempHome({ 'settings/config.json': { schemaVersion: 2, projects: { desk: { home } } } });
  await mkdir(machine.path('.brivora'));
  await symlink(machine.path('.brivora'), machine.path('link'));
  const options = { homeDir: machine.root, platform };
  const checked = readSupervisorNerithProjectRegistry({ supervisorRoot: machine.path('settings') }, options);
  if (isFree) await checked;
  else await expect(checked).rejects.toThrow(`for NerithProject "Desk" overlaps NerithProject "Default NerithProject" at ${machine.root}`);
});

test('a project of which nobody has said where it lives is refused', () => {
  const config = parseSupervisorConfig({ schemaVersion: 2, defaults: { home: '/all' }, projects: { desk: {} } });
  expect(() => buildNerithProjectRegistry(config)).toThrow(expect.objectContaining({ code: 'EPROJECTHOME' }));
});
