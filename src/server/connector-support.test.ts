import { symlink, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { addCredential } from '#src/core/credential-vault.ts';
import { defineTool, ToolCenter } from '#src/core/tool-center.ts';
import { createConnectorDesks } from '#src/workspaces/service/desks.ts';
import { routeClient } from '#test/route-client.ts';
import { sessionWorkspaces } from '#test/session-workspaces.ts';
import { createConnectorSupportRoutes } from './connector-support.ts';

const issue = (assignee: string) =>
  `---\ntitle: Chat\nassignee: "${assignee}"\nconnectorDesk: telegram\nwhen:\n  kind: every\n  every: 4h\n---\nChat.\n`;

/** The chat on Telegram belongs to the Session "resume-ada" of the workspace "desk", which runs Claude. */
async function support() {
  const opened = await sessionWorkspaces({
    files: {
      'workspaces/desk/.nerith/issues/telegram-phone-desk.md': issue('@resume-ada'),
      'workspaces/desk/a.txt': 'abc',
      'secret.txt': 'no',
    },
  });
  const { home, service, headlessTasks, resumeRegistry, claims } = opened;
  const toolCenter = new ToolCenter(async () => []);
  const runtimeBinding = { version: 1, credential: { source: 'native' }, model: 'my-model' } as const;
  await resumeRegistry.ensure({ resumeId: 'resume-ada', wsId: 'desk', agent: 'claude', runtimeBinding });
  const desks = createConnectorDesks({ ...service, catalog: { setChats: async () => undefined } });
  /** Where Sessions are open. */
  const surfaces = new Map<string, string>();
  const executions = { current: (resumeId: string) => (surfaces.has(resumeId) ? { surface: surfaces.get(resumeId) } : null) };
  const routes = createConnectorSupportRoutes({
    home: home.root,
    toolCenter,
    service: { ...service, ...desks, executions, headlessTasks, resumeRegistry, claimResume: (id: string) => claims.claim(id) } as never,
  });
  const call = routeClient(routes);
  const model = async (body: object, connector = 'telegram') => {
    const [status, answer] = await call('POST', `/connector-model/${connector}`, body);
    // oxlint-disable-next-line typescript/no-explicit-any -- compared as a whole
    return [status, answer] as [number, any];
  };
  return Object.assign(opened, { call, model, toolCenter, surfaces });
}

test('the owner sees, previews and saves the model of the Session behind his chat', async () => {
  await using it = await support();
  const { home, model, resumeRegistry, claims } = it;
  const slug = await addCredential(
    { vendor: 'anthropic', authType: 'api-key', apiKey: 'sk-ant-0123456789', label: 'Work', wires: { anthropic: '' } },
    home.root,
  );
  const [, panel] = await model({});
  expect(panel).toMatchObject({
    resumeId: 'resume-ada',
    runtime: 'claude',
    selection: { credential: 'native', model: 'my-model', effort: null },
    credentials: [
      { id: 'native', label: 'Runtime login' },
      { id: `vault:${slug}`, label: 'Work' },
    ],
    running: false,
    saved: false,
  });
  expect(panel.models[0]).toEqual({ id: 'my-model', label: 'my-model' });
  const { resumeId, revision } = panel;
  const selection = { credential: `vault:${slug}`, model: 'other', effort: null };
  const change = { resumeId, revision, selection };
  expect(await model({ ...change, selection: { ...selection, credential: 'vault:gone' } })).toEqual([
    400,
    { error: 'Select a compatible credential in Brivora first.' },
  ]);
  expect(await model({ ...change, selection: { ...selection, effort: 'wild' } })).toEqual([
    400,
    { error: 'That effort is not supported by the selected model.' },
  ]);
  expect(await model({ selection, apply: true })).toEqual([400, { error: 'Reopen /model before saving.' }]);
  expect(await model(change)).toMatchObject([200, { saved: false, selection }]);
  expect(resumeRegistry.get('resume-ada')?.runtimeBinding?.credential.source).toBe('native');

  claims.claim('resume-ada'); // it answers a message just now
  const both = await Promise.all([model({ ...change, apply: true }), model({ ...change, apply: true })]);
  expect(both.toSorted(([a], [b]) => a - b)).toMatchObject([
    [200, { saved: true, selection }],
    [400, { error: 'A settings update is already in progress. Try again.' }],
  ]);
  expect(claims.has('resume-ada')).toBe(true);
  expect(resumeRegistry.get('resume-ada')?.runtimeBinding).toMatchObject({ credential: { credentialSlug: slug }, model: 'other' });
  expect(await model({ ...change, apply: true })).toEqual([
    400,
    { error: 'Session or configuration changed. Reopen /model before saving.' },
  ]);
});

test('a Session that somebody works with keeps its model', async () => {
  await using it = await support();
  it.surfaces.set('resume-ada', 'terminal');
  const [, { resumeId, revision, selection }] = await it.model({});
  const error = 'Disconnect the interactive TUI/GUI before changing this Session.';
  expect(await it.model({ resumeId, revision, selection, apply: true })).toEqual([400, { error }]);
  expect(it.claims.has('resume-ada')).toBe(false);
  const unassigned = 'Send a message first so this chat has an assigned Session.';
  expect(await it.model({}, 'feishu')).toEqual([400, { error: unassigned }]);
  await writeFile(it.home.path('workspaces/desk/.nerith/issues/telegram-phone-desk.md'), issue('@new-each-run'));
  expect(await it.model({})).toEqual([400, { error: unassigned }]);
});

test.for([
  ['desk', 'a.txt', 200, { filename: 'a.txt', contentBase64: 'YWJj' }],
  ['desk', 'link.txt', 400, { error: 'invalid_path' }],
  ['desk', '../../secret.txt', 400, { error: 'invalid_path' }],
  ['desk', '/etc/passwd', 400, { error: 'invalid_path' }],
  ['desk', 'a\\b', 400, { error: 'invalid_path' }],
  ['desk', '', 400, { error: 'invalid_path' }],
  ['desk', '.nerith/..', 400, { error: 'invalid_path' }],
  ['desk', '.nerith', 400, { error: 'not_regular_file' }],
  ['desk', 'missing', 400, { error: 'file_unavailable' }],
  ['desk', 'big', 400, { error: 'file_too_large' }],
  ['gone', 'a.txt', 404, { error: 'workspace_unavailable' }],
] as const)('the file "%s/%s" is answered %i', async ([id, path, status, answer]) => {
  await using it = await support();
  await symlink(it.home.path('secret.txt'), it.home.path('workspaces/desk/link.txt'));
  await writeFile(it.home.path('workspaces/desk/big'), Buffer.alloc(1_048_577));
  expect(await it.call('GET', `/workspace-files/${id}?${new URLSearchParams({ path }).toString()}`)).toEqual([status, answer]);
});

const barsOfA = (args: Record<string, unknown>) => (args['barId'] === 'y|A' ? args : Promise.reject(new Error('no bars')));

test('a chart gets the bars that its reference names', async () => {
  await using it = await support();
  const chart = (reference: string) => it.call('GET', `/market-reference?${new URLSearchParams({ reference }).toString()}`);
  expect(await chart('market/y|A/1d')).toEqual([503, { error: 'Market bars unavailable' }]);
  it.toolCenter.register({ getMarketBars: defineTool({ inputSchema: z.object({}), execute: barsOfA }) }, 'market');
  expect(await chart('market/y|A/1d')).toMatchObject([200, { content: [{ text: expect.stringMatching(/"count":\s*300/) }] }]);
  expect(await chart('market/y|B/1d')).toMatchObject([502, { isError: true }]);
  expect(await chart('market/y|A/2d')).toEqual([400, { error: 'Invalid market reference' }]);
});
