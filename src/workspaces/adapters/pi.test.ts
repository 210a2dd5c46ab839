import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import type { AdapterLaunchContext } from '../cli-adapter.ts';
import type { ResolvedSessionRuntime } from '../launch/session-runtime-binding.ts';
import { describeAdapter } from './adapter-suite.ts';
import { createPiAdapter } from './pi.ts';

const create = (home: string) => createPiAdapter({ env: { HOME: home }, appHome: process.cwd() });
const pi = create('/home/nobody');
const agentSessionId = '01a2aabb-c201-7773-96ed-adf4c76afd12';

const message = (role: string, content: object[], rest = {}) =>
  JSON.stringify({ type: 'message_end', message: { role, content, ...rest } });
const result = { content: [{ type: 'text', text: 'stand-in\n' }] };

describeAdapter({
  create,
  run: {
    lines: [
      JSON.stringify({ type: 'session', version: 3, id: agentSessionId, cwd: '/work/space' }),
      JSON.stringify({ type: 'agent_start' }),
      message('user', [{ type: 'text', text: 'hello' }], { stopReason: 'error' }),
      message('assistant', [{ type: 'toolCall', id: 'c1', name: 'bash' }], { stopReason: 'toolUse' }),
      JSON.stringify({ type: 'tool_execution_start', toolCallId: 'c1', toolName: 'bash', args: { command: 'echo' } }),
      JSON.stringify({ type: 'tool_execution_end', toolCallId: 'c1', toolName: 'bash', result, isError: true }),
      message('assistant', [{ type: 'text', text: 'cut' }], { stopReason: 'aborted' }),
      message('assistant', [], { stopReason: 'error', errorMessage: '401: invalid API key' }),
      message('assistant', [
        { type: 'text', text: 'Two' },
        { type: 'text', text: 'parts' },
      ]),
    ],
    agentSessionId,
    answer: 'Two\nparts',
    events: [
      { type: 'tool-start', id: 'c1', name: 'bash', input: { command: 'echo' } },
      { type: 'tool-finish', id: 'c1', name: 'bash', output: result, isError: true },
      { type: 'error', message: 'Pi request aborted' },
      { type: 'text', text: 'cut' },
      { type: 'error', message: '401: invalid API key' },
      { type: 'text', text: 'Two' },
      { type: 'text', text: 'parts' },
    ],
  },
  ownConfig: { '.pi/settings.json': '{"theme": "dark", "defaultProvider":"mine", "defaultThinkingLevel":"low"}' },
});

test('a run’s log goes without the updates', () => {
  const kept = ['{"type":"message_update","x":1}', '{"type":"tool_execution_update"}', '{"type":"message_end"}', 'Warning'].filter((line) =>
    pi.keepHeadlessDiagnosticLine?.(line),
  );
  expect(kept).toEqual(['{"type":"message_end"}', 'Warning']);
});

const context: AdapterLaunchContext = { cwd: '/work/space', env: {} };
const resume = { agentSessionId };

test('command lines', () => {
  const args = ['--model', 'm'];
  const sessionRuntime = { env: {}, interactiveArgs: args, headlessArgs: args, webArgs: args };
  const launch = { ...context, sessionRuntime, resume };
  const byId = `--session-id ${agentSessionId}`;
  expect(pi.composeCommand([], { ...launch, initialPrompt: 'go' }).join(' ')).toBe(`pi --model m ${byId} go`);
  expect(pi.composeHeadlessCommand?.([], launch, '@sig').join(' ')).toBe(`pi --model m ${byId} -p --mode json`);
  const manager = { ...launch, approveProject: true, appendSystemPrompt: 'be', skills: ['/a', '/b'] };
  expect(pi.composeWebCommand?.([], manager).join(' ')).toBe(
    `pi --model m --approve --append-system-prompt be --skill /a --skill /b ${byId} --mode rpc`,
  );
  expect(() => pi.composeWebCommand?.([], context)).toThrow('the Pi Web surface requires a concrete Pi session id');
});

const start = (env: NodeJS.ProcessEnv) => pi.composeHeadlessCommand?.([], { ...context, env }, 'x').slice(0, -3);

test('the Pi of the installation is used while all of it is there, and trusts the project', async () => {
  await using home = await tempHome({ node: '', 'pi.js': '' });
  const [node, script] = [home.path('node'), home.path('pi.js')];
  expect(start({ BRIVORA_MANAGED_PI_PATH: script, BRIVORA_MANAGED_PI_NODE_PATH: node })).toEqual([node, script, '--approve']);
  expect(start({ BRIVORA_MANAGED_PI_PATH: script })).toEqual([script, '--approve']);
  expect(start({ BRIVORA_MANAGED_PI_PATH: script, BRIVORA_MANAGED_PI_NODE_PATH: home.path('gone') })).toEqual(['pi']);
  expect(start({ BRIVORA_LAUNCHER: 'docker' })).toEqual(['pi', '--approve']);
});

test('a Pi of the user’s own runs with a Node that is new enough for it', async () => {
  await using home = await tempHome({ 'node/pi': '#!/usr/bin/env node\n', 'shell/pi': '#!/bin/sh\n' });
  expect(start({ PATH: home.path('node') })).toEqual([process.execPath, home.path('node/pi')]);
  expect(start({ PATH: home.path('shell') })).toEqual(['pi']);
});

