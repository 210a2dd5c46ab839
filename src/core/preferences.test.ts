/*
 * Runs the functions that read and change preferences against real files in a temporary home.
 * Changes go in through the exported functions, and a later read of the same path shows what was
 * stored, normalised or refused. Damaged content is put in place directly, to see which values
 * stand in for it.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import {
  emptyPreferences,
  readAgentRuntimesPreferences,
  readPreferences,
  readQuickChatPreferences,
  rememberAgentRuntimeUse,
  rememberQuickChatCredential,
  rememberQuickChatLaunch,
  rememberRecentChatWorkspace,
  saveAgentRuntimesPreferences,
  saveHarnessPreferences,
} from './preferences.ts';
import { readUpdatePreferences, saveUpdatePreferences } from './update-preferences.ts';

/**
 * Without an `accessMode` the schema derives one: 'vault' for this credential, 'auto' when the
 * credential is null.
 */
const launch = { agent: 'pi', credentialSlug: 'glm-1', model: null, reasoningEffort: null };

test('changes at the same moment all land', async () => {
  await using home = await tempHome();
  const file = home.path('data/preferences.json');
  // `recentLaunch` is null in the file's form, but this reader leaves the key out.
  expect(await readQuickChatPreferences(file)).toEqual({ lastCredentialByAgent: {}, recentChatWorkspaceId: null });
  // The three calls share nothing but the path, and each replaces the whole file. If one read
  // before another had written, the later write would drop the earlier change.
  await Promise.all([
    saveHarnessPreferences({ showIssueAttachedSessions: true }, file),
    rememberRecentChatWorkspace('chat', file),
    rememberQuickChatCredential('codex', 'openai-1', file),
  ]);
  expect(await readPreferences(file)).toEqual({
    ...emptyPreferences(),
    harness: { showHeadlessBornSessions: false, showIssueAttachedSessions: true, showUnverifiedHarnessReleases: false },
    quickChat: { lastCredentialByAgent: { codex: 'openai-1' }, recentChatWorkspaceId: 'chat', recentLaunch: null },
  });
});

test('a launch is remembered with its way in, and one that contradicts itself is refused', async () => {
  await using home = await tempHome();
  const file = home.path('data/preferences.json');
  const remembered = await rememberQuickChatLaunch(launch, file);
  expect(remembered).toMatchObject({ lastCredentialByAgent: { pi: 'glm-1' }, recentLaunch: { accessMode: 'vault' } });
  // The contradiction is found while the edit is parsed, before anything is written, so the next
  // read still gives the former launch.
  await expect(rememberQuickChatLaunch({ ...launch, accessMode: 'native' }, file)).rejects.toThrow('access mode and credential must agree');
  expect(await readQuickChatPreferences(file)).toEqual(remembered);
  // A null credential removes the entry of 'pi' instead of storing null for it.
  const native = await rememberQuickChatLaunch({ ...launch, credentialSlug: null }, file);
  expect(native).toMatchObject({ lastCredentialByAgent: {}, recentLaunch: { accessMode: 'auto' } });
});

test('agents last used stand first, distinct and at most four', async () => {
  // ' a ' is a duplicate once trimmed, '' and 3 are dropped, and 'e' falls to the limit of four.
  const quickAccessIds = ['a', ' a ', '', 3, 'b', 'c', 'd', 'e'];
  await using home = await tempHome({ 'data/preferences.json': { agentRuntimes: { quickAccessIds, recentAgentIds: 'none' } } });
  const file = home.path('data/preferences.json');
  expect(await readAgentRuntimesPreferences(file)).toEqual({ quickAccessIds: ['a', 'b', 'c', 'd'], recentAgentIds: [] });
  // The second 'b' moves to the front, giving b, d, c, a. Then 'e' pushes out 'a', which leaves e,
  // b, d, c.
  for (const agent of ['a', 'b', 'c', 'd', 'b', 'e']) await rememberAgentRuntimeUse(agent, file);
  expect(await saveAgentRuntimesPreferences({ quickAccessIds: ['x'] }, file)).toEqual({
    quickAccessIds: ['x'],
    recentAgentIds: ['e', 'b', 'd', 'c'],
  });
});

test.for([{ version: 2 }, { quickChat: { lastCredentialByAgent: { pi: 1 } } }, '{'])('%j reads as the defaults', async (content) => {
  await using home = await tempHome({ 'data/preferences.json': content });
  const file = home.path('data/preferences.json');
  using warned = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await readPreferences(file)).toEqual(emptyPreferences());
  await rememberRecentChatWorkspace('chat', file);
  // The change has read the file once more before writing, so a second warning would mean that the
  // damaged file was still found there.
  expect(warned).toHaveBeenCalledOnce();
  expect((await readPreferences(file)).quickChat.recentChatWorkspaceId).toBe('chat');
});

test('updates are on until switched off, and off when it is no longer known', async () => {
  await using home = await tempHome();
  const file = home.path('data/update-preferences.json');
  const on = { autoCheckApp: true, autoUpdateVerdane: true, autoUpdateAutoPrediction: true };
  expect(await readUpdatePreferences(file)).toEqual(on);
  expect(await saveUpdatePreferences({ autoCheckApp: false }, file)).toEqual({ ...on, autoCheckApp: false });
  await expect(saveUpdatePreferences({ autoCheckApp: 'no' as never }, file)).rejects.toThrow('autoCheckApp');
  // The refused value has left the file as it was.
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ ...on, autoCheckApp: false });
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  await writeFile(file, '{');
  const off = { autoCheckApp: false, autoUpdateVerdane: false, autoUpdateAutoPrediction: false };
  // Read twice on purpose: a missing file reads as switched on, so the second answer is off only
  // if the first read has stored that.
  expect([await readUpdatePreferences(file), await readUpdatePreferences(file)]).toEqual([off, off]);
});
