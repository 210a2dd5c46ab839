/*
 * Checks that workspace runtime settings survive concurrent writers, that an unusable file is left
 * untouched, and how a launch's agent and access are chosen. The file tests each work in their own
 * temporary home and compare both what the functions return and what is on disk. The selection
 * cases touch no disk: they parse settings in memory and resolve them.
 */
import { readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import {
  readWorkspaceRuntimeSettings,
  rememberWorkspaceRuntimeBinding,
  replaceWorkspaceRuntimeDefaults,
  resolveWorkspaceRuntimeAgent,
  resolveWorkspaceRuntimeSelection,
  workspaceRuntimeSettingsSchema,
} from './runtime-settings.ts';

const FILE = '.nerith/settings.json';
const vault = (credentialSlug: string, model?: string) => ({
  version: 1 as const,
  credential: { source: 'vault' as const, credentialSlug },
  model,
});

test('launches and the owner write into one file, and none loses what the other wrote', async () => {
  await using home = await tempHome();
  expect(await readWorkspaceRuntimeSettings(home.root)).toEqual({ ok: false, reason: 'absent' });
  // A workspace credential yields no preference, so the call returns null before anything is
  // queued or written, and the file stays absent.
  const own = { version: 1, credential: { source: 'workspace', fingerprint: '' } } as const;
  expect(await rememberWorkspaceRuntimeBinding(home.root, 'headless', 'pi', own)).toBeNull();
  expect(await readWorkspaceRuntimeSettings(home.root)).toEqual({ ok: false, reason: 'absent' });

  const defaults = { defaultAgent: 'codex', agents: { codex: { accessMode: 'native' as const } } };
  // All three start before any is awaited. They share one queue per workspace, so each reads what
  // the one before wrote; `claude` is queued last and so ends up as the recent agent.
  await Promise.all([
    rememberWorkspaceRuntimeBinding(home.root, 'interactive', 'pi', vault('a', 'm')),
    replaceWorkspaceRuntimeDefaults(home.root, { interactive: defaults, headless: { agents: {} } }),
    rememberWorkspaceRuntimeBinding(home.root, 'interactive', 'claude', vault('b')),
  ]);
  const agents = { pi: { accessMode: 'vault', credentialSlug: 'a', model: 'm' }, claude: { accessMode: 'vault', credentialSlug: 'b' } };
  const nothing = { agents: {}, recent: { agents: {} } };
  expect(JSON.parse(await readFile(home.path(FILE), 'utf8'))).toEqual({
    version: 3,
    runtime: { interactive: { ...defaults, recent: { agent: 'claude', agents } }, headless: nothing },
  });
  // A null default agent is stored as none, so the choice falls back to the recent agent, which
  // replacing the defaults leaves alone. Headless has had no launch kept, hence undefined.
  const without = { defaultAgent: null, agents: {} };
  const cleared = await replaceWorkspaceRuntimeDefaults(home.root, { interactive: without, headless: without });
  expect(resolveWorkspaceRuntimeAgent(cleared, 'interactive')).toBe('claude');
  expect(resolveWorkspaceRuntimeAgent(cleared, 'headless')).toBeUndefined();
});

// The first text is valid JSON of 13 + 65,524 = 65,537 bytes, one over the limit, so only its size
// can fail it.
test.for([
  [`{"version":3}${' '.repeat(65_524)}`, 'workspace runtime settings file too large (max 65536 bytes)'],
  ['{', 'invalid JSON: '],
  ['{"version":3,"runtime":{"headless":{"agent":"pi"}}}', 'runtime.headless: Unrecognized key'],
] as const)('a file that begins %.20s stays as it is', async ([text, error]) => {
  await using home = await tempHome({ [FILE]: text });
  expect(await readWorkspaceRuntimeSettings(home.root)).toEqual({
    ok: false,
    reason: 'invalid',
    error: expect.stringContaining(error) as string,
  });
  await expect(rememberWorkspaceRuntimeBinding(home.root, 'headless', 'pi', vault('a'))).rejects.toThrow(
    `cannot update invalid Workspace runtime settings: ${error}`,
  );
  // The update throws before it writes; only an absent file is replaced by empty settings.
  expect(await readFile(home.path(FILE), 'utf8')).toBe(text);
});

// Model and effort carry over only when the access matches: `pi` asked for slug `a` keeps `m` and
// `high`, for `b` it gets neither. `constructor` must not find the property that plain objects
// inherit.
test.for([
  ['pi', {}, { credentialSlug: 'a', model: 'm', reasoningEffort: 'high' }],
  ['pi', { credentialSlug: 'a' }, { credentialSlug: 'a', model: 'm', reasoningEffort: 'high' }],
  ['pi', { credentialSlug: 'b' }, { credentialSlug: 'b' }],
  ['pi', { credentialSource: 'native', model: 'own' }, { credentialSource: 'native', model: 'own' }],
  ['codex', {}, { credentialSource: 'native', model: 'n' }],
  ['codex', { credentialSource: 'native' }, { credentialSource: 'native', model: 'n' }],
  ['codex', { credentialSlug: 'a' }, { credentialSlug: 'a' }],
  ['constructor', {}, { credentialSource: 'native' }],
] as const)('%s asked for %o starts with %o', ([agent, explicit, selection]) => {
  // `pi` is in both maps, to show that the owner's vault preference wins over the recent native
  // one; `codex` has only the recent one.
  const recent = { agents: { pi: { accessMode: 'native' }, codex: { accessMode: 'native', model: 'n' } } };
  const agents = { pi: { accessMode: 'vault', credentialSlug: 'a', model: 'm', reasoningEffort: 'high' } };
  const settings = workspaceRuntimeSettingsSchema.parse({ version: 3, runtime: { headless: { agents, recent } } });
  expect(resolveWorkspaceRuntimeSelection(settings, 'headless', agent, explicit)).toEqual(selection);
});
