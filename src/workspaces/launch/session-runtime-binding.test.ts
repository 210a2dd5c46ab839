/*
 * Checks how a choice of AI access becomes a binding, what a stored binding stands for at a later
 * launch, and how a wish for a change is merged with one. A stub adapter and a temporary home with
 * four credentials serve the tables, so that their rows differ only in selection, binding or
 * directory. Failures to create or resolve are told apart by their code, those of the model check
 * and the merge by their message.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { afterAll, describe, expect, test } from 'vitest';
import type { Credential } from '#src/core/credential.ts';
import { createClaudeAdapter } from '../adapters/claude.ts';
import { createPiAdapter } from '../adapters/pi.ts';
import { shellAdapter } from '../adapters/shell.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { aiCredFingerprint, type WorkspaceAiCred } from './credential-projection.ts';
import {
  assertModelChosen,
  createSessionRuntimeBinding,
  mergeSessionRuntimeSelection,
  parseSessionRuntimeBinding,
  resolveSessionRuntimeBinding,
  type SessionRuntimeBinding,
  type SessionRuntimeSelection,
} from './session-runtime-binding.ts';

/**
 * Model and effort differ from those of the bindings below, so a value that leaks from the
 * provider into a resolved Session shows.
 */
const provider: WorkspaceAiCred = { baseUrl: 'https://w', apiKey: 'w', model: 'theirs', reasoningEffort: 'low' };

/**
 * It lists two wire shapes and no `modelRegistration`. A credential with neither shape is
 * incompatible with it.
 */
const adapter: CliAdapter = {
  id: 'agent',
  displayName: 'The Agent',
  capabilities: {
    parallelPerCwd: true,
    resumeLast: true,
    resumeById: true,
    transcriptDiscovery: 'none',
    aiProvider: { credentialSource: 'runtime-or-workspace', wirePreference: ['anthropic', 'openai-chat'] },
  },
  sessionRuntime: { project: () => ({ env: {}, interactiveArgs: [], headlessArgs: [], webArgs: [] }) },
  composeCommand: () => [],
  // The directory selects the outcome. Being async, the throw becomes a rejection, which the
  // resolver catches and treats like a missing provider.
  readAiConfig: async (cwd) => {
    if (cwd === '/unreadable') throw new Error('no access');
    return cwd === '/empty' ? undefined : provider;
  },
};

/**
 * `mine` brings a last model and `plain` none; `google` has only a shape that the adapter doesn't
 * list, and `unsealed` is of type api-key without a key.
 */
const credentials: Record<string, Credential> = {
  mine: { vendor: 'custom', authType: 'api-key', apiKey: 'k', wires: { 'openai-chat': 'https://c' }, lastModel: 'last' },
  plain: { vendor: 'custom', authType: 'api-key', apiKey: 'k', wires: { anthropic: 'https://c' } },
  google: { vendor: 'google', authType: 'api-key', apiKey: 'k', wires: { 'google-generative-ai': '' } },
  unsealed: { vendor: 'custom', authType: 'api-key', wires: { 'openai-chat': 'https://c' } },
};

const native: SessionRuntimeBinding = { version: 1, credential: { source: 'native' } };
/**
 * The shape is openai-chat for whatever slug is given, so `vault('plain')` asks for one that
 * `plain` doesn't have.
 */
const vault = (credentialSlug: string): SessionRuntimeBinding => ({
  version: 1,
  credential: { source: 'vault', credentialSlug, wireShape: 'openai-chat' },
  model: 'm',
  reasoningEffort: 'high',
});
const workspace = (fingerprint: string): SessionRuntimeBinding => ({
  version: 1,
  credential: { source: 'workspace', fingerprint },
  model: 'ours',
});

const vaultHome = await tempHome({ 'data/config/ai-provider-manager.json': { credentials } });
const home = vaultHome.root;
// Disposed of in a hook, since `await using` at module level would remove the home once the module
// is evaluated, before the tests run.
afterAll(() => vaultHome[Symbol.asyncDispose]());

