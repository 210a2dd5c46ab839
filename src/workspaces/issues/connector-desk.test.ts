import { readFile, rm } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import {
  connectorDeskDefaultWhat,
  createConnectorDesk,
  deskKey,
  disableConnectorDesk,
  extraConnectorDeskKeys,
  findConnectorDesks,
  updateConnectorDesk,
} from './connector-desk.ts';
import { updateIssueFields } from './issue-changes.ts';
import { readWorkspaceIssues } from './workspace-issues.ts';

const desk = 'telegram-phone-desk';
async function workspaces(files: Record<string, string> = {}) {
  const home = await tempHome({ 'a/x': '', 'b/x': '', ...files });
  const all: { id: string; dir: string; chats?: string[] }[] = ['a', 'b'].map((id) => ({ id, dir: home.path(id) }));
  const create = (index: number, connectorId = 'telegram') =>
    createConnectorDesk({
      connectorId,
      label: 'Telegram',
      workspace: all[index] ?? { id: '', dir: '' },
      workspaces: all,
      canGoOn: (resumeId) => resumeId === 'resume-ada',
    });
  const desks = async () => {
    const read = await Promise.all(all.map(async (workspace) => ({ workspace, read: await readWorkspaceIssues(workspace.dir) })));
    const counting = (await findConnectorDesks(all)).map(({ wsId, issue: { id } }) => deskKey(wsId, id));
    return { counting, extra: [...extraConnectorDeskKeys(read)].toSorted() };
  };
  return Object.assign(home, { all, create, desks });
}

test('a connector has one desk, which comes back as it was left', async () => {
  await using home = await workspaces();
  expect(await home.create(1)).toMatchObject({
    ok: true,
    issue: { id: desk, title: 'Chat on Telegram', assignee: '@new-then-resume', connectorDesk: 'telegram', commentPrompt: '{comment}' },
  });
  expect(await readFile(home.path(`b/.nerith/issues/${desk}.md`), 'utf8')).toContain(connectorDeskDefaultWhat('Telegram'));
  const conflict = { ok: false, reason: 'conflict', id: desk, wsId: 'b' };
  expect(await home.create(0)).toEqual(conflict);
  await updateIssueFields(home.path('b'), desk, { status: 'canceled' }); // as the board can
  expect(await home.create(0)).toEqual(conflict);

  expect(await updateConnectorDesk(home.path('b'), desk, { when: { kind: 'every', every: '3h' } })).toEqual({
    ok: false,
    reason: 'invalid',
    error: 'Unsupported heartbeat: 3h',
  });
  await updateConnectorDesk(home.path('b'), desk, { what: 'Mine.', when: { kind: 'every', every: '12h' } });
  expect(await disableConnectorDesk(home.path('b'), desk)).toMatchObject({ ok: true, issue: { status: 'canceled' } });
  expect(await findConnectorDesks(home.all)).toEqual([]);
  expect(await home.create(1)).toMatchObject({ ok: true, issue: { status: 'todo', what: 'Mine.', when: { every: '12h' } } });
  expect(await findConnectorDesks(home.all, 'feishu')).toEqual([]);
});

test.for([
  ['@resume-ada', '@resume-ada'],
  ['@resume-deleted', '@new-then-resume'],
])('a desk of %s that is turned on again belongs to %s', async ([before, after]) => {
  await using home = await workspaces();
  await home.create(0);
  await updateIssueFields(home.path('a'), desk, { assignee: before });
  await disableConnectorDesk(home.path('a'), desk);
  expect(await home.create(0)).toMatchObject({ ok: true, issue: { assignee: after } });
});

const deskOf = (id: string, status = 'todo') => `---\ntitle: T\nassignee: "@human"\nconnectorDesk: ${id}\nstatus: ${status}\n---\n`;

test('of copied desks the first counts in which an agent answers, and none before the one that the owner has made', async () => {
  await using home = await workspaces({
    'a/.nerith/issues/z.md': deskOf('telegram'),
    'b/.nerith/issues/a.md': deskOf('telegram'),
    'a/.nerith/issues/f.md': deskOf('feishu', 'canceled'),
    'b/.nerith/issues/f.md': deskOf('feishu'),
    'a/.nerith/issues/btc-watch.md': deskOf('slack'),
    'b/.nerith/issues/btc-watch.md': deskOf('slack'),
    'b/.nerith/issues/slack-phone-desk.md': deskOf('slack'),
  });
  expect(await home.desks()).toEqual({ counting: ['b:f', 'b:slack-phone-desk', 'a:z'], extra: ['a:btc-watch', 'a:f', 'b:a'] });
});

test('nobody takes a chat by an Issue that looks like its desk, also while the file of that is away', async () => {
  const files = ['a', 'b'].map((id) => [`${id}/.nerith/issues/${desk}.md`, deskOf('telegram')]);
  await using home = await workspaces(Object.fromEntries(files));
  home.all.splice(0, 2, { ...home.all[0]!, chats: [] }, { ...home.all[1]!, chats: ['telegram'] });
  const desks = { counting: [`b:${desk}`], extra: [`a:${desk}`] };
  expect(await home.desks()).toEqual(desks);
  await rm(home.path(`b/.nerith/issues/${desk}.md`));
  expect(await home.desks()).toEqual({ ...desks, counting: [] });
});

test('a file that cannot be read keeps the name of a desk', async () => {
  await using home = await workspaces({ [`a/.nerith/issues/${desk}.md`]: 'mine' });
  expect(await home.create(0)).toEqual({
    ok: false,
    reason: 'invalid',
    error: expect.stringMatching(`^issue ${desk} already exists: .*cannot be read: missing YAML`),
  });
});
