/*
 * Tests how a quick chat finds its workspace and how the Workspace Manager is started.
 * `sessionWorkspaces` provides the world: a client for the routes, and the lists `starts` and
 * `prompts`, which record what was launched and what was said to it. Tests shape that world
 * beforehand through templates and a preferences file, then compare the answer with what was
 * recorded. A refused request has to leave no trace in those records.
 */
import { expect, test } from 'vitest';
import { preferencesPath, readPreferences } from '#src/core/preferences.ts';
import { sessionWorkspaces } from '#test/session-workspaces.ts';

/**
 * Keyed by workspace id, with the template as the value. Only "lab" is a chat workspace.
 */
const templates = { desk: 'verdane-v2', lab: 'chat' };
/**
 * Writes the preferences file as part of building the world, so the choice is already there at the
 * first request.
 */
const preferring = (preferences: object) => ({ templates, files: { 'data/preferences.json': preferences } });
const chosen = preferring({ verdane: { defaultWorkspaceId: 'desk' } });

test('a prompt alone begins a conversation in the chat workspace, which is remembered', async () => {
  await using world = await sessionWorkspaces({ templates });
  const { call, prompts, starts, home, service } = world;
  // Neither a target nor a template is named, so the chat workspace "lab" has to be found. The
  // blanks around the prompt are gone from both the title and the prompt that is sent.
  const [status, answer] = await call('POST', '/quick-chat', { prompt: ' Hello ', surface: 'webpi', agent: 'claude' });
  expect([status, answer]).toMatchObject([201, { workspace: { id: 'lab' }, session: { surface: 'webpi', pid: 0, title: 'Hello' } }]);
  expect([starts, prompts]).toMatchObject([[{ surface: 'webpi', origin: 'quick-chat' }], ['Hello']]);
  expect((await readPreferences(preferencesPath(home.root))).quickChat.recentChatWorkspaceId).toBe('lab');
  // Any workspace may be talked to, but only a chat workspace is one.
  expect(await call('POST', '/quick-chat', { prompt: 'x', targetWsId: 'desk' })).toMatchObject([201, { workspace: { id: 'desk' } }]);
  // Still "lab": talking to "desk" by naming it does not make it the recent chat workspace.
  expect((await readPreferences(preferencesPath(home.root))).quickChat.recentChatWorkspaceId).toBe('lab');
  // The answer to the second call was not kept, so its session is looked up as the first one
  // listed for "desk".
  const { resumeId } = service.sessionRegistry.pageOf('desk', { limit: 1 }).items[0]!;
  expect(service.resumeRegistry.get(resumeId)?.metadata?.createdBy).toEqual({ kind: 'interactive', surface: 'quick-chat' });
});

test('research belongs to its default workspace', async () => {
  await using world = await sessionWorkspaces(chosen);
  // `more` can add a target while the template stays that of "desk".
  const ask = (more: object) => world.call('POST', '/quick-chat', { prompt: 'x', template: 'verdane-v2', ...more });
  expect(await ask({})).toMatchObject([201, { workspace: { id: 'desk' } }]);
  expect(await ask({ targetWsId: 'desk' })).toMatchObject([201, { workspace: { id: 'desk' } }]);
  // "lab" exists but was made from the chat template, so it is refused for its template before the
  // default is of interest.
  expect(await ask({ targetWsId: 'lab' })).toEqual([400, { error: 'workspace_template_mismatch' }]);
});

type ManagerAnswer = [status: number, answer: { session: { id: string } }];