describe('a new binding', () => {
  // Each row holds the selection, the binding to store and the access for this launch. An empty
  // model counts as none, so the first row leaves nothing to pass on and `ai` is null; an effort
  // alone gives `model: null`. For `mine` without a chosen model, the credential's `last` is
  // stored in the binding.
  test.for<[SessionRuntimeSelection, SessionRuntimeBinding, object | null]>([
    [{ credentialSource: 'native', model: '' }, native, null],
    [{ model: 'm' }, { ...native, model: 'm' }, { model: 'm' }],
    [{ reasoningEffort: 'low' }, { ...native, reasoningEffort: 'low' }, { model: null, reasoningEffort: 'low' }],
    [
      { credentialSlug: 'mine' },
      { version: 1, credential: { source: 'vault', credentialSlug: 'mine', wireShape: 'openai-chat' }, model: 'last' },
      { apiKey: 'k', baseUrl: 'https://c', model: 'last' },
    ],
    [
      { credentialSlug: 'plain' },
      { version: 1, credential: { source: 'vault', credentialSlug: 'plain', wireShape: 'anthropic' } },
      { model: null, authMode: 'x-api-key' },
    ],
  ])('from %o', async ([selection, binding, ai]) => {
    const created = await createSessionRuntimeBinding({ adapter, home, selection });
    // `toEqual` ignores members that are undefined, such as the model of a plain native binding.
    expect(created.binding).toEqual(binding);
    if (ai === null) expect(created.ai).toBeNull();
    else expect(created.ai).toMatchObject(ai);
    // A trip through JSON drops the undefined members, and the strict reader must still accept
    // what is left.
    expect(parseSessionRuntimeBinding(JSON.parse(JSON.stringify(created.binding)))).toEqual(binding);
  });

  // `constructor` is a name that every plain object inherits, so it is not found only because the
  // lookup takes own members. The conflict in the first row is thrown before the vault is read.
  test.for<[SessionRuntimeSelection, string]>([
    [{ credentialSource: 'native', credentialSlug: 'mine' }, 'credential_selection_conflict'],
    [{ credentialSlug: 'gone' }, 'credential_not_found'],
    [{ credentialSlug: 'constructor' }, 'credential_not_found'],
    [{ credentialSlug: 'google' }, 'credential_incompatible'],
    [{ credentialSlug: 'unsealed' }, 'credential_key_missing'],
  ])('%o: %s', async ([selection, code]) => {
    await expect(createSessionRuntimeBinding({ adapter, home, selection })).rejects.toMatchObject({ code });
  });

  test('a program that is no agent has none', async () => {
    // The shell adapter has no `sessionRuntime`, which is checked before the selection is looked
    // at.
    await expect(createSessionRuntimeBinding({ adapter: shellAdapter, home })).rejects.toMatchObject({ code: 'adapter_contract_missing' });
  });
});

describe('a stored binding', () => {
  test('stands for the credential as it is now', async () => {
    const binding = vault('mine');
    const resolved = await resolveSessionRuntimeBinding({ adapter, home, cwd: '/', binding });
    // The very same object, not an equal copy: resolving doesn't rewrite what is stored, even when
    // the credential has changed since.
    expect(resolved.binding).toBe(binding);
    // The binding's `m` wins over the credential's last model, which is asked for only when the
    // binding names none.
    expect(resolved.ai).toMatchObject({ apiKey: 'k', model: 'm', reasoningEffort: 'high' });
  });

  test('stands for the workspace’s own provider with the Session’s model, while its access is the same', async () => {
    // The fingerprint is taken from the provider itself, so it matches. The binding has no effort,
    // and that absence replaces the provider's `low` instead of letting it through.
    const { ai } = await resolveSessionRuntimeBinding({ adapter, home, cwd: '/', binding: workspace(aiCredFingerprint(provider)) });
    expect(ai).toEqual({ baseUrl: 'https://w', apiKey: 'w', model: 'ours' });
  });

  // The provider is looked for before its fingerprint is compared: `old` counts as changed in "/",
  // where there is one, but as missing in the two directories that give none.
  test.for<[SessionRuntimeBinding, string, string]>([
    [vault('gone'), '/', 'credential_not_found'],
    [vault('unsealed'), '/', 'credential_key_missing'],
    [vault('plain'), '/', 'credential_incompatible'], // it no longer speaks the stored shape
    [workspace('old'), '/', 'workspace_binding_changed'],
    [workspace('old'), '/empty', 'workspace_binding_missing'],
    [workspace('old'), '/unreadable', 'workspace_binding_missing'],
  ])('%o in %s: %s', async ([binding, cwd, code]) => {
    await expect(resolveSessionRuntimeBinding({ adapter, home, cwd, binding })).rejects.toMatchObject({ code });
  });
});

