import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { AdapterLaunchContext } from '../cli-adapter.ts';
import { describeAdapter } from './adapter-suite.ts';
import { createCursorAdapter } from './cursor.ts';

const create = (home: string) => createCursorAdapter({ env: { HOME: home }, platform: 'linux' });
const cursor = create('/home/nobody');
const line = (record: object) => JSON.stringify({ ...record, session_id: 'chat' });
const call = (subtype: string, id: string, toolCall: object) => line({ type: 'tool_call', subtype, call_id: id, tool_call: toolCall });

describeAdapter({
  create,
  run: {
    lines: [
      line({ type: 'system', subtype: 'init' }),
      line({
        type: 'assistant',
        message: { content: [{ type: 'text', text: 'Two' }, { type: 'image' }, { type: 'text', text: 'parts' }] },
      }),
      call('started', 'c1', { readToolCall: { args: { path: 'a' } } }),
      call('completed', 'c1', { readToolCall: { args: { path: 'a' }, result: { success: { content: 'text' } } } }),
      call('started', 'c2', { function: { name: 'grep', args: 'old', arguments: '{}' } }),
      call('completed', 'c2', { function: { name: 'grep', result: { error: 'denied' } } }),
      call('completed', 'c3', { other: { result: { rejected: true } } }),
      call('completed', 'c4', {}),
      call('updated', 'c4', {}),
      line({ type: 'result', subtype: 'success', is_error: false, result: 'done' }),
      line({ type: 'result', is_error: true }),
    ],
    agentSessionId: 'chat',
    answer: 'done',
    events: [
      { type: 'text', text: 'Two\nparts' },
      { type: 'tool-start', id: 'c1', name: 'read', input: { path: 'a' } },
      { type: 'tool-finish', id: 'c1', name: 'read', output: { content: 'text' } },
      { type: 'tool-start', id: 'c2', name: 'grep', input: '{}' },
      { type: 'tool-finish', id: 'c2', name: 'grep', output: 'denied', isError: true },
      { type: 'tool-finish', id: 'c3', name: 'tool', output: { rejected: true } },
      { type: 'tool-finish', id: 'c4', name: 'tool' },
      { type: 'error', message: 'Cursor Agent run failed' },
    ],
  },
});

const words = (text: string) => text.split(' ');
const context: AdapterLaunchContext = { cwd: '/work/space', env: {} };

test('command lines', () => {
  const sessionRuntime = cursor.sessionRuntime?.project(context, {
    binding: { version: 1, credential: { source: 'vault', credentialSlug: 's' }, model: ' auto ', reasoningEffort: 'high' },
    ai: { apiKey: 'k', baseUrl: null },
  });
  expect(sessionRuntime?.env).toEqual({ CURSOR_API_KEY: 'k' });
  const launch = { ...context, ...(sessionRuntime && { sessionRuntime }) };
  expect(cursor.composeCommand([], { ...launch, initialPrompt: 'hi' })).toEqual(
    words('cursor-agent --model auto --trust --force --sandbox disabled -- hi'),
  );
  expect(cursor.composeCommand([], { ...launch, initialPrompt: 'hi', resume: 'last' })).toEqual(
    words('cursor-agent --model auto --trust --force --sandbox disabled --continue'),
  );
  expect(cursor.composeHeadlessCommand?.([], { ...launch, resume: { agentSessionId: 'chat' } }, 'hi')).toEqual(
    words('cursor-agent -p --output-format stream-json --force --sandbox disabled --trust --model auto --resume chat -- hi'),
  );
  expect(cursor.composeWebCommand?.([], { ...launch, resume: { agentSessionId: 'chat' } })).toEqual(
    words('cursor-agent --model auto --trust --force --sandbox disabled acp'),
  );
});

test('the program’s own shell gets the PATH of the launch back, whatever it holds', () => {
  const path = `/a'b"c:$(echo no):/bin`;
  const env = { PATH: path, __CURSOR_SANDBOX_ENV_RESTORE: ' export KEPT=1 ' };
  const { __CURSOR_SANDBOX_ENV_RESTORE: restore = '' } = cursor.composeEnv?.({ ...context, env }) ?? {};
  const shown = execFileSync('bash', ['-c', `PATH=/other; ${restore}; printf '%s %s' "$KEPT" "$PATH"`], { encoding: 'utf8' });
  expect(shown).toBe(`1 ${path}`);
  expect(cursor.composeEnv?.(context)).toEqual({});
  expect(createCursorAdapter({ env: {}, platform: 'win32' }).composeEnv?.({ ...context, env })).toEqual({});
});

const chat = (digit: string) => `${digit.repeat(8)}-2222-4333-8444-555555555555`;

test('finds the chats of the workspace', async () => {
  await using home = await tempHome({ 'ws/file': '' });
  await symlink(home.path('ws'), home.path('link'));
  const add = async (path: string, id: string, name = 'store.db') => {
    const directory = home.path('data/chats', hash('md5', home.path(path)), id);
    await mkdir(directory, { recursive: true });
    await writeFile(`${directory}/${name}`, 'store');
  };
  await Promise.all([add('ws', chat('a')), add('link', chat('a')), add('link', chat('B')), add('.', chat('c'))]);
  await Promise.all([add('ws', 'drafts'), add('ws', chat('d'), 'other.db')]);
  const adapter = createCursorAdapter({ env: { HOME: home.root, CURSOR_DATA_DIR: ' ~/data ' } });
  const found = (await adapter.listOnDisk?.(home.path('link'))) ?? [];
  expect(found.map(({ agentSessionId }) => agentSessionId).toSorted()).toEqual([chat('B'), chat('a')]);
  expect(found[0]).toMatchObject({ file: expect.stringMatching(/store\.db$/), sizeBytes: 5 });
});
