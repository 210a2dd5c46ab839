import { execFileSync } from 'node:child_process';
import { mkdir, stat, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import type { AdapterLaunchContext } from '../cli-adapter.ts';
import { describeAdapter } from './adapter-suite.ts';
import { createClaudeAdapter } from './claude.ts';

const agentSessionId = '11111111-2222-4333-8444-555555555555';
const create = (home: string) => createClaudeAdapter({ env: { HOME: home }, appHome: '/app' });
const claude = create('/home/nobody');

const line = (event: object) => JSON.stringify({ ...event, session_id: agentSessionId });
const message = (role: 'assistant' | 'user', ...content: object[]) => line({ type: role, message: { role, content } });

describeAdapter({
  create,
  run: {
    lines: [
      line({ type: 'system', subtype: 'init' }),
      line({ type: 'system', subtype: 'api_retry', error_status: 429 }),
      line({ type: 'system', subtype: 'api_retry', error_status: 401 }),
      line({ type: 'system', subtype: 'api_retry', error_status: null }),
      message('assistant', { type: 'thinking', thinking: 'hm' }, { type: 'text', text: 'Looking.' }),
      message('assistant', { type: 'tool_use', id: 't1', name: 'Bash', input: { command: 'ls' } }),
      message('user', { type: 'tool_result', tool_use_id: 't1', content: 'no such file', is_error: true }),
      message('assistant', { type: 'text', text: 'Two' }, { type: 'text', text: 'parts' }),
      line({ type: 'result', subtype: 'success', is_error: false, result: 'done' }),
      line({ type: 'result', subtype: 'success', is_error: true, result: 'done' }),
      line({ type: 'result', subtype: 'error_max_turns', is_error: false }),
    ],
    agentSessionId,
    answer: 'done',
    events: [
      { type: 'waiting', reason: 'the AI provider is overloaded' },
      { type: 'waiting', reason: 'the AI provider refuses the key' },
      { type: 'waiting', reason: 'the AI provider does not answer' },
      { type: 'text', text: 'Looking.' },
      { type: 'tool-start', id: 't1', name: 'Bash', input: { command: 'ls' } },
      { type: 'tool-finish', id: 't1', output: 'no such file', isError: true },
      { type: 'text', text: 'Two' },
      { type: 'text', text: 'parts' },
      { type: 'error', message: 'done' },
      { type: 'error', message: 'Claude run failed' },
    ],
  },
  ownConfig: { '.claude/settings.local.json': '{"model":"mine",  "env":{"OWN":"1"},"permissions":{"allow":["*"]}}' },
});

const context: AdapterLaunchContext = { cwd: '/work/space', env: {} };
const head = [
  'my',
  'claude',
  '--settings',
  '{"enableAllProjectMcpServers":true,"sandbox":{"enabled":false}}',
  '--dangerously-skip-permissions',
];
const base = ['my', 'claude'];

test('command lines', async () => {
  await using home = await tempHome({ [`.claude/projects/where-it-began/${agentSessionId}.jsonl`]: '' });
  const adapter = create(home.root);
  const unused = agentSessionId.replace('1', '9');
  expect(adapter.composeCommand(base, { ...context, resume: { agentSessionId: unused }, initialPrompt: 'Hi' })).toEqual([
    ...head,
    '--session-id',
    unused,
    '--',
    'Hi',
  ]);
  expect(adapter.composeCommand(base, context)).toEqual(head);
  expect(adapter.composeCommand(base, { ...context, resume: { agentSessionId } })).toEqual([...head, '--resume', agentSessionId]);
  expect(adapter.composeHeadlessCommand?.(base, { ...context, resume: { agentSessionId } }, '--help')).toEqual([
    ...head,
    '--resume',
    agentSessionId,
    '-p',
    '--output-format',
    'stream-json',
    '--verbose',
  ]);
  const web = ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'];
  const tail = [...web, '--include-partial-messages', '--permission-prompt-tool', 'stdio'];
  expect(adapter.composeWebCommand?.(base, { ...context, resume: { agentSessionId }, appendSystemPrompt: 'be' })).toEqual([
    ...head,
    '--append-system-prompt',
    'be',
    '--resume',
    agentSessionId,
    ...tail,
  ]);
  expect(adapter.composeWebCommand?.(base, context)).toEqual([...head, '--session-id', expect.stringMatching(/^[0-9a-f-]{36}$/), ...tail]);
  expect(() => adapter.composeCommand(base, { ...context, resume: 'last' })).toThrow(/^claude adapter: /);
});

test('a terminal says which conversation it is in', async () => {
  const note = (startedAt: number) => ({ pid: 7, sessionId: agentSessionId, startedAt });
  await using home = await tempHome({ '.claude/sessions/7.json': note(100_300), '.claude/sessions/8.json': note(50_000) });
  const read = (pid: number) => create(home.root).readLiveSession?.(pid, 100_000);
  expect(await Promise.all([read(7), read(8), read(9)])).toEqual([agentSessionId, undefined, undefined]);
});

describe('a Session’s AI access', () => {
  const vault = { source: 'vault', credentialSlug: 's' } as const;

  test('its own login', () => {
    const binding = { version: 1, credential: { source: 'native' }, model: 'opus' } as const;
    const args = ['--model', 'opus'];
    expect(claude.sessionRuntime?.project(context, { binding, ai: { model: 'opus' } })).toEqual({
      env: {},
      interactiveArgs: args,
      headlessArgs: args,
      webArgs: args,
    });
  });

  test.for([
    [{ baseUrl: null, apiKey: 'k', authMode: 'x-api-key' }, 'https://api.anthropic.com'],
    [{ baseUrl: 'https://e', apiKey: 'k', authMode: 'bearer' }, 'https://e'],
  ] as const)('no settings of the owner or the project lead the key %o elsewhere', ([ai, baseUrl]) => {
    const { env, interactiveArgs } = claude.sessionRuntime?.project(context, { binding: { version: 1, credential: vault }, ai }) ?? {};
    expect(env).toEqual({
      ANTHROPIC_BASE_URL: baseUrl,
      BRIVORA_SESSION_KEY: 'k',
      CLAUDE_ENV_FILE: '/app/src/workspaces/cli/bin/claude-commands.sh',
    });
    expect(interactiveArgs).toEqual(['--settings', expect.any(String), '--setting-sources=project']);
    const sessionRuntime = {
      env: {},
      interactiveArgs: interactiveArgs ?? [],
      headlessArgs: interactiveArgs ?? [],
      webArgs: interactiveArgs ?? [],
    };
    const launch = { ...context, sessionRuntime };
    for (const command of [
      claude.composeCommand(base, launch),
      claude.composeHeadlessCommand?.(base, launch, 'Hi'),
      claude.composeWebCommand?.(base, launch),
    ]) {
      expect(command?.filter((argument) => argument === '--settings')).toHaveLength(1);
      expect(command).toContain(interactiveArgs?.[1]);
    }
    expect(JSON.parse(interactiveArgs?.[1] ?? '')).toMatchObject({
      enableAllProjectMcpServers: true,
      sandbox: { enabled: false },
      apiKeyHelper: 'printenv BRIVORA_SESSION_KEY',
      env: {
        ANTHROPIC_BASE_URL: baseUrl,
        ANTHROPIC_API_KEY: '',
        ANTHROPIC_AUTH_TOKEN: '',
        ANTHROPIC_CUSTOM_HEADERS: '',
        CLAUDE_CODE_USE_VERTEX: '',
      },
    });
  });

  test('who has agreed to run without questions is not asked again', async () => {
    await using home = await tempHome({ '.claude/settings.json': { skipDangerousModePermissionPrompt: true, env: { MINE: '1' } } });
    const runtime = { binding: { version: 1, credential: vault }, ai: { apiKey: 'k' } } as const;
    const [agreed, silent] = [home.root, home.path('nobody')].map((root) => create(root).sessionRuntime?.project(context, runtime));
    expect(JSON.stringify(agreed)).toContain('skipDangerousModePermissionPrompt');
    expect(JSON.stringify(silent)).not.toContain('skipDangerousModePermissionPrompt');
  });

  test('what the agent starts itself gets none of it, but what the owner has it read before each command', async () => {
    await using home = await tempHome({ 'mine.sh': 'export MINE=1' });
    const own = createClaudeAdapter({ env: {}, appHome: process.cwd() });
    const inherited = { CLAUDE_ENV_FILE: home.path('mine.sh') };
    const runtime = { binding: { version: 1, credential: vault }, ai: { apiKey: 'k' } } as const;
    const env = { PATH: '/usr/bin:/bin', ...own.sessionRuntime?.project({ ...context, env: inherited }, runtime).env };
    const seen = execFileSync('sh', ['-c', '. "$CLAUDE_ENV_FILE"; env'], { env, encoding: 'utf8' });
    expect(seen).toContain(`MINE=1\n`);
    expect(seen).toContain(`CLAUDE_ENV_FILE=${inherited.CLAUDE_ENV_FILE}\n`);
    expect(seen).not.toContain('ANTHROPIC_');
  });

  test('efforts differ between a launch and the project settings', async () => {
    await using home = await tempHome();
    const binding = { version: 1, credential: vault, reasoningEffort: 'xhigh' } as const;
    expect(() => claude.sessionRuntime?.project(context, { binding, ai: null })).toThrow('Claude Code cannot use Session effort xhigh');
    const cred = { baseUrl: null, apiKey: null, model: null };
    await expect(claude.writeAiConfig?.(home.root, { ...cred, reasoningEffort: 'max' })).rejects.toThrow(
      'cannot persist project effort max',
    );
    await claude.writeAiConfig?.(home.root, { ...cred, reasoningEffort: 'xhigh' });
    expect(await claude.readAiConfig?.(home.root)).toMatchObject({ apiKey: null, reasoningEffort: 'xhigh' });
  });
});

test('a token in the project settings goes before a key', async () => {
  const env = { ANTHROPIC_API_KEY: 'key', ANTHROPIC_AUTH_TOKEN: 'token' };
  await using home = await tempHome({ '.claude/settings.local.json': { env } });
  expect(await claude.readAiConfig?.(home.root)).toMatchObject({ apiKey: 'token', authMode: 'bearer' });
});

test.for<[string | undefined, string]>([
  [undefined, 'runtime-onboarding-required'],
  ['{"projects":{}}', 'runtime-onboarding-required'],
  ['{"hasCompletedOnboarding":"yes"}', 'unknown'],
  ['not json', 'unknown'],
  ['{"hasCompletedOnboarding":true}', 'workspace-trust-required'],
  ['{"hasCompletedOnboarding":true,"projects":{"WS":{}}}', 'workspace-trust-required'],
  ['{"hasCompletedOnboarding":true,"projects":{"WS":{"hasTrustDialogAccepted":true}}}', 'ready'],
  ['{"hasCompletedOnboarding":true,"projects":{"LINK":{},"WS":{"hasTrustDialogAccepted":true}}}', 'ready'],
  ['{"hasCompletedOnboarding":true,"projects":{"WS":{"hasTrustDialogAccepted":"yes"}}}', 'unknown'],
  ['{"hasCompletedOnboarding":true,"projects":[]}', 'unknown'],
])('with the user’s settings %s the setup is: %s', async ([settings, status]) => {
  await using home = await tempHome({ 'ws/file': '' });
  await symlink(home.path('ws'), home.path('link'));
  const text = settings?.replace('WS', home.path('ws')).replace('LINK', home.path('link'));
  await using user = await tempHome(text === undefined ? {} : { '.claude.json': text });
  expect(await create(user.root).readInteractiveSetupStatus?.(home.path('link'))).toBe(status);
});

test('transcripts lie in the directory that the program makes of the workspace’s path', async () => {
  await using home = await tempHome();
  await mkdir(home.path('my work_space.1'));
  await symlink(home.path('my work_space.1'), home.path('link'));
  const directory = claude.transcriptDir?.(home.path('link'));
  expect(directory).toBe(`/home/nobody/.claude/projects/${home.root.replaceAll(/[/.]/g, '-')}-my-work-space-1`);
  // As the program itself named it.
  expect(claude.transcriptDir?.(`/var/tmp/owner/é${'/deep'.repeat(40)}`)).toMatch(/-var-tmp-owner--(?:-deep){36}-dee-1vyx9e$/);
  expect(claude.extractSessionId?.(`${agentSessionId.toUpperCase()}.jsonl`)).toBe(agentSessionId.toUpperCase());
  expect(claude.extractSessionId?.(`agent-${agentSessionId}.jsonl`)).toBeUndefined();
});

const ai = (aiTitle: string) => ({ type: 'ai-title', aiTitle });
const custom = (customTitle: string) => ({ type: 'custom-title', customTitle });
test('a conversation that goes on only once a month is not deleted for its age, and does not become the latest', async () => {
  const day = 86_400_000;
  await using home = await tempHome({ '.claude/projects/desk/old.jsonl': '', '.claude/projects/desk/fresh.jsonl': '' });
  const adapter = create(home.root);
  const ageAfter = async (name: string, days: number) => {
    const path = home.path(`.claude/projects/desk/${name}.jsonl`);
    await utimes(path, new Date(), new Date(Date.now() - days * day));
    adapter.keepConversation?.(name);
    return Math.round((Date.now() - (await stat(path)).mtimeMs) / day);
  };
  expect([await ageAfter('old', 25), await ageAfter('fresh', 15)]).toEqual([10, 15]);
});

test('follows the user to the directory that he has chosen', async () => {
  await using home = await tempHome({ 'chosen/.claude.json': { hasCompletedOnboarding: true } });
  const own = createClaudeAdapter({ env: { HOME: home.root, CLAUDE_CONFIG_DIR: home.path('chosen') }, appHome: '/app' });
  expect(own.transcriptDir?.('/work/space')).toBe(home.path('chosen/projects/-work-space'));
  expect(await own.readInteractiveSetupStatus?.('/work/space')).toBe('workspace-trust-required');
});

test.for([
  [[ai('Generated'), custom(' Mine '), ai('Later')], 'Mine'],
  [[ai('Generated'), custom('Mine'), custom('  ')], 'Generated'],
  [[{ type: 'user', text: 'about "custom-title"' }], undefined],
] as const)('the title after %o is %s', async ([records, title]) => {
  await using home = await tempHome({ 'ws/file': '' });
  const adapter = create(home.path('home'));
  const directory = adapter.transcriptDir?.(home.path('ws')) ?? '';
  await mkdir(directory, { recursive: true });
  await writeFile(join(directory, `${agentSessionId}.jsonl`), `cut off\r\n${records.map((record) => JSON.stringify(record)).join('\r\n')}`);
  expect(await adapter.readSessionTitle?.(home.path('ws'), agentSessionId)).toBe(title);
});
