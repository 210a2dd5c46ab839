import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { reconcileActivation, resolveActivationContext } from './activation-runtime.ts';
import { readActivationReceipt, writeActivationReceipt, type ActivationReceipt } from './activation.ts';
import { resolveInstalledLayout } from './install-layout.ts';
import { emptyRuntimeStatus, type RuntimeClass } from './runtime-status.ts';

const identity = '0123456789abcdef';
const release = `2.0.0-${identity}`;
const pending: ActivationReceipt = {
  schemaVersion: 1,
  activeRelease: release,
  previousRelease: null,
  productVersion: '2.0.0',
  state: 'pending',
  activatedAt: '2030-01-01T00:00:00Z',
};

async function installation({ receipt = pending, platform = 'linux' }: { receipt?: unknown; platform?: string } = {}) {
  const home = await tempHome({ 'cli/activation.json': receipt, [`cli/releases/${release}/bin`]: '' });
  const env = {
    BRIVORA_INSTALL_ROOT: home.root,
    BRIVORA_RELEASE_DIR: home.path('cli/releases', release),
    BRIVORA_CONTENT_IDENTITY: identity,
  };
  const layout = resolveInstalledLayout({ env, platform })!;
  return { ...home, env, layout, context: () => resolveActivationContext({ env, layout }) };
}

const status = (runtimeClass: RuntimeClass, surface: string, contentIdentity?: string) => ({
  ...emptyRuntimeStatus('/home', runtimeClass, 'running'),
  owner: { surface, pid: 1, startedAt: null },
  provider: { kind: 'native', ...(contentIdentity !== undefined && { contentIdentity }) },
});

test('a release that runs well has proved itself; who only looks writes nothing', async () => {
  await using installed = await installation();
  await symlink(installed.path('cli/releases', release), installed.layout.currentPath);
  const context = await installed.context();
  expect(context).toMatchObject({ currentRelease: release, currentContentIdentity: identity, contentIdentity: identity });
  const running = { ...status('running', 'cli', identity), pendingActivation: { productVersion: '1', restartRequired: true } };

  expect((await reconcileActivation(running, context, { confirm: false })).pendingActivation).toBeNull();
  expect(await readActivationReceipt(installed.layout)).toEqual(pending);
  expect((await reconcileActivation(running, context, { confirm: true })).pendingActivation).toBeNull();
  expect(await readActivationReceipt(installed.layout)).toMatchObject({ state: 'confirmed', confirmedAt: expect.any(String) });
  expect(await readdir(installed.path('cli'))).toEqual(['activation.json', 'current', 'releases']);
});

test('a confirmation never covers a rollback, and one that fails is told', async () => {
  await using installed = await installation();
  await symlink(installed.path('cli/releases', release), installed.layout.currentPath);
  const context = await installed.context();
  const running = status('running', 'cli', identity);
  const rolledBack = await writeActivationReceipt(installed.layout, { ...pending, state: 'rolled_back', failureCode: 'ESTART' });
  expect((await reconcileActivation(running, context, { confirm: true })).pendingActivation).toMatchObject({ restartRequired: true });
  expect(await readActivationReceipt(installed.layout)).toEqual(rolledBack);
  await writeFile(installed.layout.activationPath, '{');
  const warnings: unknown[] = [];
  const options = { confirm: true, activationWarning: (error: unknown) => warnings.push(error) };
  expect((await reconcileActivation(running, context, options)).pendingActivation).not.toBeNull();
  expect(warnings).toEqual([expect.objectContaining({ message: expect.stringContaining('activation metadata is unreadable: ') })]);
});

const waits = 'A newly installed Brivora release is waiting for this Runtime to restart';
const differs = 'The installed Brivora package differs from the running Runtime';
test.for<[given: ReturnType<typeof status>, current: string, reason: string | undefined]>([
  [status('absent', 'cli'), release, 'The newly installed Brivora release has not completed its first successful start'],
  [status('running', 'desktop', identity), release, waits],
  [status('running', 'cli-server', 'f'.repeat(16)), release, waits],
  [status('running', 'cli-server'), 'other', differs],
  [status('running', 'cli', identity), 'other', undefined],
  [status('running', 'desktop'), 'other', undefined],
])('%#: a new release %s', async ([given, current, reason]) => {
  await using installed = await installation({ platform: 'win32' });
  await mkdir(installed.path('cli/releases/other'));
  await writeFile(installed.layout.currentPath, ` ${current}\r\n`);
  const { pendingActivation } = await reconcileActivation(given, await installed.context(), { confirm: false });
  expect(pendingActivation?.reason).toBe(reason);
  expect(pendingActivation?.restartRequired).toBe(reason && given.class !== 'absent');
});

test('the pointer to the release in use leads nowhere else', async () => {
  await using installed = await installation({ platform: 'win32' });
  expect(await installed.context()).toMatchObject({ currentRelease: null, receipt: pending });
  await writeFile(installed.layout.currentPath, '..');
  await expect(installed.context()).rejects.toThrow('Brivora active release name is invalid');
  await using linked = await installation();
  await symlink(linked.path('cli'), linked.layout.currentPath);
  await expect(linked.context()).rejects.toMatchObject({ code: 'EACTIVATION' });
});

test.for<[object, 'valid' | 'invalid']>([
  [{ confirmedAt: '', other: 1 }, 'valid'],
  [{ previousRelease: 'old' }, 'valid'],
  [{ previousRelease: release }, 'invalid'],
  [{ previousRelease: undefined }, 'invalid'],
  [{ failureCode: 'eStart' }, 'invalid'],
  [{ activatedAt: 'yesterday' }, 'invalid'],
])('a receipt with %j is %s', async ([changes, outcome]) => {
  await using installed = await installation({ receipt: { ...pending, ...changes } });
  const read = readActivationReceipt(installed.layout);
  if (outcome === 'invalid') await expect(read).rejects.toThrow('Brivora CLI activation metadata is invalid');
  else expect(JSON.parse(JSON.stringify(await read))).toEqual({ ...pending, ...('previousRelease' in changes && changes) });
});

test('without an installer there is nothing to wait for', async () => {
  const env = { BRIVORA_INSTALL_ROOT: '/opt/brivora', BRIVORA_RELEASE_DIR: '/opt/brivora/cli/elsewhere' };
  expect(resolveInstalledLayout({ env })).toBeNull();
  const context = await resolveActivationContext({ env: {} });
  expect(context).toMatchObject({ layout: null, contentIdentity: null });
  const given = status('running', 'cli');
  expect(await reconcileActivation(given, context, { confirm: true })).toEqual(given);
});
