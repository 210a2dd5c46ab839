import { mkdir, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { openWorkspaceLists } from '../lifecycle/workspace-lists.ts';
import { createConnectorDesks } from './desks.ts';

const desk = '---\ntitle: Chat\nconnectorDesk: telegram\nwhen: { kind: every, every: 4h }\n---\n';

test('the chat of an older home stays with the workspace that answers there, until the owner gives it to another one', async () => {
  await using home = await tempHome({ 'workspaces/b/.nerith/issues/chat.md': desk });
  const workspaces = ['a', 'b', 'c'].map((id) => ({ id, tag: id, dir: home.path('workspaces', id), createdAt: '' }));
  await writeFile(home.path('workspaces.json'), JSON.stringify({ version: 1, workspaces }));
  const start = async () => {
    const lists = await openWorkspaceLists({ launcherRoot: home.root, hasSessions: () => true, log: recordedLogger().logger });
    const desks = createConnectorDesks({ ...lists, resumeRegistry: { get: () => undefined } });
    await desks.noteChats();
    return { ...desks, answers: async () => (await desks.connectorDesk('telegram'))?.wsId };
  };
  expect(await (await start()).answers()).toBe('b');
  await mkdir(home.path('workspaces/a/.nerith/issues'), { recursive: true });
  await writeFile(home.path('workspaces/a/.nerith/issues/telegram-phone-desk.md'), desk); // by its agent
  await mkdir(home.path('workspaces/c/.nerith/issues'), { recursive: true });
  await writeFile(home.path('workspaces/c/.nerith/issues/chat.md'), desk.replace('telegram', 'feishu')); // its drive was away
  const later = await start();
  expect(await later.answers()).toBe('b');
  expect(await later.connectorDesk('feishu')).toMatchObject({ wsId: 'c' });
  await later.disableConnectorDesk('telegram');
  expect(await (await start()).answers()).toBeUndefined();
  await later.createConnectorDesk('telegram', 'a');
  expect(await (await start()).answers()).toBe('a');
});
