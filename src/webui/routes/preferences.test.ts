/*
 * Exercises the preference routes on a temporary home, with the environment, platform and file
 * check supplied by the test where they matter. Two tables cover the plain cases: bodies that are
 * saved and read back, and bodies that are refused with their code. The remaining tests follow
 * state over several calls: unusable files, the pinned bash on Windows and the interface choices.
 * Because the calls of a test share one home, their order matters.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { createBuiltinAdapterRegistry } from '../../workspaces/adapters/builtin.ts';
import { createPreferencesRoutes } from './preferences.ts';
import { routeClient } from '#test/route-client.ts';
import type { WorkspaceShellOptions } from './workspace-shell.ts';

async function openPreferences(files: Record<string, unknown> = {}, shell: Partial<WorkspaceShellOptions> = {}) {
  const home = await tempHome(files);
  // An empty environment keeps the machine's own settings out. `shell` is spread last, so a test
  // can replace `env` as well as add a platform or a file check.
  const call = routeClient(
    createPreferencesRoutes({ adapters: createBuiltinAdapterRegistry({ env: {}, appHome: '/' }), home: home.root, env: {}, ...shell }),
  );
  return { home, call, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

/**
 * Has no `accessMode`, so the rows below show which one is filled in: "auto" without a credential,
 * "vault" with the credential "a-1".
 */
const launch = { agent: 'claude', credentialSlug: null, model: null, reasoningEffort: null };
const flags = { showHeadlessBornSessions: true, showIssueAttachedSessions: false, showUnverifiedHarnessReleases: true };
const switches = { autoCheckApp: true, autoUpdateVerdane: false, autoUpdateAutoPrediction: true };

// The answers list only the fields that matter, since they are compared with `toMatchObject`. Ids
// with blanks around them, such as " codex ", are expected back trimmed.
test.for<[path: string, body: unknown, answer: object]>([
  ['/updates', switches, switches],
  ['/harness', flags, flags],
  ['/quick-chat', { agent: ' codex ', credentialSlug: 'openai-1' }, { lastCredentialByAgent: { codex: 'openai-1' } }],
  ['/quick-chat/recent-workspace', { workspaceId: 'w1' }, { recentChatWorkspaceId: 'w1' }],
  [
    '/quick-chat/recent-launch',
    { ...launch, reasoningEffort: 'ultra' },
    { recentLaunch: { ...launch, accessMode: 'auto', reasoningEffort: 'ultra' } },
  ],
  ['/quick-chat/recent-launch', { ...launch, credentialSlug: 'a-1' }, { recentLaunch: { accessMode: 'vault', credentialSlug: 'a-1' } }],
  ['/agent-runtimes', { quickAccessIds: ['codex', ' claude '] }, { quickAccessIds: ['codex', 'claude'], recentAgentIds: [] }],
  ['/agent-runtimes/recent', { agentId: 'codex' }, { quickAccessIds: [], recentAgentIds: ['codex'] }],
])('%s takes %j and gives it back', async ([path, body, answer]) => {
  await using preferences = await openPreferences();
  expect(await preferences.call('PUT', path, body)).toMatchObject([200, answer]);
  // The "recent" paths only take a PUT. Cutting the path at "/recent" turns
  // "/quick-chat/recent-launch" into "/quick-chat", where the saved value can be read; other paths
  // stay as they are.
  expect(await preferences.call('GET', path.replace(/\/recent.*/, ''))).toMatchObject([200, answer]);
});

// A key set to undefined does not survive JSON, so the first row sends one switch too few. "codex"
// and " codex" are the same id once trimmed, which makes that list a duplicate.
test.for<[path: string, body: unknown, code: string]>([
  ['/updates', { ...switches, autoCheckApp: undefined }, 'invalid_update_preferences'],
  ['/harness', '{', 'invalid_harness_preference'],
  ['/quick-chat', { agent: 'shell', credentialSlug: null }, 'invalid_quick_chat_preference'],
  ['/quick-chat', { agent: 'nobody', credentialSlug: null }, 'invalid_quick_chat_preference'],
  ['/quick-chat/recent-workspace', { workspaceId: '' }, 'invalid_quick_chat_workspace_preference'],
  ['/quick-chat/recent-launch', { ...launch, accessMode: 'native', credentialSlug: 'a-1' }, 'invalid_quick_chat_launch_preference'],
  ['/agent-runtimes', { quickAccessIds: ['codex', ' codex'] }, 'invalid_agent_runtime_preference'],
  ['/agent-runtimes', { quickAccessIds: ['shell'] }, 'invalid_agent_runtime_preference'],
  ['/agent-runtimes/recent', { agentId: 'shell' }, 'invalid_agent_runtime_preference'],
  ['/workspace-shell', { mode: 'auto', customPath: 'C:\\bash.exe' }, 'invalid_workspace_shell_preference'],
  ['/workspace-shell', { mode: 'auto' }, 'unsupported_platform'],
])('%s refuses %j as %s', async ([path, body, error]) => {
  // The platform is fixed, so that the last row is refused as unsupported on a Windows machine
  // too.
  await using preferences = await openPreferences({}, { platform: 'linux' });
  expect(await preferences.call('PUT', path, body)).toEqual([400, { error }]);
});

