/*
 * Checks the opencode adapter through its public methods, with real files and, for stored
 * conversations, a small script in place of the program. The shared suite covers output lines and
 * a user's own configuration. The tests here follow a credential in both directions it can take:
 * into the environment of one Session, and into the workspace's configuration and back. The rest
 * shows when the theme may be written and how conversations are listed.
 */
import { chmod, readdir, readFile, symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { nodeScript } from '@corvask/testing/node-script.ts';
import { describe, expect, test } from 'vitest';
import { MODEL_REASONING_EFFORTS } from '#src/ai-providers/model-semantics.ts';
import type { AdapterLaunchContext } from '../cli-adapter.ts';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import { describeAdapter } from './adapter-suite.ts';
import { createOpencodeAdapter } from './opencode.ts';

const create = (home: string) => createOpencodeAdapter({ env: { HOME: home } });
const opencode = create('/home/nobody');
const sessionID = 'ses_d5540f50effeuVixM3PQoQ65jS';

/**
 * Wraps a part in the envelope that opencode prints. Error events are written out by hand below,
 * because their `error` stands beside the envelope's other members and not in a part.
 */
const line = (type: string, part: object) => JSON.stringify({ type, sessionID, part });

// The second tool line has no call id, so both of its events must share the made-up
// `opencode-bash`. The two errors show the order of preference: the message inside `data` first,
// then the name.
describeAdapter({
  create,
  run: {
    lines: [
      line('step_start', { type: 'step-start' }),
      line('tool_use', { type: 'tool', tool: 'bash', callID: 'c1', state: { status: 'running', input: { command: 'ls' } } }),
      line('tool_use', { type: 'tool', tool: 'bash', state: { status: 'error', input: {}, error: 'no such file' } }),
      line('text', { type: 'text', text: 'Done.' }),
      JSON.stringify({ type: 'error', sessionID, error: { name: 'APIError', data: { message: 'invalid API key' } } }),
      JSON.stringify({ type: 'error', sessionID, error: { name: 'APIError' } }),
    ],
    agentSessionId: sessionID,
    answer: 'Done.',
    events: [
      { type: 'tool-start', id: 'c1', name: 'bash', input: { command: 'ls' } },
      { type: 'tool-start', id: 'opencode-bash', name: 'bash', input: {} },
      { type: 'tool-finish', id: 'opencode-bash', name: 'bash', output: 'no such file', isError: true },
      { type: 'text', text: 'Done.' },
      { type: 'error', message: 'invalid API key' },
      { type: 'error', message: 'APIError' },
    ],
  },
  ownConfig: { 'opencode.json': '{"model":"mine/m",  "provider":{"mine":{}}}' },
});

const context: AdapterLaunchContext = { cwd: '/work/space', env: {} };
const resume = { agentSessionId: sessionID };

test('command lines', () => {
  // Each surface gets different arguments, so a command that took those of another would be
  // noticed.
  const sessionRuntime = { env: {}, interactiveArgs: ['--model', 'm'], headlessArgs: ['--variant', 'high'], webArgs: [] };
  const launch = { ...context, sessionRuntime };
  expect(opencode.composeCommand([], { ...launch, initialPrompt: 'go' }).join(' ')).toBe('opencode --model m --prompt go');
  // A prompt that begins with a dash is joined to its option by `=`, since as a separate word it
  // would be read as an option itself.
  expect(opencode.composeCommand([], { ...launch, initialPrompt: '-v' }).join(' ')).toBe('opencode --model m --prompt=-v');
  // Resuming drops the initial prompt.
  expect(opencode.composeCommand([], { ...launch, resume, initialPrompt: 'go' }).join(' ')).toBe(
    `opencode --model m --session ${sessionID}`,
  );
  // The prompt is not expected among the arguments, and `last` becomes `--continue` instead of an
  // id.
  expect(opencode.composeHeadlessCommand?.([], { ...launch, resume: 'last' }, 'try -v 42').join(' ')).toBe(
    'opencode run --format json --variant high --continue',
  );
  // The id of the resumed conversation does not appear in this command either.
  expect(opencode.composeWebCommand?.([], { ...launch, resume })).toEqual(['opencode', 'acp']);
});

/**
 * Projects a binding, with `inherited` as the configuration already in the launch environment, and
 * returns the arguments together with the parsed result. If the variable were missing, parsing the
 * empty text would throw and the test would fail.
 */
const project = (ai: Partial<WorkspaceAiCred> | null, model?: string, inherited?: string) => {
  const env = inherited === undefined ? {} : { OPENCODE_CONFIG_CONTENT: inherited };
  const binding = { version: 1, credential: { source: 'native' }, model } as const;
  const projection = opencode.sessionRuntime?.project({ cwd: '/work', env }, { binding, ai });
  return { args: projection?.headlessArgs, config: JSON.parse(projection?.env['OPENCODE_CONFIG_CONTENT'] ?? '') as unknown };
};

describe('a Session’s AI access', () => {
  test('its own login works with the inherited configuration', () => {
    // Even with nothing inherited and no model, the permission is set.
    expect(project(null)).toEqual({ args: [], config: { permission: 'allow' } });
    // The theme survives, while the model of the binding and the permission replace the inherited
    // ones.
    expect(project(null, 'p/m', '{"theme":"x","model":"other","permission":"ask"}')).toEqual({
      args: ['--model', 'p/m'],
      config: { theme: 'x', model: 'p/m', permission: 'allow' },
    });
    // An array is valid JSON, yet has no members to merge with.
    expect(() => project(null, 'm', '[]')).toThrow('OPENCODE_CONFIG_CONTENT must contain a JSON object');
    // The pattern is anchored at both ends, so the message cannot quote the broken text, which may
    // contain a key.
    expect(() => project(null, 'm', '{"apiKey":"secret')).toThrow(/^OPENCODE_CONFIG_CONTENT is not valid JSON$/);
  });

  // An address alone is kept as it is, and a key alone gets the official address. The Anthropic
  // row gains `/v1` in place of its last slash, and a bearer header beside the key.
  test.for<[Partial<WorkspaceAiCred>, object]>([
    [{ baseUrl: 'http://l/v1' }, { npm: '@ai-sdk/openai-compatible', options: { baseURL: 'http://l/v1' } }],
    [{ apiKey: 'k' }, { npm: '@ai-sdk/openai-compatible', options: { baseURL: 'https://api.openai.com/v1', apiKey: 'k' } }],
    [
      { baseUrl: 'https://e/anthropic/', apiKey: 'k', wireShape: 'anthropic', authMode: 'bearer' },
      {
        npm: '@ai-sdk/anthropic',
        options: { baseURL: 'https://e/anthropic/v1', apiKey: 'k', headers: { Authorization: 'Bearer k' } },
      },
    ],
  ])('%o takes the place of the inherited configuration', ([ai, provider]) => {
    // The comparison is exact, so the inherited `theme` must be gone, unlike with the login of
    // opencode itself.
    expect(project(ai, undefined, '{"theme":"x"}').config).toEqual({
      provider: { 'brivora-session': { name: 'Brivora Session provider', ...provider } },
      permission: 'allow',
    });
  });

  test('a model comes with its facts and efforts', () => {
    // The slash in the name must not be taken for a provider prefix, and `claude` in it is what
    // brings adaptive thinking into the variants.
    const ai = { apiKey: 'k', model: 'a/claude-x', wireShape: 'anthropic', contextWindow: 9, reasoningEffort: 'none' } as const;
    const { args, config } = project(ai, ai.model);
    expect(args).toEqual(['--model', 'brivora-session/a/claude-x']);
    // Built for all efforts alike; the entry for `none` is wrong at this point and is replaced by
    // `off` below.
    const variants = Object.fromEntries(MODEL_REASONING_EFFORTS.map((effort) => [effort, { thinking: { type: 'adaptive' }, effort }]));
    const off = { thinking: { type: 'disabled' } };
    const model = { name: ai.model, options: off, variants: { ...variants, none: off }, limit: { context: 9, output: 16384 } };
    expect(config).toMatchObject({
      model: 'brivora-session/a/claude-x',
      provider: { 'brivora-session': { models: { [ai.model]: model } } },
    });
  });
});

// Each row uses another wire, since the effort is stored differently in each. The first also has a
// model with a slash, of which reading may strip only the workspace's provider name, and
// `reasoning: false`, which must not be lost as if it were missing.
test.for<WorkspaceAiCred>([
  {
    baseUrl: 'https://e/v1',
    apiKey: 'k',
    model: 'a/b',
    wireShape: 'openai-chat',
    contextWindow: 9,
    reasoning: false,
    reasoningEffort: 'none',
  },
  { baseUrl: 'https://e/v1', apiKey: 'k', model: 'm', wireShape: 'anthropic', authMode: 'bearer', reasoningEffort: 'max' },
  { baseUrl: 'https://e/v1', apiKey: 'k', model: 'm', wireShape: 'google-generative-ai', reasoningEffort: 'high' },
])('a workspace’s own provider is read back with all that it says: %o', async (cred) => {
  await using home = await tempHome();
  await opencode.writeAiConfig?.(home.root, cred);
  expect(await opencode.readAiConfig?.(home.root)).toEqual(cred);
  // An effort alone does not make a credential: without address, key and model the write takes the
  // entries back, and reading then finds nothing.
  await opencode.writeAiConfig?.(home.root, { baseUrl: null, apiKey: null, model: null, reasoningEffort: 'high' });
  expect(await opencode.readAiConfig?.(home.root)).toBeUndefined();
});

const seeded = { $schema: 'https://opencode.ai/tui.json', theme: 'system' };
// The last column is the expected content of `tui.json`. Undefined means that the file must not be
// created, as when a theme stands in `opencode.json`, when a `tui.jsonc` exists or when the
// configuration cannot be parsed.
test.for<[string, Record<string, unknown>, unknown]>([
  ['no theme', { 'opencode.json': {} }, seeded],
  ['settings of its own', { 'tui.json': { $schema: 'mine', other: 1 } }, { $schema: 'mine', other: 1, theme: 'system' }],
  ['a theme', { 'tui.json': { theme: 'mine' } }, { theme: 'mine' }],
  ['a theme in the older place', { 'opencode.json': { theme: 'mine' } }, undefined],
  ['settings with comments', { 'tui.jsonc': '//' }, undefined],
  ['a broken configuration', { 'opencode.json': '{' }, undefined],
])('a workspace with %s', async ([, files, expected]) => {
  await using home = await tempHome({ '.git/info/exclude': '*.log', ...files });
  const prepare = () => opencode.lifecycle?.prepareWorkspace?.({ wsId: 'w', cwd: home.root, launcherRepoRoot: '' });
  // Run twice to show that a second launch changes nothing; a repeated line in the exclude file
  // would give it away.
  await prepare();
  await prepare();
  const text = await readFile(home.path('tui.json'), 'utf8').catch(() => undefined);
  expect(text && JSON.parse(text)).toEqual(expected);
  // Expected in each case, even where no theme is written, since the exclusion comes before those
  // checks.
  expect(await readFile(home.path('.git/info/exclude'), 'utf8')).toBe('*.log\ntui.json\n');
});

// A link leads out of the workspace, so its target must be neither followed nor overwritten.
test.for(['opencode.json', 'tui.json'])('a workspace whose %s lies elsewhere is left as it is', async (name) => {
  await using home = await tempHome({ 'ws/file': '', 'mine.json': '{}' });
  await symlink(home.path('mine.json'), home.path('ws', name));
  await opencode.lifecycle?.prepareWorkspace?.({ wsId: 'w', cwd: home.path('ws'), launcherRepoRoot: '' });
  expect(await readFile(home.path('mine.json'), 'utf8')).toBe('{}');
  // Only `file` and the link are there, so no `tui.json` was added next to a linked
  // `opencode.json`.
  expect(await readdir(home.path('ws'))).toHaveLength(2);
});

/** A user whose opencode lies where only launches look for it, and does this. */
async function installed(script: string) {
  const home = await tempHome({ '.local/bin/opencode': nodeScript(script) });
  await chmod(home.path('.local/bin/opencode'), 0o755);
  // The search path leaves out `.local/bin`, so the program is found only if the adapter looks
  // there as a launch does.
  return { ...home, adapter: createOpencodeAdapter({ env: { HOME: home.root, PATH: '/usr/bin' } }) };
}

describe('sessions', () => {
  test('are asked for once at a time, as a launch would find the program', async () => {
    // The script notes each run in `calls`, relative to the directory it was started in, and
    // prints rows of several kinds. A sibling whose path merely begins with the workspace's, a row
    // without a directory and a null must all be left out, as must the row whose id is a number.
    await using home = await installed(
      `require('node:fs').appendFileSync('calls', process.argv.slice(2).join(' ') + process.env.OPENCODE_DISABLE_AUTOUPDATE + '\\n');
       const directory = process.cwd();
       const own = [{ id: 'a', title: ' Mine ', updated: 1000, created: 5 }, { id: 'b', title: ' ', created: 'then' }, { id: 7 }];
       const others = [{ id: 'copy', title: 'Theirs', directory: directory + '-copy' }, { id: 'nowhere' }, null];
       console.log(JSON.stringify([...own.map((row) => ({ ...row, directory })), ...others]))`,
    );
    const { adapter, root } = home;
    // Asked at the same moment, so that all three questions can share one run of the program.
    const [listed, title, none] = await Promise.all([
      adapter.listOnDisk?.(root),
      adapter.readSessionTitle?.(root, 'a'),
      adapter.readSessionTitle?.(root, 'b'),
    ]);
    // The time comes from `created`, not `updated`: 5 milliseconds give `00:00:00.005Z`, not the
    // second that 1000 would give. A text is passed on as it stands.
    expect(listed).toEqual([
      { agentSessionId: 'a', file: '', mtime: '1970-01-01T00:00:00.005Z', sizeBytes: 0 },
      { agentSessionId: 'b', file: '', mtime: 'then', sizeBytes: 0 },
    ]);
    expect([title, none]).toEqual(['Mine', undefined]);
    // A single line proves the single run. The `1` at its end is the variable that switches off
    // the program's updates.
    expect(await readFile(home.path('calls'), 'utf8')).toBe('session list --format json1\n');
    await adapter.listOnDisk?.(root);
    // The result is not kept once the run is over: two lines and the empty piece after the last
    // line break make three.
    expect((await readFile(home.path('calls'), 'utf8')).split('\n')).toHaveLength(3);
  });

  test('are none when it prints nothing', async () => {
    await using home = await installed('');
    expect(await home.adapter.listOnDisk?.(home.root)).toEqual([]);
  });

  // The first answer is not JSON as a whole. The second is a valid list, but the exit code marks
  // the run as failed and the list must not be used.
  test.for([`console.log('[]x')`, `console.log('[{"id":"a"}]'); process.exitCode = 1`])(
    'are not known when it answers with %s',
    async (script) => {
      await using home = await installed(script);
      await expect(home.adapter.listOnDisk?.(home.root)).rejects.toThrow();
      // A title is optional, so its lookup gives undefined where the listing rejects.
      expect(await home.adapter.readSessionTitle?.(home.root, 'a')).toBeUndefined();
    },
  );
});