const missingWorkspaceMessage = 'Verdane needs a default Workspace before research can start';
// Each row has the body, the world, the status and the exact answer. The first rows also fix the
// order of the checks: a bad surface is reported although the prompt is missing too, and a missing
// prompt before an unknown template. Research without a default workspace is a 409 even if a
// target is named, and a target other than the default is a 400. In the last row the remembered
// workspace does not exist, and the attempt ends in a clash over the tag "chat".
test.for<[object, object, number, object]>([
  [{ surface: 'phone' }, {}, 400, { error: 'invalid_surface' }],
  [{ template: 'none' }, {}, 400, { error: 'prompt_required' }],
  [{ prompt: 'x', template: 'none' }, {}, 400, { error: 'unknown_template' }],
  [{ prompt: 'x', targetWsId: 'none' }, {}, 404, { error: 'workspace_not_found' }],
  [{ prompt: 'x', template: 'verdane-v2' }, { templates }, 409, { error: 'verdane_not_initialized', message: missingWorkspaceMessage }],
  [{ prompt: 'x', template: 'verdane-v2', targetWsId: 'desk' }, { templates }, 409, { error: 'verdane_not_initialized' }],
  [
    { prompt: 'x', template: 'verdane-v2', targetWsId: 'desk' },
    { ...preferring({ verdane: { defaultWorkspaceId: 'lab' } }), templates: { desk: 'verdane-v2', lab: 'verdane-v2' } },
    400,
    { error: 'verdane_workspace_not_default' },
  ],
  [
    { prompt: 'x' },
    preferring({ quickChat: { recentChatWorkspaceId: 'gone' } }),
    409,
    { error: 'tag_in_use', message: 'tag in use: chat' },
  ],
])('%j is refused', async ([body, options, status, answer]) => {
  await using world = await sessionWorkspaces(options);
  expect(await world.call('POST', '/quick-chat', body)).toEqual([status, answer]);
  // Checked after each refusal: nothing was started, and the world is free again.
  expect([world.starts, world.isFree()]).toEqual([[], true]);
});

test('the Workspace Manager starts with its persona and the request', async () => {
  await using world = await sessionWorkspaces();
  const { call, starts, prompts, home, sessionRegistry } = world;
  const [status, terminal] = (await call('POST', '/manager/quick-start', { prompt: 'Who is idle?', agent: 'codex' })) as ManagerAnswer;
  expect([status, terminal]).toMatchObject([201, { snapshot: null, session: { agent: 'codex', title: 'Who is idle?' } }]);
  // The persona and the request arrive together as one initial prompt. The `s` flag lets the dot
  // run across line breaks, as the persona may have several lines, and the end of the pattern pins
  // the request to the end.
  expect(starts[0]?.initialPrompt).toMatch(/^You are the Workspace Manager .*\n\nUser request:\nWho is idle\?$/s);
  // With "pi" the session is a web one. It is given the skill directory of the manager, and the
  // request is sent as a prompt, which is why `prompts` holds this request and not the first.
  const [, web] = (await call('POST', '/manager/quick-start', { prompt: 'And now?', agent: 'pi' })) as ManagerAnswer;
  expect(web).toMatchObject({ snapshot: { agent: 'pi', phase: 'idle' }, session: { surface: 'webpi' } });
  expect(starts.slice(1)).toMatchObject([
    { surface: 'terminal', initialPrompt: undefined },
    { surface: 'webpi', approveProject: true, skills: [home.path('default/skills/workspace-manager')] },
  ]);
  expect(prompts).toEqual(['And now?']);
  // The deleted session must be missing from the list at the end.
  await call('DELETE', `/workspace-manager/sessions/${terminal.session.id}`);
  // The start of the epoch makes this session older than the web one, which is listed before it.
  const at = new Date(0).toISOString();
  const row = { wsId: 'workspace-manager', agent: 'pi', name: 'p9', createdAt: at, lastActiveAt: at, state: 'paused' } as const;
  // Put straight into the registry without a launch, to show that a paused session that these
  // calls did not start is listed as well.
  await sessionRegistry.create({
    ...row,
    id: 'old',
    resumeId: 'resume-lost',
  });
  expect(await call('GET', '/manager')).toMatchObject([
    200,
    { manager: { id: 'workspace-manager', activeWorkspaceCount: 2, sessions: [{ id: web.session.id }, { id: 'old' }] } },
  ]);
});

// "nobody" is no agent at all, whereas "shell" is known but cannot take this role, and the two get
// different codes.
test.for([
  [{}, 'prompt_required'],
  [{ prompt: 'x', agent: 'nobody' }, 'unknown_agent'],
  [{ prompt: 'x', agent: 'shell' }, 'unsupported_agent_runtime'],
] as const)('the Workspace Manager does not start with %j', async ([body, error]) => {
  await using world = await sessionWorkspaces();
  expect(await world.call('POST', '/manager/quick-start', body)).toEqual([400, expect.objectContaining({ error })]);
});