test('updates are off while it is not known whether the owner wants them', async () => {
  // Silences the warnings about the two unusable files; `using` restores the console when the test
  // ends, even if it fails.
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  // The first file is valid JSON of the wrong kind, the second is cut off, and neither may turn
  // the request into an error.
  await using preferences = await openPreferences({ 'data/update-preferences.json': [], 'data/preferences.json': '{' });
  expect(await preferences.call('GET', '/updates')).toMatchObject([200, { autoCheckApp: false, autoUpdateVerdane: false }]);
  expect(await preferences.call('GET', '/harness')).toMatchObject([200, { showHeadlessBornSessions: false }]);
});

const git = 'C:\\Program Files\\Git\\bin\\bash.exe';

const refusal = (message: string) => [400, { error: 'invalid_workspace_shell_path', message }];

test('on Windows later launches follow the bash that the owner pins', async () => {
  // Takes the place of the disk. `fileExists` looks into this set at each call, so clearing it
  // later acts like deleting bash.exe.
  const files = new Set([git]);
  // The routes get this very object and write the pinned path into it, which is how the test can
  // watch what later launches would see.
  const env: NodeJS.ProcessEnv = { SHELL: 'D:\\tools\\bash.exe' };
  const shell: Partial<WorkspaceShellOptions> = { platform: 'win32', env, fileExists: (path) => files.has(path) };
  await using preferences = await openPreferences({}, shell);
  const save = (customPath: string | null) =>
    preferences.call('PUT', '/workspace-shell', { mode: customPath === null ? 'auto' : 'custom', customPath });
  const status = () => preferences.call('GET', '/workspace-shell');

  // The path from SHELL is not among the files, so it is reported as the resolved one and as
  // invalid at the same time.
  const found = { supported: true, mode: 'auto', customPath: null, resolvedPath: env['SHELL'], source: 'environment', valid: false };
  expect(await status()).toEqual([200, { ...found, message: 'The resolved bash.exe no longer exists.' }]);
  expect(await save('bin\\bash.exe')).toEqual(refusal('customPath must be an absolute path to bash.exe'));
  expect(await save('C:\\Windows\\cmd.exe')).toEqual(refusal('customPath must be an absolute path to bash.exe'));
  // The name is compared without regard to case, so this path passes that check and fails only
  // because the file is missing.
  expect(await save('C:\\BASH.EXE')).toEqual(refusal('customPath does not exist'));
  // None of the refused paths may have reached the environment.
  expect(env['BRIVORA_WORKSPACE_SHELL_PATH']).toBeUndefined();

  const pinned = { supported: true, mode: 'custom', customPath: git, resolvedPath: git, source: 'custom', valid: true, message: null };
  // The blanks around the path are trimmed before it is checked, saved and put into the
  // environment.
  expect(await save(` ${git} `)).toEqual([200, pinned]);
  expect(env['BRIVORA_WORKSPACE_SHELL_PATH']).toBe(git);
  // A pinned bash that disappears stays pinned and is reported as invalid. There is no silent fall
  // back to SHELL, which is still set.
  files.clear();
  expect(await status()).toEqual([200, { ...pinned, valid: false, message: 'The configured bash.exe no longer exists.' }]);

  env['BRIVORA_MANAGED_SHELL_PATH'] = 'c:/managed/bash.exe';
  // Returning to "auto" also removes the pinned path from the environment. The managed shell then
  // comes before SHELL, as both are set at this point.
  expect(await save(null)).toMatchObject([200, { mode: 'auto', source: 'managed' }]);
  expect(env['BRIVORA_WORKSPACE_SHELL_PATH']).toBeUndefined();
  // With the pin, the managed path and SHELL all gone there is nothing left to resolve.
  delete env['BRIVORA_MANAGED_SHELL_PATH'];
  delete env['SHELL'];
  expect(await status()).toMatchObject([200, { resolvedPath: null, source: 'none', valid: false }]);
});

test('the interface looks as the owner last chose, one choice at a time, and a file that cannot be used is set aside', async () => {
  const file = 'data/interface-preferences.json';
  await using preferences = await openPreferences({ [file]: '{"theme":' });
  const { call } = preferences;
  expect(await call('GET', '/interface')).toEqual([200, { theme: 'system', locale: null, guideLeft: false, seenCommits: [] }]);
  // Sent at the same time on purpose: if both read the file before either wrote it, one choice
  // would be lost. The next answer has to contain the two of them.
  await Promise.all([call('PATCH', '/interface', { theme: 'dark' }), call('PATCH', '/interface', { guideLeft: true })]);
  expect(await call('PATCH', '/interface', { locale: 'de-DE' })).toEqual([
    200,
    { theme: 'dark', locale: 'de-DE', guideLeft: true, seenCommits: [] },
  ]);
  // The read that follows shows that a refused change leaves the earlier choices alone.
  expect(await call('PATCH', '/interface', { locale: 'no locale' })).toEqual([400, { error: 'invalid_interface_preferences' }]);
  expect(await call('GET', '/interface')).toEqual([200, { theme: 'dark', locale: 'de-DE', guideLeft: true, seenCommits: [] }]);
});
