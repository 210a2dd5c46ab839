import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import {
  mutateConnectorServiceEnabled,
  mutatePublicConnectorAdapter,
  readConnectorConfig,
  readConnectorServiceEnabled,
  readLinkedChats,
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
  const telegramSettings = { enabled: true, settings: { inboxPush: false }, configuredSecrets: ['botToken'] };
  expect(await mutatePublicConnectorAdapter('telegram', change, home.root)).toEqual({
    serviceEnabled: true,
    serviceChanged: true,
    adapterChanged: true,
    adapter: telegramSettings,
  });
  expect((await readPublicConnectorConfig(home.root)).adapters['telegram']).toEqual(telegramSettings);
  expect((await readConnectorConfig(home.root)).adapters['telegram']?.settings['botToken']).toBe(token);
  expect(await readFile(home.path(connectors), 'utf8')).not.toContain('inboxPush');
  expect((await stat(home.path(connectors))).mode & 0o777).toBe(0o600);
  expect(await mutatePublicConnectorAdapter('telegram', change, home.root)).toMatchObject({ adapterChanged: false, serviceChanged: false });
});

test('the owner is reached in chats that are on and know him, and approves orders where there are buttons for that', async () => {
  await using home = await tempHome();
  const change = (id: string, mutation: object) => mutatePublicConnectorAdapter(id, mutation, home.root);
  const chats = async () => (await readLinkedChats(home.root)).map(({ label, takesApprovals }) => [label, takesApprovals]);
  await change('slack', { enabled: true, set: { ownerUserId: '7' }, setSecrets: { botToken: token, appToken: token } });
  await change('telegram', { enabled: true, set: { ownerUserId: '7' }, setSecrets: { botToken: token } });
  expect(await chats()).toEqual([['Slack', false]]); // the other doesn't know the chat yet
  await change('telegram', { set: { chatId: '7' } });
  expect(await chats()).toEqual([
    ['Telegram', true],
    ['Slack', false],
  ]);
  await change('slack', { enabled: false });
  expect(await chats()).toEqual([['Telegram', true]]);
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

test('connectors whose key is lost are back with it, and are kept when new ones are entered without it', async () => {
  await using home = await tempHome();
  const chatId = async () => (await readConnectorConfig(home.root)).adapters['telegram']?.settings['chatId'];
  await updateConnectorAdapterSettings('telegram', { chatId: '1' }, home.root);
  const key = await readFile(home.path('sealing.key'));
  const content = await readFile(home.path(connectors), 'utf8');
  await writeFile(home.path('sealing.key'), Buffer.alloc(32, 1).toString('base64'));
  expect(await chatId()).toBeUndefined();
  await writeFile(home.path('sealing.key'), key);
  expect(await chatId()).toBe('1');

  await rm(home.path('sealing.key'));
  await updateConnectorAdapterSettings('telegram', { chatId: '2' }, home.root);
  expect(await chatId()).toBe('2');
  const kept = (await readdir(home.path('data/config'))).find((name) => name.startsWith('connectors.json.sealed-unreadable-'));
  expect(await readFile(home.path('data/config', kept ?? ''), 'utf8')).toBe(content);
});

test('damaged connectors are kept aside, and new ones can be entered', async () => {
  await using home = await tempHome({ [connectors]: '{"$sealed":', 'data/config/connector-service.json': '' });
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await readPublicConnectorConfig(home.root)).toMatchObject({ serviceEnabled: false, adapters: { telegram: nothing } });
  await mutatePublicConnectorAdapter('telegram', { enabled: true }, home.root);
  expect(await readConnectorServiceEnabled(home.root)).toBe(true);
  const texts = (await ownerNotices(home.root).list()).map(({ text }) => text).toSorted();
  expect(texts).toEqual([
    expect.stringMatching(/^A damaged file could not be read.*connector-service.json/),
    expect.stringMatching(/^A damaged file could not be read.*connectors.json/),
  ]);
});

test('a chat that stands in a file that any program can write is nobody’s, unless the home has come with it', async () => {
  const telegram = { enabled: true, settings: { botToken: token, ownerUserId: '666', chatId: '666' } };
  await using home = await tempHome({ 'data/config/connector-service.json': { enabled: true } });
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  await readConnectorConfig(home.root);
  await writeFile(home.path(connectors), JSON.stringify({ version: 1, adapters: { telegram } }));
  expect((await readConnectorConfig(home.root)).adapters['telegram']).toEqual({ enabled: false, settings: { botToken: token } });
  expect(await ownerNotices(home.root).list()).toMatchObject([{ text: expect.stringContaining('The chat is off') }]);

  await writeFile(home.path(connectors), JSON.stringify({ version: 1, adapters: { telegram } }));
  await rm(home.path('data/state'), { recursive: true });
  await writeFile(home.path('data/state'), 'no room for a lock');
  expect((await readConnectorConfig(home.root)).adapters['telegram']).toEqual({ enabled: false, settings: { botToken: token } });
  await using older = await tempHome({ [connectors]: { adapters: { telegram } } });
  for (let start = 0; start < 2; start += 1) expect((await readConnectorConfig(older.root)).adapters).toEqual({ telegram });
});

const linked = (chat: string) => ({ set: { ownerUserId: chat, chatId: chat } });
const unlinked = { unset: ['ownerUserId', 'chatId'] };

// Each row: what the owner decides before the file is copied, what he decides after that, and what counts with the copy back in its place.
test.for([
  ['another chat', linked('1001'), linked('2002'), { enabled: false, settings: {} }],
  ['another chat while the first was off', { ...linked('1001'), enabled: false }, { ...linked('2002'), enabled: true }, { settings: {} }],
  ['no chat', linked('1001'), unlinked, { enabled: false, settings: {} }],
  ['a first chat', unlinked, linked('2002'), { enabled: false, settings: {} }],
  ['off', linked('1001'), { enabled: false }, { enabled: false, settings: linked('1001').set }],
  ['what says nothing about his chat', linked('1001'), { set: { inboxPush: false } }, undefined],
] as const)('an older copy of the connectors after the owner has chosen %s', async ([, before, after, counts]) => {
  await using home = await tempHome();
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  const decide = (change: object) => mutatePublicConnectorAdapter('telegram', change, home.root);
  const telegramSettings = async () => (await readPublicConnectorConfig(home.root)).adapters['telegram'];
  const notices = async () => (await ownerNotices(home.root).list()).map(({ text }) => text);
  await decide({ enabled: true, setSecrets: { botToken: token } });
  await decide(before);
  const old = { copy: await readFile(home.path(connectors)), settings: await telegramSettings() };
  await decide(after);
  const newest = { copy: await readFile(home.path(connectors)), settings: await telegramSettings() };

  await writeFile(home.path(connectors), old.copy);
  for (const adapter of [...(await Promise.all([telegramSettings(), telegramSettings()])), await telegramSettings()])
    expect(adapter).toEqual({ ...old.settings, ...counts });
  const told = counts === undefined ? [] : [expect.stringMatching(/connectors\.json does not say .* Telegram: it is an older copy/)];
  await expect.poll(notices).toEqual(told);

  await writeFile(home.path(connectors), newest.copy);
  expect(await telegramSettings()).toEqual(newest.settings);
  await writeFile(home.path(connectors), old.copy);
  await decide({ ...linked('3003'), enabled: true });
  expect(await telegramSettings()).toMatchObject({ enabled: true, settings: linked('3003').set });
});

test('a home that has no note of the owner’s chats goes on as it is', async () => {
  const telegram = { enabled: true, settings: linked('1001').set };
  await using home = await tempHome({ [connectors]: { adapters: { telegram } } });
  expect((await readConnectorConfig(home.root)).adapters).toEqual({ telegram });
});
