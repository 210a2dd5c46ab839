/*
 * Feeds the Grok adapter sample output, launch contexts and temporary home directories, and
 * compares the events, command lines, environment and session lists that come back. Cases that
 * need no files share the adapter `grok`; the ones that read a configuration, a trust file or
 * sessions build their own over a temporary home. The command line cases first project a Session
 * binding and put the result into the launch context, so model and effort travel the same way as
 * in a launch. Optional adapter methods are called with `?.`, so a missing one yields undefined
 * and fails the comparison.
 */
import { symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import type { AdapterLaunchContext, CliAdapter, HeadlessOutputEvent } from '../cli-adapter.ts';
import { describeAdapter } from './adapter-suite.ts';
import { createGrokAdapter } from './grok.ts';

/**
 * HOME is the only variable, so the adapter falls back to `.grok` below the given home.
 */
const create = (home: string) => createGrokAdapter({ env: { HOME: home } });
const grok = create('/home/nobody');
const agentSessionId = '11111111-2222-4333-8444-555555555555';
const line = (record: object) => JSON.stringify(record);
/**
 * The wrapped form of a record, with the update below `params`. Calls of `line` with a `type` give
 * the flat form, and the adapter has to read both.
 */
const update = (sessionUpdate: string, more: object) => line({ params: { sessionId: agentSessionId, update: { sessionUpdate, ...more } } });

// Twelve lines give nine events: the thought, the update in progress and the normal `end_turn`
// yield none. The two content parts 'Loo' and 'king' join into one delta, and the bytes 104 and
// 105 become 'hi'. A tool is named by its `_meta` entry before its title, by `kind` in the update,
// and plainly 'tool' when nothing names it. The closing result has no `delta`, since it carries
// the whole answer.
describeAdapter({
  create,
  run: {
    lines: [
      update('agent_thought_chunk', { content: { type: 'text', text: 'hm' } }),
      update('agent_message_chunk', { content: [{ type: 'content', content: { type: 'text', text: 'Loo' } }, { data: 'king' }] }),
      update('tool_call', { toolCallId: 't1', title: 'Run ls', _meta: { 'x.ai/tool': { name: 'bash' } }, rawInput: { command: 'ls' } }),
      update('tool_call_update', { toolCallId: 't1', status: 'in_progress', kind: 'execute' }),
      update('tool_call_update', { toolCallId: 't1', status: 'failed', kind: 'execute', rawOutput: { output: [104, 105] } }),
      line({ type: 'text', data: 'plain' }),
      line({ type: 'tool_call', toolCallId: 't2' }),
      line({ type: 'end', stopReason: 'refused' }),
      line({ type: 'end', stopReason: 'refusal' }),
      line({ type: 'end', stopReason: 'end_turn' }),
      line({ type: 'error', error: 'no credit' }),
      line({ type: 'result', text: 'done' }),
    ],
    agentSessionId,
    answer: 'done',
    events: [
      { type: 'text', text: 'Looking', delta: true },
      { type: 'tool-start', id: 't1', name: 'bash', input: { command: 'ls' } },
      { type: 'tool-finish', id: 't1', name: 'execute', output: 'hi', isError: true },
      { type: 'text', text: 'plain', delta: true },
      { type: 'tool-start', id: 't2', name: 'tool' },
      { type: 'error', message: 'Grok stopped: refused' },
      { type: 'error', message: 'Grok stopped: refusal' },
      { type: 'error', message: 'no credit' },
      { type: 'text', text: 'done' },
    ],
  },
});

// The rows fix the order of preference: `output_for_prompt`, then `output`, then `Content`, then
// the content of the call, and last the raw object itself. An empty string counts as an output, so
// the third row stays '' and does not fall through to 'shown'. 300 does not fit in a byte, so that
// list is passed over for 'file'.
test.for<[object, unknown]>([
  [{ rawOutput: 'text' }, 'text'],
  [{ rawOutput: { output_for_prompt: 'short', output: 'long' } }, 'short'],
  [{ rawOutput: { output_for_prompt: '', output: '' }, content: 'shown' }, ''],
  [{ rawOutput: { output: [300], Content: { content: 'file' } } }, 'file'],
  [{ rawOutput: { exit: 0 }, content: [{ type: 'content', content: { text: 'shown' } }] }, 'shown'],
  [{ rawOutput: { exit: 0 } }, { exit: 0 }],
  [{ rawOutput: null }, undefined],
])('the output of the tool call %o', ([call, output]) => {
  const record = line({ type: 'tool_call_update', toolCallId: 't', status: 'completed', ...call });
  // Compared with undefined and not tested for truth, so that the row with the empty output still
  // expects an `output` member.
  const finish: HeadlessOutputEvent = { type: 'tool-finish', id: 't', ...(output !== undefined && { output }) };
  expect(grok.extractHeadlessOutputEvents?.(record)).toEqual([finish]);
});

test('content that is nested beyond reason has no text', () => {
  // Each repetition opens an array and an object, so the text lies 10,000 levels deep. The reader
  // has to give up with no events, neither throwing nor finding 'hidden'.
  const content = `${'[{"type":"content","content":'.repeat(5000)}"hidden"${'}]'.repeat(5000)}`;
  expect(grok.extractHeadlessOutputEvents?.(`{"type":"text","data":${content}}`)).toEqual([]);
});

// Plain text, message chunks and failed tool calls stay in the log; thoughts, usage and updates of
// calls still under way are dropped, in the flat form and in the wrapped one.
test.for([
  ['Welcome', true],
  [line({ type: 'thought', data: 'hm' }), false],
  [line({ type: 'usage' }), false],
  [line({ type: 'tool_call_update', status: 'in_progress' }), false],
  [line({ type: 'tool_call_update', status: 'failed' }), true],
  [update('tool_call_update', { status: 'pending' }), false],
  [update('agent_thought_chunk', {}), false],
  [update('agent_message_chunk', {}), true],
] as const)('the log keeps %s: %s', ([text, kept]) => {
  expect(grok.keepHeadlessDiagnosticLine?.(text)).toBe(kept);
});

const context: AdapterLaunchContext = { cwd: '/work/space', env: {} };
const vault = { source: 'vault', credentialSlug: 's' } as const;

describe('command lines', () => {
  const head = ['grok', '--sandbox', 'off', '--no-leader', '--always-approve'];
  const chosen = ['--model', 'grok-4.6', '--effort', 'high'];
  // With `ai` null no key is involved, so the projection yields just the model and effort
  // arguments that `chosen` spells out.
  const sessionRuntime = grok.sessionRuntime?.project(context, {
    binding: { version: 1, credential: vault, model: 'grok-4.6', reasoningEffort: 'high' },
    ai: null,
  });
  const launch: AdapterLaunchContext = { ...context, ...(sessionRuntime && { sessionRuntime }), appendSystemPrompt: 'be' };

  test('of a run', () => {
    // The prompt '-v' looks like an option, which is why it must arrive joined to `--single=`.
    expect(grok.composeHeadlessCommand?.([], { ...launch, resume: { agentSessionId } }, '-v')).toEqual([
      ...head,
      ...chosen,
      '--rules',
      'be',
      '--resume',
      agentSessionId,
      '--output-format',
      'streaming-json',
      '--single=-v',
    ]);
  });

  test('of the terminal', () => {
    // Rules that begin with a dash are joined with `=`, while 'be' above takes an argument of its
    // own. The prompt follows `--`.
    expect(grok.composeCommand([], { ...launch, initialPrompt: 'hi', appendSystemPrompt: '- be' })).toEqual([
      ...head,
      ...chosen,
      '--rules=- be',
      '--',
      'hi',
    ]);
    expect(grok.composeCommand([], { ...context, resume: 'last' })).toEqual([...head, '--continue']);
  });

  test('of the Web surface', () => {
    // The model arguments belong behind `agent`, the rules before it. The session id given below
    // appears nowhere, because it is not passed on this command line.
    const agent = ['agent', '--no-leader', '--always-approve', ...chosen, 'stdio'];
    expect(grok.composeWebCommand?.([], { ...launch, resume: { agentSessionId } })).toEqual([
      'grok',
      '--sandbox',
      'off',
      '--rules',
      'be',
      ...agent,
    ]);
  });
});

/**
 * The default model 'm' is the one that the `[model.m]` tables below configure. A row that leaves
 * its model out gets 'm' too, while '' stays empty and stands for no chosen model.
 */
const project = (adapter: CliAdapter, baseUrl: string, model = 'm') =>
  adapter.sessionRuntime?.project(context, { binding: { version: 1, credential: vault, model }, ai: { apiKey: 'k', baseUrl } }).env;

test('a key goes to an endpoint of its own only when that is not the official one, and never beside the user’s login', () => {
  const key = { XAI_API_KEY: 'k', GROK_AUTH_PATH: '/dev/null/auth.json' };
  // Without its last slash this is the official address, so no endpoint variables are set. The
  // same host without `/v1` counts as another endpoint and is handed on as written.
  expect(project(grok, 'https://api.x.ai/v1/')).toEqual(key);
  const address = 'https://api.x.ai';
  expect(project(grok, address)).toEqual({ ...key, GROK_MODELS_BASE_URL: address, GROK_XAI_API_BASE_URL: address });
  const binding = { version: 1, credential: vault, reasoningEffort: 'ultra' } as const;
  expect(() => grok.sessionRuntime?.project(context, { binding, ai: null })).toThrow('Grok Build cannot use Session effort ultra');
  expect(grok.sessionRuntime?.project(context, { binding: { version: 1, credential: { source: 'native' } }, ai: null }).env).toEqual({});
});

test.for<[config: string, refusal: string | undefined, model?: string]>([
  ['[endpoints]\nmodels_base_url = "https://proxy"', 'names another address'],
  ['[endpoints]\nmodels_list_url = "https://e/v10/models"', 'names another address'],
  ['[model.m]\nbase_url = "https://proxy"', 'names another address'],
  ['[model.m]\nenv_key = "MINE"', 'names another address or key'],
  ['[model.other]\nbase_url = "https://proxy"', 'names another address'],
  ['[model.other]\napi_key = "mine"', 'names another address or key', ''],
  ['[endpoints', 'cannot be read'],
  ['[endpoints]\nmodels_base_url = "https://e/v1/"\nmodels_list_url = "https://e/v1/models"\n[model.m]\ntemperature = 1', undefined],
  ['[model.other]\nbase_url = "https://proxy"\napi_key = "mine"', undefined],
])('with the user’s configuration %j a key is refused: %s', async ([config, refusal, model]) => {
  await using user = await tempHome({ '.grok/config.toml': config });
  // Kept as a function so that `toThrow` can call it and catch the refusal.
  const launch = () => project(create(user.root), 'https://e/v1', model);
  if (refusal === undefined) expect(launch()).toMatchObject({ XAI_API_KEY: 'k' });
  else expect(launch).toThrow(refusal);
});

// WS and LINK stand for the real directory and the link to it; either spelling grants trust to the
// linked path. `trusted` counts only inside the table of that folder, not in a later one. A
// missing or empty file asks for trust, while text that does not have the expected form gives
// 'unknown'.
test.for([
  [undefined, 'workspace-trust-required'],
  ['', 'workspace-trust-required'],
  ['[folders."WS"]\ntrusted = true\n', 'ready'],
  ["[folders.'LINK'] # mine\r\ndecided_at = 1\r\ntrusted = true # yes\r\n", 'ready'],
  ['[folders."WS"]\ntrusted = false\n[folders."/other"]\ntrusted = true\n', 'workspace-trust-required'],
  ['[folders."WS"]\n[other]\ntrusted = true\n', 'workspace-trust-required'],
  ['version = 1\n', 'unknown'],
  ['[folders."WS]\ntrusted = true\n', 'unknown'],
] as const)('with the trust file %j the setup is: %s', async ([trust, status]) => {
  await using home = await tempHome({ 'ws/file': '' });
  await symlink(home.path('ws'), home.path('link'));
  const text = trust?.replace('WS', home.path('ws')).replace('LINK', home.path('link'));
  // An empty `auth.json` is enough to get past onboarding. The second home has none, so its answer
  // is the same in every row.
  await using user = await tempHome({ '.grok/auth.json': '', ...(text !== undefined && { '.grok/trusted_folders.toml': text }) });
  expect(await create(user.root).readInteractiveSetupStatus?.(home.path('link'))).toBe(status);
  expect(await create(home.root).readInteractiveSetupStatus?.(home.path('link'))).toBe('runtime-onboarding-required');
});

/**
 * Only the first group of the id holds ones, so 'a' gives `aaaaaaaa-2222-…`, which still has the
 * form of a session id.
 */
const id = (digit: string) => agentSessionId.replaceAll('1', digit);

test('finds the sessions of a workspace whose path is too long for a name', async () => {
  // Percent-encoding turns each 'ü' into six characters, so the path of 66 becomes a name of 370,
  // more than common file systems allow. The directory therefore has an unrelated name, and its
  // `.cwd` file tells which workspace it belongs to.
  const cwd = `/home/${'ü'.repeat(60)}`;
  await using home = await tempHome({
    '.grok/sessions/ws-1/.cwd': cwd,
    [`.grok/sessions/ws-1/${id('a')}/summary.json`]: { generated_title: 'Title' },
    '.grok/sessions/ws-2/.cwd': '/other',
    [`.grok/sessions/ws-2/${id('b')}/summary.json`]: {},
  });
  expect(await create(home.root).listOnDisk?.(cwd)).toMatchObject([{ agentSessionId: id('a') }]);
  expect(await create(home.root).readSessionTitle?.(cwd, id('a'))).toBe('Title');
});

test('finds the sessions of the workspace with their titles', async () => {
  await using home = await tempHome({ 'my ws/file': '' });
  const directory = `grok/sessions/${encodeURIComponent(home.path('my ws'))}`;
  expect(directory).toContain('my%20ws');
  // A blank generated title gives way to the summary, which is trimmed; otherwise the generated
  // title wins. `notes` does not have the form of a session id and must not be listed.
  await using user = await tempHome({
    [`${directory}/${id('a')}/summary.json`]: { generated_title: ' ', session_summary: ' Summary ' },
    [`${directory}/${id('b')}/summary.json`]: { generated_title: 'Title', session_summary: 'Summary' },
    [`${directory}/${id('c')}/updates.jsonl`]: '',
    [`${directory}/notes/summary.json`]: {},
  });
  // HOME and GROK_HOME point to different places, so the sessions are found only if GROK_HOME
  // wins.
  const adapter = createGrokAdapter({ env: { HOME: home.root, GROK_HOME: user.path('grok') } });
  const found = (await adapter.listOnDisk?.(home.path('my ws'))) ?? [];
  const sessions = await Promise.all(
    found.map(
      async (session) => [session.agentSessionId, await adapter.readSessionTitle?.(home.path('my ws'), session.agentSessionId)] as const,
    ),
  );
  expect(Object.fromEntries(sessions)).toEqual({ [id('a')]: 'Summary', [id('b')]: 'Title', [id('c')]: undefined });
});