const project = (runtime: ResolvedSessionRuntime) => {
  const { env, interactiveArgs = [] } = pi.sessionRuntime?.project(context, runtime) ?? {};
  return { args: interactiveArgs, given: JSON.parse(env?.['BRIVORA_PI_SESSION_PROVIDER'] ?? 'null') as unknown };
};

describe('a Session’s AI access', () => {
  const vault = { source: 'vault', credentialSlug: 's' } as const;
  const ownProvider = ['--extension', expect.stringMatching(/pi-session-provider\.ts$/), '--provider', 'brivora-session'];

  test('its own login', () => {
    const binding = { version: 1, credential: { source: 'native' }, model: 'm', reasoningEffort: 'none' } as const;
    expect(project({ binding, ai: { model: 'm' } })).toEqual({ args: ['--model', 'm', '--thinking', 'off'], given: null });
  });

  test.for<[string, ResolvedSessionRuntime['ai'], object]>([
    [
      'a key with a dollar sign',
      { baseUrl: 'https://e/v1', apiKey: 'a$HOME', model: 'm', contextWindow: 9 },
      { api: 'openai-completions', baseUrl: 'https://e/v1', apiKey: 'a$$HOME', models: [{ id: 'm', contextWindow: 9 }] },
    ],
    [
      'the official endpoint with a bearer token',
      { baseUrl: null, apiKey: 'k', model: 'm', wireShape: 'anthropic', authMode: 'bearer' },
      {
        api: 'anthropic-messages',
        baseUrl: 'https://api.anthropic.com',
        apiKey: 'k',
        headers: { Authorization: 'Bearer k' },
        models: [{ id: 'm' }],
      },
    ],
    ['a server without keys', { baseUrl: 'http://l', apiKey: null }, { api: 'openai-completions', baseUrl: 'http://l', apiKey: 'none' }],
  ])('%s', ([, ai, provider]) => {
    const name = 'Brivora workspace provider (space)';
    expect(project({ binding: { version: 1, credential: vault, model: 'm' }, ai })).toEqual({
      args: [...ownProvider, '--model', 'm'],
      given: { providerId: 'brivora-session', provider: { name, ...provider } },
    });
  });

  test('a key that Pi would run as a command is refused', () => {
    expect(() => project({ binding: { version: 1, credential: vault }, ai: { apiKey: '!reboot' } })).toThrow('Choose another credential');
  });
});

describe('project trust', () => {
  test.for<[string, string | undefined, string]>([
    ['no file', undefined, '{"WS":true}'],
    ['no decision', '{"/z":false,"WS":null,"/a":true}', '{"/a":true,"WS":true,"/z":false}'],
    ['a refused parent', '{"ROOT":false}', '{"ROOT":false}'],
    ['a decision of another kind', '{"/a":"yes"}', '{"/a":"yes"}'],
    ['a broken file', '{"/a":', '{"/a":'],
  ])('with %s', async ([, before, after]) => {
    await using home = await tempHome({ 'ws/file': '', 'home/.pi/agent/auth.json': '{}' });
    await symlink(home.path('ws'), home.path('link'));
    const withPaths = (text: string) => text.replace('WS', home.path('ws')).replace('ROOT', home.root);
    const file = home.path('home/.pi/agent/trust.json');
    if (before !== undefined) await writeFile(file, withPaths(before));
    await create(home.path('home')).lifecycle?.prepareWorkspace?.({ wsId: 'w', cwd: home.path('link'), launcherRepoRoot: '' });
    expect((await readFile(file, 'utf8')).replaceAll(/\s/g, '')).toBe(withPaths(after));
  });

  test('many launches at once keep all that they add', async () => {
    const names = Array.from({ length: 20 }, (_, index) => `ws${index}`);
    await using home = await tempHome(Object.fromEntries(names.map((name) => [`${name}/file`, ''])));
    const adapter = create(home.root);
    const workspaces = names.map((name) => home.path(name));
    await Promise.all(
      workspaces.flatMap((cwd) => [0, 1].map(async () => adapter.lifecycle?.prepareWorkspace?.({ wsId: 'w', cwd, launcherRepoRoot: '' }))),
    );
    const trusted = JSON.parse(await readFile(home.path('.pi/agent/trust.json'), 'utf8')) as object;
    expect(Object.keys(trusted).toSorted()).toEqual(workspaces.toSorted());
  });
});

test.for([
  [['One', ' Two '], 'Two'],
  [['One', undefined], undefined],
] as const)('the title after the names %o is %s', async ([names, title]) => {
  await using home = await tempHome({ 'my ws/file': '' });
  await symlink(home.path('my ws'), home.path('link'));
  const directory = `--${home.path('my ws').slice(1).replaceAll('/', '-')}--`;
  const file = join(home.path('home/.pi/agent/sessions'), directory, `2026-12-25T01-06-38-073Z_${agentSessionId}.jsonl`);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, `cut\r\n${names.map((name) => JSON.stringify({ type: 'session_info', name })).join('\r\n')}`);
  expect(await create(home.path('home')).readSessionTitle?.(home.path('link'), agentSessionId)).toBe(title);
});
