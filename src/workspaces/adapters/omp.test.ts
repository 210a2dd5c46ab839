/*
 * Checks the omp adapter from outside: the shared suite feeds it output lines, and the tests here
 * cover its command lines, a Session's model access and the search for stored conversations. The
 * first tests need only strings and projections, so one adapter with a made-up home serves them.
 * The session tests write real files below a temporary home and build an adapter for each, because
 * the adapter takes its environment when it is created.
 */
import { mkdir, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import type { AdapterLaunchContext } from '../cli-adapter.ts';
import { describeAdapter } from './adapter-suite.ts';
import { createOmpAdapter } from './omp.ts';
import { ompSessionBucketNames } from './omp-sessions.ts';

const create = (home: string) => createOmpAdapter({ env: { HOME: home }, appHome: process.cwd() });
const omp = create('/home/nobody');
const agentSessionId = '01a2aabc-5179-7605-8769-26c787266a32';

// The lines hold the cases that differ most: a session line gives the id but no event, an aborted
// message becomes an error although it carries text, and two text parts become one answer joined
// by a line break.
describeAdapter({
  create,
  run: {
    lines: [
      { type: 'session', version: 3, id: agentSessionId },
      { type: 'tool_execution_start', toolCallId: 'c1', toolName: 'bash', args: { command: 'echo' } },
      { type: 'tool_execution_end', toolCallId: 'c1', toolName: 'bash', isError: false },
      { type: 'message_end', message: { role: 'toolResult', stopReason: 'aborted', content: [{ type: 'text', text: 'no news' }] } },
      {
        type: 'message_end',
        message: {
          role: 'assistant',
          content: [
            { type: 'text', text: 'Two' },
            { type: 'text', text: 'parts' },
          ],
        },
      },
    ].map((line) => JSON.stringify(line)),
    agentSessionId,
    answer: 'Two\nparts',
    events: [
      { type: 'tool-start', id: 'c1', name: 'bash', input: { command: 'echo' } },
      { type: 'tool-finish', id: 'c1', name: 'bash' },
      { type: 'error', message: 'Oh My Pi request aborted' },
      { type: 'text', text: 'Two\nparts' },
    ],
  },
});

const context: AdapterLaunchContext = { cwd: '/work/space', env: {}, appendSystemPrompt: 'be' };
const resume = { agentSessionId };

test('command lines', () => {
  const resumed = { ...context, resume };
  // A new conversation takes the prompt behind `--`, so that a prompt beginning with a dash is not
  // read as an option.
  expect(omp.composeCommand([], { ...context, initialPrompt: 'go' }).join(' ')).toBe('omp --auto-approve --append-system-prompt be -- go');
  // The same prompt is left out once a conversation is resumed.
  expect(omp.composeCommand([], { ...resumed, initialPrompt: 'go' }).join(' ')).toBe(
    `omp --auto-approve --append-system-prompt be --resume ${agentSessionId}`,
  );
  // Two spaces stand before `--help` because the prompt itself gets a leading one; without it the
  // program would print its help.
  expect(omp.composeHeadlessCommand?.([], resumed, '--help').join(' ')).toBe(
    `omp --append-system-prompt be -p --mode json --auto-approve --resume ${agentSessionId} --  --help`,
  );
  expect(omp.composeWebCommand?.([], resumed).join(' ')).toBe(
    `omp --append-system-prompt be --mode rpc --auto-approve --resume ${agentSessionId}`,
  );
});

test('a Session’s AI access', () => {
  const credential = { source: 'vault', credentialSlug: 's' } as const;
  const binding = { version: 1, credential, model: 'm', reasoningEffort: 'none' } as const;
  const projection = omp.sessionRuntime?.project(context, { binding, ai: { baseUrl: 'https://e', apiKey: 'a$b' } });
  // With a key of its own the Session needs the extension, and the model name gets the provider's
  // id in front. The effort `none` is called `off` on the command line.
  expect(projection?.headlessArgs.join(' ')).toMatch(/^--extension .+\/pi-session-provider\.ts --model brivora-session\/m --thinking off$/);
  // The dollar sign shows that the key arrives unchanged, with nothing escaped or expanded.
  expect(JSON.parse(projection?.env['BRIVORA_PI_SESSION_PROVIDER'] ?? '')).toMatchObject({ provider: { apiKey: 'a$b' } });
  // Without access of its own the model name stays bare and no extension is loaded.
  expect(omp.sessionRuntime?.project(context, { binding, ai: null }).webArgs).toEqual(['--model', 'm', '--thinking', 'off']);
  // An effort outside the adapter's list must stop the launch rather than be passed on or dropped.
  expect(() => omp.sessionRuntime?.project(context, { binding: { ...binding, reasoningEffort: 'ultra' }, ai: null })).toThrow(
    'Oh My Pi cannot use Session effort ultra',
  );
});

describe('sessions', () => {
  // The first name is always the one made from the absolute path. The second exists only inside
  // the home or temporary directory, which is why `/home/user2` has none although its text begins
  // with `/home/u`. The roots themselves give the bare prefixes `-` and `-tmp`.
  test.for([
    ['/home/u', ['--home-u--', '-']],
    ['/home/u/a/b', ['--home-u-a-b--', '-a-b']],
    ['/home/u/tmp/a', ['--home-u-tmp-a--', '-tmp-a']],
    ['/home/user2', ['--home-user2--']],
    ['/scratch/a', ['--scratch-a--', '-tmp-a']],
    ['/scratch', ['--scratch--', '-tmp']],
  ] as const)('of %s lie in %o', ([cwd, names]) => {
    expect(ompSessionBucketNames(cwd, '/home/u', '/scratch')).toEqual(names);
  });

  test('are found once each, also when the workspace is reached through a link', async () => {
    await using home = await tempHome({ 'home/ws/file': '' });
    await symlink(home.path('home/ws'), home.path('home/link'));
    const write = async (bucket: string, id: string, ...lines: object[]) => {
      const directory = home.path('home/.omp/agent/sessions', bucket);
      await mkdir(directory, { recursive: true });
      const file = join(directory, `2026-12-25_${id}.jsonl`);
      await writeFile(file, lines.map((line) => JSON.stringify(line)).join('\n'));
      // Times are given in seconds, so each file is dated one second after the epoch, which the
      // expected `mtime` repeats.
      await utimes(file, 1, 1);
      return file;
    };
    // The blank title has to be skipped and the last one never reached, so that the trimmed `Mine`
    // of the second line wins.
    const file = await write(
      '-link',
      agentSessionId,
      { type: 'title', title: ' ' },
      { type: 'session', title: ' Mine ' },
      { type: 'title', title: 'x' },
    );
    // The same id again, in the directory named after the link's target. It must not appear a
    // second time, and the file below `-link` is the one expected.
    await write('-ws', agentSessionId);
    // Only the first `0` is replaced, which gives a different id beginning with a capital `F`;
    // upper case hexadecimal digits must be accepted too.
    const other = await write('-ws', agentSessionId.replace('0', 'F'));
    // This directory belongs to another workspace, so its conversation must stay out of the list.
    await write('-other', agentSessionId.replace('0', 'a'));
    const adapter = create(home.path('home'));
    const found = { mtime: '1970-01-01T00:00:01.000Z', sizeBytes: expect.any(Number) as number };
    expect(await adapter.listOnDisk?.(home.path('home/link'))).toEqual([
      { ...found, agentSessionId, file },
      { ...found, agentSessionId: agentSessionId.replace('0', 'F'), file: other },
    ]);
    expect(await adapter.readSessionTitle?.(home.path('home/link'), agentSessionId)).toBe('Mine');
  });

  // Each row pairs an environment with the directory it leads to. The first shows a profile
  // outranking a chosen agent directory, and the last a session directory that is used without a
  // name for the workspace.
  test.for([
    [{ OMP_PROFILE: 'work', PI_CODING_AGENT_DIR: '~/own' }, '.omp/profiles/work/agent/sessions/-ws'],
    [{ PI_CODING_AGENT_DIR: '~/own' }, 'own/sessions/-ws'],
    [{ PI_CONFIG_DIR: '.other' }, '.other/agent/sessions/-ws'],
    [{ PI_CODING_AGENT_SESSION_DIR: '~/all' }, 'all'],
  ] as const)('with %o lie in %s', async ([env, directory]) => {
    // The file is empty, since its name alone makes it a conversation.
    await using home = await tempHome({ [`${directory}/x_${agentSessionId}.jsonl`]: '' });
    const adapter = createOmpAdapter({ env: { HOME: home.root, ...env }, appHome: process.cwd() });
    expect(await adapter.listOnDisk?.(home.path('ws'))).toHaveLength(1);
  });
});
