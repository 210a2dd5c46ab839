import { chmod, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { CliStep } from '#test/cli-steps.ts';
import { scriptedProgram } from '#test/scripted-cli.ts';
import { createCodexAdapter } from './codex.ts';

/** Codex with that provider, asked for a thread of the provider "openai". */
const threadRead = (provider: string | null): CliStep[] => [
  { expect: { method: 'initialize' } },
  { answer: { id: '$.id', result: {} } },
  { expect: { method: 'initialized' } },
  { expect: { method: 'config/read' } },
  { answer: { id: '$.id', result: { config: { model_provider: provider } } } },
  { expect: { method: 'thread/read', params: { threadId: 'old' } } },
  { answer: { id: '$.id', result: { thread: { modelProvider: 'openai' } } } },
];
const fork: CliStep = { expect: { method: 'thread/fork', params: { threadId: 'old', modelProvider: 'mine' } } };

test.for<[string, CliStep[], string]>([
  ['the same provider', threadRead(null), 'old'],
  ['another one', [...threadRead('mine'), fork, { answer: { id: '$.id', result: { thread: { id: 'new' } } } }], 'new'],
  [
    'another one that it refuses',
    [...threadRead('mine'), fork, { answer: { id: '$.id', error: { code: -32600, message: 'no rollout found' } } }],
    'Error: Codex cannot take this conversation over to another AI access: no rollout found',
  ],
])('a conversation goes on with %s', async ([, steps, outcome]) => {
  await using home = await tempHome();
  const { command } = await scriptedProgram(home.path('steps.json'), steps);
  await writeFile(home.path('codex'), `#!/bin/sh\nexec ${command.map((part) => `'${part}'`).join(' ')}\n`);
  await chmod(home.path('codex'), 0o755);
  const env = { PATH: `${home.root}:/usr/bin:/bin`, HOME: home.root };
  const adopted = createCodexAdapter({ env }).adoptSession?.({ cwd: home.root, env }, 'old');
  expect(await adopted?.catch(String)).toBe(outcome);
});
