/*
 * Calls the agents' tools by name and checks their answers together with what later calls, files
 * and logs show of them. Each test opens its own workspaces, desk and lab, and replaces just those
 * service methods whose results it has to steer. A call that names no workspace comes from desk,
 * where the Session resume-ada is attached, while lab has no Session. Within a test the calls
 * build on each other, so their order matters.
 */
import { hash } from 'node:crypto';
import { symlink, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { localTime } from '#src/core/local-time.ts';
import { toolWorkspaces, type ToolWorkspacesOptions } from '#test/tool-workspaces.ts';
import { workspaceToolFactories } from './workspace-tool-factories.ts';

const openTools = (options: Omit<ToolWorkspacesOptions, 'factories'> = {}) =>
  toolWorkspaces({ ...options, factories: workspaceToolFactories });

const identity = { resumeId: 'resume-ada', wsId: 'desk', agent: 'claude', createdAt: 1, updatedAt: 1, lifecycle: 'active' } as const;
/**
 * Digest of the exact text that the first test writes to reports/a.md; the two must change
 * together.
 */
const revision = `sha256:${hash('sha256', '| a |')}`;

test('a report is signed and names its files as they were, and everybody can read it', async () => {
  await using tools = await openTools({ files: { 'reports/a.md': '| a |', '../secret.txt': 'x' } });
  // The link lies in desk but leads to a file above it. That file exists, so the null path
  // expected below comes from where the link leads.
  await symlink(tools.home.path('secret.txt'), tools.home.path('desk/link.txt'));
  const body = 'See [[reports/a.md]], [[reports/a.md]], [[gone.md]], [[link.txt]] and [[../secret.txt]]';
  const { ok, entryId, ts, missing } = await tools.call('inbox_push', { body });
  expect([ok, missing]).toEqual([true, ['gone.md', 'link.txt']]);

  // Five links give three files: the second mention of reports/a.md adds nothing, and
  // ../secret.txt is neither listed nor counted as missing. The two missing ones keep their
  // places, with a null path and without a revision.
  const files = [
    { relativePath: 'reports/a.md', absolutePath: tools.home.path('desk/reports/a.md'), revision },
    { relativePath: 'gone.md', absolutePath: null },
    { relativePath: 'link.txt', absolutePath: null },
  ];
  const origin = { kind: 'interactive', sessionId: 'sess-1', resumeId: 'resume-ada', agent: 'claude' };
  const entry = { id: entryId, ts: localTime(ts), workspaceId: 'desk', workspace: 'desk-tag', body, files, origin };
  expect(await tools.call('inbox_read')).toEqual({ ok: true, count: 1, hasMore: false, entries: [{ ...entry, mine: true }] });

  // Of one who cannot be told, there is only what he says.
  await tools.call('inbox_push', { body: 'From the lab' }, 'lab');
  const newest = await tools.call('inbox_read', { limit: 1 }, 'lab');
  expect(newest).toMatchObject({ hasMore: true, entries: [{ mine: true, files: [] }] });
  // Two entries exist by now. Limit 1 gave the one of lab and a cursor in before; reading on from
  // there leaves just the first entry, so hasMore turns false.
  expect(await tools.call('inbox_read', { before: newest.before })).toMatchObject({ hasMore: false, entries: [{ id: entryId }] });
  // Flags and numbers may come as text, like 'true' here and '10' below.
  expect((await tools.call('inbox_read', { self: 'true' })).entries).toMatchObject([{ id: entryId }]);
  expect((await tools.call('inbox_read', { self: false })).entries[0]).not.toHaveProperty('origin');

  const shown = await tools.call('provenance_show', { resumeId: 'resume-ada', limit: '10' });
  expect(shown.records.map(({ artifact }: { artifact: object }) => artifact)).toEqual([
    { kind: 'inbox', inboxEntryId: entryId },
    { kind: 'report', workspaceId: 'desk', path: 'reports/a.md', revision },
    { kind: 'report', workspaceId: 'desk', path: 'gone.md' },
    { kind: 'report', workspaceId: 'desk', path: 'link.txt' },
  ]);
  expect(shown.records[0]).toEqual({
    id: expect.any(String),
    artifact: { kind: 'inbox', inboxEntryId: entryId },
    action: 'sent',
    at: ts,
    origin: { kind: 'session', workspaceId: 'desk', resumeId: 'resume-ada', agent: 'claude', execution: expect.anything() },
  });
  expect(await tools.call('provenance_show', { kind: 'report', path: 'reports/a.md' })).toMatchObject({ count: 1 });
  expect(await tools.call('provenance_show', { kind: 'report', path: 'reports/a.md', workspaceId: 'desk-tag' }, 'lab')).toMatchObject({
    count: 1,
  });
  const unrecorded = { count: 0, note: expect.stringContaining('does not mean that nobody made it') };
  expect(await tools.call('provenance_show', { kind: 'issue', issueId: 'gold', workspaceId: 'lab' })).toMatchObject(unrecorded);
});

test('a report that is out counts as sent, whatever happens after it', async () => {
  // The entry stays in the inbox though its provenance cannot be stored, so the failure goes to
  // the log. An answer of ok: false could make an agent send the report twice.
  await using tools = await openTools({
    service: { provenanceStore: { append: () => Promise.reject(new Error('disk full')), list: () => [] } },
  });
  expect(await tools.call('inbox_push', { body: 'x' })).toMatchObject({ ok: true });
  expect(JSON.stringify(tools.logged())).toContain('inbox.provenance_failed');
  expect((await tools.call('inbox_read')).count).toBe(1);
});

test('the files of a report are recorded together, however many there are', async () => {
  // No append settles until 301 have been called, one for the entry and one for each of the 300
  // files. Code that awaited them one by one would wait for the first for ever, and the test would
  // time out.
  const recorded = Promise.withResolvers<never>();
  const records: object[] = [];
  const append = (record: object) => {
    if (records.push(record) === 301) recorded.resolve(undefined as never);
    return recorded.promise;
  };
  await using tools = await openTools({ service: { provenanceStore: { append, list: () => [] } } });
  const body = Array.from({ length: 300 }, (_, index) => `[[${index}.md]]`).join(' ');
  // With [[one/more]] the body has 301 links and is refused, while the same 300 alone pass.
  expect(await tools.call('inbox_push', { body: `${body}[[one/more]]` })).toMatchObject({ ok: false });
  expect(await tools.call('inbox_push', { body })).toMatchObject({ ok: true });
});

test('workspaces are found by id, and listed with what goes on in them', async () => {
  await using tools = await openTools({
    service: {
      // Lab has five sessions, and no more are given than asked for. With limit 4 the tool must
      // therefore ask for more than four to know that hasMore is true; with limit 5 nothing is
      // left over. The rows are empty as just their number is checked.
      sessionDirectory: async (id, limit) =>
        id === 'lab'
          ? { workspace: { id, tag: 'lab' }, sessions: Array.from({ length: Math.min(limit, 5) }, () => ({}) as never) }
          : undefined,
      resumeRegistry: { get: (resumeId) => ({ ...identity, resumeId, displayName: 'Ada' }) },
      // Both workspaces are busy, yet headlessRunning is 0 for desk and 1 for lab: it counts the
      // headless entries and does not follow the flag.
      workspaceRuntimeActivity: (id) => ({
        busy: true,
        sessions: [],
        headless: id === 'lab' ? [{ taskId: null, agent: 'claude', startedAt: 1 }] : [],
      }),
    },
  });
  expect(await tools.call('workspace_path', { id: 'lab' })).toEqual({ ok: true, id: 'lab', tag: 'lab-tag', path: tools.home.path('lab') });
  const four = { hasMore: true, note: expect.stringContaining('nerith provenance show'), sessions: { length: 4 } };
  expect(await tools.call('workspace_sessions', { id: 'lab', limit: 4 })).toMatchObject(four);
  expect(await tools.call('workspace_sessions', { id: 'lab', limit: 5 })).toMatchObject({ hasMore: false, sessions: { length: 5 } });
  const recent = { resumeId: 'resume-ada', agent: 'claude', title: 'Ada', state: 'running', lastActiveAt: '2026-01-02T03:04:05.000Z' };
  expect(await tools.call('workspace_list')).toEqual({
    ok: true,
    count: 2,
    workspaces: [
      { id: 'desk', tag: 'desk-tag', createdAt: 'of desk', sessions: { total: 1, running: 0, recent: [recent] }, headlessRunning: 0 },
      { id: 'lab', tag: 'lab-tag', createdAt: 'of lab', sessions: { total: 0, running: 0, recent: [] }, headlessRunning: 1 },
    ],
  });
});

test('a Session can show its signature, and get a name', async () => {
  await using tools = await openTools({
    service: {
      setSessionDisplayName: async ({ wsId, resumeId, displayName }) => {
        if (resumeId !== 'resume-ada') throw new Error('resume conversation not found');
        const name = displayName.trim();
        // A name of blanks is empty after the trim, and spreading that adds no key, so neither the
        // record nor the answer to the second rename has a displayName.
        return { ...identity, wsId, agentSessionId: 'native', ...(name && { displayName: name }) };
      },
    },
  });
  expect(await tools.call('session_signature')).toEqual({
    ok: true,
    signature: '@resume-ada',
    resumeId: 'resume-ada',
    workspaceId: 'desk',
    agent: 'claude',
    markdown: 'Signed-by: @resume-ada',
  });
  const renamed = { ok: true, resumeId: 'resume-ada' };
  expect(await tools.call('session_rename', { resumeId: 'resume-ada', displayName: ' Ada ' })).toEqual({ ...renamed, displayName: 'Ada' });
  expect(await tools.call('session_rename', { resumeId: 'resume-ada', displayName: ' ' })).toEqual(renamed);
});

test('what is followed can be found again', async () => {
  // The note writes Stock-VST while the entity is stock-vst. The search below still lists it, so
  // case does not matter in links.
  await using tools = await openTools({ files: { 'reports/power.md': 'Buy [[Stock-VST]]?' } });
  const vst = { name: 'stock-vst', type: 'asset', description: 'Vistra' };
  expect(await tools.call('entity_upsert', vst)).toEqual({
    ok: true,
    name: 'stock-vst',
    link: '[[stock-vst]]',
    createdAt: expect.any(Number),
  });
  // An upsert under a known name answers with the description it replaced. The next one puts
  // Vistra back, which the search after it expects.
  expect(await tools.call('entity_upsert', { ...vst, description: 'Vistra Corp' })).toMatchObject({ replaced: 'Vistra' });
  expect(await tools.call('entity_upsert', vst)).toMatchObject({ replaced: 'Vistra Corp' });
  expect(await tools.call('entity_search')).toEqual({
    ok: true,
    entities: [{ ...vst, notes: [tools.home.path('desk/reports/power.md')] }],
  });
  const found = async (query: string) => (await tools.call('entity_search', { query })).entities.length as number;
  // VST is a part of the name and finds the entity even beside Holding, which occurs nowhere in
  // it. Vistra occurs just in the description and does not suffice beside Water.
  expect([await found('VST Holding'), await found('Vistra, VST'), await found('Vistra Water'), await found('Inc')]).toEqual([1, 1, 0, 0]);
  await writeFile(tools.home.path('desk/reports/texas.md'), '[[stock-vst]]');
  expect((await tools.call('entity_search')).entities[0].notes).toHaveLength(2);
});

// Each row gives a part of the expected error. The fourth column is the calling workspace, desk if
// left out; session_signature needs lab, where no Session is attached.
test.for<[tool: string, args: object, error: string, workspace?: string]>([
  ['inbox_push', { body: ' ' }, 'InboxStore.append: non-empty body is required'],
  ['inbox_push', { body: 'x'.repeat(200_001) }, 'body has 200001 characters, at most 200000 are possible: write a file here'],
  ['workspace_path', { id: 'workspace-manager' }, 'unknown workspace: workspace-manager'],
  ['workspace_sessions', { id: 'gone' }, 'unknown workspace: gone'],
  ['entity_upsert', { name: 'a b', type: 'topic', description: 'x' }, 'EntityStore.upsert: name must contain no spaces'],
  ['session_signature', {}, 'no attributable Session is attached to this CLI call', 'lab'],
  ['session_rename', { resumeId: 'x', displayName: '' }, 'not part of this test'],
  ['provenance_show', {}, 'provide an artifact kind or resumeId'],
  ['provenance_show', { kind: 'trade-decision', accountId: 'a' }, 'kind trade-decision requires accountId and decisionId'],
  ['provenance_show', { kind: 'issue' }, 'kind issue requires issueId'],
])('%s with %o answers "%s"', async ([name, args, error, workspace]) => {
  await using tools = await openTools({ service: { sessionDirectory: async () => undefined } });
  expect(await tools.call(name, args, workspace)).toMatchObject({ ok: false, error: expect.stringContaining(error) });
});
