import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { AdapterLaunchContext } from '../cli-adapter.ts';
import type { ResolvedSessionRuntime } from '../launch/session-runtime-binding.ts';
import { describeAdapter } from './adapter-suite.ts';
import { createAgyAdapter } from './antigravity.ts';

const create = (home: string) => createAgyAdapter({ env: { HOME: home } });
const agy = create('/home/nobody');
const agentSessionId = '11111111-2222-4333-8444-555555555555';
const line = (record: object) => JSON.stringify(record);
const step = (update: object) => line({ event: 'step_update', step_update: { conversation_id: agentSessionId, ...update } });
const tool = (index: number, state: string, more: object) => step({ step_type: 'tool', step_index: index, state, ...more });

describeAdapter({
  create,
  run: {
    lines: [
      line({ event: 'init', conversation_id: '' }),
      step({ step_type: 'agent_response', text_delta: 'Loo' }),
      step({ step_type: 'thinking', text_delta: 'hm' }),
      tool(3, 'ACTIVE', { tool_name: 'run', tool_info: { name: 'other', parameters: { command: 'ls' } } }),
      tool(3, 'WAITING', { tool_name: 'run' }),
      tool(3, 'DONE', { tool_name: ' ', tool_info: { name: 'run', output: 'a' } }),
      tool(4, 'DONE', { tool_info: { error: { code: 2 }, output: 'a' } }),
      line({ event: 'result', result: { conversation_id: agentSessionId, status: 'INVALID' } }),
      line({ event: 'result', result: { status: 'SUCCESS', response: 'streamed' } }),
      line({ status: 'ERROR', response: 'no answer' }),
      line({ status: 'SUCCESS', response: 'done' }),
    ],
    agentSessionId,
    answer: 'done',
    events: [
      { type: 'text', text: 'Loo', delta: true },
      { type: 'tool-start', id: 'step-3', name: 'run', input: { command: 'ls' } },
      { type: 'tool-finish', id: 'step-3', name: 'run', output: 'a' },
      { type: 'tool-finish', id: 'step-4', name: 'tool', output: { code: 2 }, isError: true },
      { type: 'error', message: 'Antigravity run failed' },
    ],
  },
});

const context: AdapterLaunchContext = { cwd: '/work/space', env: {} };
const vault = { source: 'vault', credentialSlug: 's' } as const;

test('command lines', () => {
  const sessionRuntime = agy.sessionRuntime?.project(context, {
    binding: { version: 1, credential: { source: 'native' }, model: 'gemini-3.6-flash', reasoningEffort: 'high' },
    ai: { model: 'gemini-3.6-flash', reasoningEffort: 'high' },
  });
  const chosen = ['--model', 'gemini-3.6-flash', '--effort', 'high'];
  expect(sessionRuntime).toEqual({ env: {}, interactiveArgs: chosen, headlessArgs: chosen, webArgs: chosen });
  const launch = { ...context, ...(sessionRuntime && { sessionRuntime }) };
  const head = ['agy', '--dangerously-skip-permissions', ...chosen];
  expect(agy.composeCommand([], { ...launch, resume: { agentSessionId } })).toEqual([...head, '--conversation', agentSessionId]);
  expect(agy.composeCommand([], { ...launch, initialPrompt: 'hi' })).toEqual([...head, '--prompt-interactive', 'hi']);
  expect(agy.composeCommand([], { ...launch, initialPrompt: 'hi', resume: 'last' })).toEqual([...head, '--continue']);
  const headless = ['agy', '--output-format', 'stream-json', '--dangerously-skip-permissions'];
  expect(agy.composeHeadlessCommand?.([], { ...launch, resume: 'last' }, '-v')).toEqual([
    ...headless,
    ...chosen,
    '--continue',
    '-p',
    ' -v',
  ]);
});

test.for([
  ['https://generativelanguage.googleapis.com/v1beta', undefined],
  [' ', undefined],
  ['https://proxy.example', 'https://proxy.example'],
  ['generativelanguage.googleapis.com', 'generativelanguage.googleapis.com'],
])('a key for %s goes to %s', ([baseUrl, address]) => {
  const runtime: ResolvedSessionRuntime = { binding: { version: 1, credential: vault }, ai: { apiKey: 'k', baseUrl: baseUrl ?? null } };
  const env = { GEMINI_API_KEY: 'k', ...(address && { GOOGLE_GEMINI_BASE_URL: address }) };
  expect(agy.sessionRuntime?.project(context, runtime).env).toEqual(env);
});

test('refuses an effort that the program lacks', () => {
  const binding = { version: 1, credential: vault, reasoningEffort: 'xhigh' } as const;
  expect(() => agy.sessionRuntime?.project(context, { binding, ai: null })).toThrow('Antigravity cannot use Session effort xhigh');
});

test('finds the last conversation of the workspace, whichever way it was opened', async () => {
  await using home = await tempHome({ 'ws/file': '', '.gemini/antigravity-cli/cache/x': '' });
  await symlink(home.path('ws'), home.path('link'));
  const cache = home.path('.gemini/antigravity-cli/cache/last_conversations.json');
  const other = agentSessionId.replaceAll('1', 'a');
  const find = async (last: object) => {
    await writeFile(cache, JSON.stringify(last));
    return create(home.root).listOnDisk?.(home.path('link'));
  };
  const cached = { agentSessionId, file: cache, mtime: expect.stringMatching(/Z$/), sizeBytes: expect.any(Number) };
  expect(await find({ [home.path('ws')]: agentSessionId, [home.path('link')]: agentSessionId, [home.root]: other })).toEqual([cached]);
  await mkdir(home.path('.gemini/antigravity-cli/conversations', other), { recursive: true });
  expect(await find({ [home.path('ws')]: other, [home.path('link')]: '../../escape' })).toEqual([
    { ...cached, agentSessionId: other, file: home.path('.gemini/antigravity-cli/conversations', other) },
  ]);
});
