import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { MachineInventory } from '@corvask/cli/inventory-record.ts';
import { WebRelay } from '@corvask/cli/web-relay.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { protocol } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { installConnectionSwitching } from './connection-switching.ts';
import { isWindowPage } from './window-page.ts';

const projectOf = (key: string, webEndpoint: string | null) => ({
  key,
  id: `id-${key}`,
  displayName: key,
  available: true,
  runtime: { webEndpoint },
});

/** A window at home in its own system, beside another one on this computer, "lab". */
async function opened(files: Record<string, string> = { 'ui/index.html': '<p>Brivora</p>', 'bridge.ts': '' }) {
  const home = await tempHome(files);
  const toolkit = useToolkit();
  const other = createServer((_incoming, outgoing) =>
    outgoing
      .writeHead(200, { 'content-type': 'application/json' })
      .end('{"project":{"id":"id-lab"},"authed":true,"tokenConfigured":false}'),
  );
  await once(other.listen(0, '127.0.0.1'), 'listening');
  const { port } = other.address() as AddressInfo;
  const machine = {
    key: 'local',
    displayName: 'This computer',
    projects: [projectOf('lab', `http://127.0.0.1:${port}`), projectOf('own', null)],
  } as unknown as MachineInventory;
  const far = { key: 'far', displayName: 'Far', projects: [projectOf('own', null)] } as unknown as MachineInventory;

  const log: string[] = [];
  /** What goes wrong next, by the name of the step. */
  const faults: Record<string, string | undefined> = {};
  const step = async (name: string) => {
    const reason = faults[name];
    log.push(name);
    if (reason !== undefined) throw new Error(reason);
  };
  let isRunning = true;
  let relay: WebRelay | undefined;
  protocol.handle('app', () => new Response('own', { status: isRunning && faults['page'] === undefined ? 200 : 503 }));
  const window = toolkit.open('app://brivora/');
  const switching = installConnectionSwitching({
    window,
    project: { id: 'id-own', displayName: 'Own' },
    local: {
      async suspend() {
        log.push(`at ${new URL(window.webContents.getURL()).protocol}`);
        isRunning = false;
        await step('suspend');
      },
      async resume() {
        await step('resume');
        isRunning = true;
      },
      isRunning: () => isRunning && faults['end'] === undefined,
    },
    diagnostics: { write: () => undefined },
    bridgePath: home.path('bridge.ts'),
    uiRoot: home.path('ui'),
    env: {},
    openRelay: (options) => {
      log.push('relay');
      const inspected = { schemaVersion: 1, generatedAt: '' } as const;
      relay = new WebRelay({
        ...options,
        inspectFleet: () => Promise.resolve({ ...inspected, machines: [machine, far] }),
        inspectLocal: () => Promise.resolve({ ...inspected, machine }),
      });
      return relay;
    },
  });
  const ask = (name: string, ...given: unknown[]) => toolkit.invoke(window, `brivora:desktop-${name}`, ...given);
  return {
    toolkit,
    window,
    switching,
    log,
    faults,
    ask,
    relay: () => relay,
    async [Symbol.asyncDispose]() {
      await switching.close();
      other.close();
      other.closeAllConnections();
      toolkit[Symbol.dispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

test('the window goes over to another system and comes back', async () => {
  await using at = await opened();
  const { ask, log, switching, window } = at;
  const integrated = { generation: 0, switching: false, target: { machine: 'local', project: '@desktop-current', projectName: 'Own' } };
  expect(await ask('connection:status')).toMatchObject(integrated);
  expect(log).toEqual([]);
  const projectsOf = async () =>
    ((await ask('connection:fleet')) as { machines: MachineInventory[] }).machines.map(({ projects }) => projects.map(({ key }) => key));
  expect(await projectsOf()).toEqual([['@desktop-current', 'lab'], ['own']]);
  await ask('connection:return-integrated');
  /** Which of the two the page may lead to. */
  const ways = () => ['app://brivora/', `${at.relay()?.originUrl()}/`].map((address) => switching.mayShow(address));
  expect(ways()).toEqual([true, false]);

  const [first, second] = await Promise.allSettled([ask('connection:connect', 'local', 'lab'), ask('connection:connect', 'local', 'lab')]);
  expect(first).toMatchObject({ value: { generation: 1, target: { machine: 'local', project: 'lab' } } });
  expect(String(second.status === 'rejected' && second.reason)).toContain('A connection switch is already in progress.');
  expect(log).toEqual(['relay', 'at http:', 'suspend']); // given up only once the other page was there
  expect(window.webContents.getURL()).toBe(`${at.relay()?.originUrl()}/settings`);
  expect(ways()).toEqual([false, true]);
  expect(await ask('connection:status')).toMatchObject({ generation: 1 });
  expect(await projectsOf()).toEqual([['lab', 'own'], ['own']]);
  await expect(ask('connection:connect', 'local', 'lab')).rejects.toThrow('Use the relay connection chooser while in separated mode.');

  await ask('connection:return-integrated');
  expect(log.slice(3)).toEqual(['resume']);
  expect(window.webContents.getURL()).toBe('app://brivora/settings');
  expect(await ask('connection:status')).toMatchObject(integrated);
  expect((await fetch(`${at.relay()?.originUrl()}/api/version`)).status).toBe(503);
});

test.for([
  { name: 'a system that does not run', project: 'own', message: 'is not running with a Web endpoint' },
  { name: 'an interface that is gone', files: { 'bridge.ts': '' }, message: 'Desktop app files are unavailable.' },
  { name: 'a bridge that is gone', files: { 'ui/index.html': '' }, message: 'Desktop app files are unavailable.' },
])('$name leaves the window where it is', async ({ project = 'lab', files, message }) => {
  await using at = await opened(files);
  await expect(at.ask('connection:connect', 'local', project)).rejects.toThrow(message);
  expect(at.log).toEqual(['relay']);
  expect(at.toolkit.system.boxes).toEqual([]); // the page says it
  expect(at.window.webContents.getURL()).toBe('app://brivora/');
  expect(await at.ask('connection:status')).toMatchObject({ generation: 0, switching: false });
});

test('a page that does not load, or has lost its system by then, leads the window back to its own', async () => {
  await using at = await opened();
  const { window } = at;
  const load = window.loadURL.bind(window);
  const begun: string[] = [];
  window.webContents.navigationHistory.clear = () => void begun.push(window.webContents.getURL());
  for (const fault of [
    async (address: string) => load(new URL('/missing.js', address).href),
    async (address: string) => {
      await load(address);
      at.relay()?.disconnect(); // as when its tunnel ends
    },
  ]) {
    window.loadURL = async (address) => (address.startsWith('app:') ? load(address) : fault(address));
    await expect(at.ask('connection:connect', 'local', 'lab')).rejects.toThrow(/HTTP 404|was lost/);
    expect(window.webContents.getURL()).toBe('app://brivora/settings');
    expect(begun.at(-1), 'no way back to the other').toBe('app://brivora/settings');
    expect(at.toolkit.system.boxes.at(-1)).toMatchObject({ detail: expect.stringMatching(/HTTP 404|was lost/) });
  }
  expect(at.log).toEqual(['relay']);
});

test.for([
  ['resume', 'Another Brivora runs this home.'],
  ['page', 'HTTP 503'],
  ['end', 'Brivora ended here while the window came back to it.'],
] as const)('a return that fails at its %s leaves the other system in the window', async ([fault, message]) => {
  await using at = await opened();
  await at.ask('connection:connect', 'local', 'lab');
  at.faults[fault] = message;
  await expect(at.ask('connection:return-integrated')).rejects.toThrow(message);
  expect(at.log.at(-1)).toBe('suspend');
  expect(at.window.webContents.getURL()).toBe(`${at.relay()?.originUrl()}/settings`);
  expect(await at.ask('connection:status')).toMatchObject({ target: { project: 'lab' }, switching: false });
  at.faults[fault] = undefined;
  await at.ask('connection:return-integrated');
  expect(at.window.webContents.getURL()).toBe('app://brivora/settings');
});

test('only the main window is answered, and only what makes sense', async () => {
  await using at = await opened();
  const other = at.toolkit.open('app://brivora/');
  await expect(at.toolkit.invoke(other, 'brivora:desktop-connection:status')).rejects.toThrow('only available in the main window');
  for (const [name, given, message] of [
    ['connection:connect', ['local', 5], 'Choose a running NerithProject.'],
    ['machine:plan', ['far'], 'Machine plan input is required.'],
    ['machine:apply', [{}], 'A reviewed Machine plan is required.'],
    ['machine:apply', ['long ago'], 'This Machine plan expired.'],
  ] as const) {
    await expect(at.ask(name, ...given)).rejects.toThrow(message);
  }
  expect(await at.ask('machine:operation')).toBeNull();
});

test.for([
  ['http://127.0.0.1:5/settings', true],
  ['http://127.0.0.1:5/api/workspaces/a/files/evil.html', false],
  ['http://127.0.0.1:5/%61pi/report.html', false],
  ['http://127.0.0.1:5/%61pi/%ff', false],
  ['http://127.0.0.1:5//api/report.html', false],
  ['http://127.0.0.1:5/relay/v1/status', false],
  ['http://127.0.0.1:6/', false],
  ['http://127.0.0.1:5@evil.example/', false],
  ['nonsense', false],
] as const)('the window shows %s by itself: %s', ([address, expected]) => {
  expect(isWindowPage(address, 'http://127.0.0.1:5')).toBe(expected);
  expect(isWindowPage(address.replace('http://127.0.0.1:5/', 'app://brivora/'), 'app://brivora')).toBe(expected);
});