test('an agent that would fall back to another account is not launched without a model', () => {
  const pi = createPiAdapter({ env: {}, appHome: '/' });
  const claude = createClaudeAdapter({ env: {}, appHome: '/' });
  // Takes the model out of a vault binding, so that only its absence separates the refused launch
  // from the accepted one.
  const { model: _, ...binding } = vault('mine');
  expect(() => assertModelChosen(pi, { binding, ai: { apiKey: 'k' } })).toThrow('Pi cannot use the credential of this Session');
  // The next three calls pass by not throwing: one has a model, one brings no key or address of
  // its own, and one is for an agent that registers no models.
  assertModelChosen(pi, { binding: vault('mine'), ai: { apiKey: 'k' } });
  assertModelChosen(pi, { binding: native, ai: null });
  assertModelChosen(claude, { binding, ai: { apiKey: 'k' } });
});

// Model and effort are carried over only while the credential stays. From `mine` to `plain` both
// `m` and `high` are dropped, while naming `mine` again changes nothing and keeps both.
test.for<[string, SessionRuntimeBinding, SessionRuntimeSelection, SessionRuntimeSelection]>([
  [
    'keeps the effort with a new model',
    { ...native, reasoningEffort: 'low' },
    { model: 'n' },
    { credentialSource: 'native', model: 'n', reasoningEffort: 'low' },
  ],
  ['keeps the credential', vault('mine'), { model: 'n' }, { credentialSlug: 'mine', model: 'n', reasoningEffort: 'high' }],
  [
    'keeps all for the same credential',
    vault('mine'),
    { credentialSlug: 'mine' },
    { credentialSlug: 'mine', model: 'm', reasoningEffort: 'high' },
  ],
  ['drops the model with the credential', vault('mine'), { credentialSlug: 'plain' }, { credentialSlug: 'plain' }],
  ['drops the model for the own login', vault('mine'), { credentialSource: 'native' }, { credentialSource: 'native' }],
  ['leaves a workspace provider', workspace('f'), { credentialSlug: 'mine' }, { credentialSlug: 'mine' }],
])('a change %s', ([, binding, selection, merged]) => {
  expect(mergeSessionRuntimeSelection(binding, selection)).toEqual(merged);
});

// With only a model in the wish, no credential could be named for the new binding. The last row
// above shows that naming one is enough.
test('a workspace provider cannot be changed in part', () => {
  expect(() => mergeSessionRuntimeSelection(workspace('f'), { model: 'n' })).toThrow('Select native authentication or a vault credential');
});

test('stored bindings are read strictly', () => {
  // Unknown members are dropped at both levels, and the empty model is read as absent, so neither
  // makes the binding unusable.
  const valid = { version: 1, credential: { source: 'vault', credentialSlug: 's', extra: 1 }, model: '', extra: 1 };
  expect(parseSessionRuntimeBinding(valid)).toEqual({ version: 1, credential: { source: 'vault', credentialSlug: 's' } });
  // The spread is shallow: a changed `credential` replaces the whole one. An optional `wireShape`
  // may be absent, but neither empty nor null.
  for (const change of [
    { version: '1' },
    { credential: [] },
    { credential: { source: 'vault' } },
    { credential: { source: 'vault', credentialSlug: 's', wireShape: '' } },
    { credential: { source: 'vault', credentialSlug: 's', wireShape: null } },
    { credential: { source: 'workspace' } },
    { model: 1 },
    { reasoningEffort: 'huge' },
  ]) {
    expect(parseSessionRuntimeBinding({ ...valid, ...change })).toBeUndefined();
  }
});
