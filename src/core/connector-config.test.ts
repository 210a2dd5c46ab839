import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import {
  mutateConnectorServiceEnabled,
  mutatePublicConnectorAdapter,
  readConnectorConfig,
  readConnectorServiceEnabled,
  readPublicConnectorConfig,
  triggerConnectorRestart,
  updateConnectorAdapterSettings,
} from './connector-config.ts';

const connectors = 'data/config/connectors.json';
const token = '123456789:a-secret-of-the-bot';
const nothing = { enabled: false, settings: {}, configuredSecrets: [] };

test('a home without connectors shows the whole catalogue, and the first change makes a sealed file', async () => {
  await using home = await tempHome();
  expect(await readPublicConnectorConfig(home.root)).toEqual({
    serviceEnabled: false,
    adapters: { discord: nothing, telegram: nothing, slack: nothing, feishu: nothing },
  });
  expect((await mutatePublicConnectorAdapter('telegram', { enabled: false }, home.root)).adapterChanged).toBe(false);
  expect(await readdir(home.path('data'))).toEqual(['state']);
  const change = { enabled: true, set: { inboxPush: false }, setSecrets: { botToken: ` ${token}\n` } };
  const shown = { enabled: true, settings: { inboxPush: false }, configuredSecrets: ['botToken'] };
  expect(await mutatePublicConnectorAdapter('telegram', change, home.root)).toEqual({
    serviceEnabled: true,
    serviceChanged: true,
    adapterChanged: true,
    adapter: shown,
  });
  expect((await readPublicConnectorConfig(home.root)).adapters['telegram']).toEqual(shown);
  expect((await readConnectorConfig(home.root)).adapters['telegram']?.settings['botToken']).toBe(token);
  expect(await readFile(home.path(connectors), 'utf8')).not.toContain('inboxPush');
  expect((await stat(home.path(connectors))).mode & 0o777).toBe(0o600);
  expect(await mutatePublicConnectorAdapter('telegram', change, home.root)).toMatchObject({ adapterChanged: false, serviceChanged: false });
});

test.for([
  ['matrix', { enabled: true }, 'Unknown connector: matrix'],
  ['telegram', {}, 'Connector adapter mutation is empty.'],
  ['telegram', { set: { toString: 'x' } }, 'Unknown connector setting: telegram.toString'],
  ['telegram', { set: { botToken: token } }, 'Connector secret botToken requires an explicit secret action.'],
  ['telegram', { unset: ['botToken'] }, 'Connector secret botToken requires an explicit secret action.'],
  ['telegram', { setSecrets: { chatId: token } }, 'Unknown connector secret: telegram.chatId'],
  ['telegram', { removeSecrets: ['appToken'] }, 'Unknown connector secret: telegram.appToken'],
  ['telegram', { setSecrets: { botToken: 'x'.repeat(19) } }, 'Connector secret botToken is too short or malformed to store.'],
  ['telegram', { setSecrets: { botToken: `${token} ${token}` } }, 'Connector secret botToken is too short or malformed to store.'],
] as const)('%s %j is refused and changes nothing', async ([id, change, message]) => {
  const content = JSON.stringify({ adapters: { telegram: { enabled: true, settings: { botToken: token } } } });
  await using home = await tempHome({ [connectors]: content });
  await expect(mutatePublicConnectorAdapter(id, { ...change }, home.root)).rejects.toThrow(message);
  expect(await readFile(home.path(connectors), 'utf8')).toBe(content);
});

test('a plain file is read, sealed by the next change, and a secret goes with an empty text', async () => {
  const telegram = { enabled: true, settings: { botToken: token, chatId: '1' } };
  await using home = await tempHome({ [connectors]: { adapters: { telegram, matrix: { settings: { accessToken: token, room: 'r' } } } } });
  await mutatePublicConnectorAdapter('telegram', { setSecrets: { botToken: '' }, set: { chatId: '2' }, unset: ['chatId'] }, home.root);
  const { adapters } = await readPublicConnectorConfig(home.root);
  expect(Object.keys(adapters)).toEqual(['discord', 'telegram', 'slack', 'feishu', 'matrix']);
  expect(adapters['telegram']).toEqual({ ...nothing, enabled: true });
  expect(adapters['matrix']).toEqual({ ...nothing, settings: { accessToken: `****${token.slice(-4)}`, room: 'r' } });
  expect(await readFile(home.path(connectors), 'utf8')).toContain('$sealed');
});

test('changes at once all count, and the service is switched only when that changes something', async () => {
  await using home = await tempHome();
  await Promise.all([
    updateConnectorAdapterSettings('telegram', { ownerUserId: '1' }, home.root),
    updateConnectorAdapterSettings('telegram', { chatId: '2' }, home.root),
    mutatePublicConnectorAdapter('slack', { set: { inboxPush: true } }, home.root),
  ]);
  const { adapters } = await readConnectorConfig(home.root);
  expect([adapters['telegram']?.settings, adapters['slack']?.settings]).toEqual([{ ownerUserId: '1', chatId: '2' }, { inboxPush: true }]);
  expect(await mutateConnectorServiceEnabled(true, home.root)).toEqual({ serviceEnabled: true, serviceChanged: true });
  expect(await mutateConnectorServiceEnabled(true, home.root)).toEqual({ serviceEnabled: true, serviceChanged: false });
  expect(await readConnectorServiceEnabled(home.root)).toBe(true);
  await triggerConnectorRestart(home.root);
  expect(await readFile(home.path('data/control/restart-connector.flag'), 'utf8')).toMatch(/^\d{4}-.*Z\n$/);
});

test('the lock that a process of an older release left when it died is no hindrance', async () => {
  await using home = await tempHome();
  await mkdir(home.path('data/state/connector-config-mutation.lock'), { recursive: true });
  expect(await mutateConnectorServiceEnabled(true, home.root)).toEqual({ serviceEnabled: true, serviceChanged: true });
});

test('a file that cannot be read stays, and every use says which one it is and what helps', async () => {
  await using home = await tempHome();
  await updateConnectorAdapterSettings('telegram', { chatId: '1' }, home.root);
  await writeFile(home.path('sealing.key'), Buffer.alloc(32, 1).toString('base64'));
  const content = await readFile(home.path(connectors), 'utf8');
  const told = /connectors\.json cannot be used: .*does not authenticate.*\. Remove the file to start afresh$/;
  await expect(readPublicConnectorConfig(home.root)).rejects.toThrow(told);
  await expect(updateConnectorAdapterSettings('telegram', { chatId: '2' }, home.root)).rejects.toThrow(told);
  expect(await readFile(home.path(connectors), 'utf8')).toBe(content);
});
