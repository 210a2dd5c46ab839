import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { projectPublicSession } from '../sessions/public-session.ts';
import { compareTemplateVersions, createPublicView, type PublicViewOptions } from './public-view.ts';

const template = { name: 'chat', version: '1.10.0', upgradeStrategy: 'managed-context' };

/** The workspace "desk", made from a template. */
async function viewed(files: Record<string, unknown>, currentVersion: () => Promise<string | undefined>) {
  await using home = await tempHome({ 'desk/README.md': '', ...files });
  const view = createPublicView({
    home: home.root,
    sessionRegistry: { firstPageOf: () => ({ items: [] }) },
    resumeRegistry: { get: () => undefined },
    publicSession: (record) => projectPublicSession(record),
    templates: { get: () => template } as unknown as PublicViewOptions['templates'],
    templateUpgrades: { currentVersion },
    sourceUpgrades: { latestKnown: () => undefined },
    refreshSessionTitles: async () => undefined,
    log: recordedLogger().logger,
  });
  return view({ id: 'desk', tag: 'desk', dir: home.path('desk'), createdAt: '', template: 'chat' });
}

test('a workspace is shown whatever stands in its files', async () => {
  const files = { 'desk/.nerith/workspace.json': '{', 'desk/.nerith/settings.json': '[]', 'desk/.nerith/harness-source.json': '7' };
  const shown = await viewed(files, () => Promise.reject(new Error('state.json cannot be used')));
  expect(shown).toMatchObject({
    metadataError: expect.stringMatching(/^invalid JSON: /) as string,
    runtimeSettingsError: expect.any(String) as string,
    sessions: [],
    upgradeAvailable: null,
  });
  expect(shown).not.toHaveProperty('currentVersion');
});

test('a newer version of the template is offered', async () => {
  expect(await viewed({}, async () => '1.9.2')).toMatchObject({
    currentVersion: '1.9.2',
    upgradeAvailable: { from: '1.9.2', to: '1.10.0' },
  });
  expect(await viewed({}, async () => '1.10')).toMatchObject({ upgradeAvailable: null });
  expect([compareTemplateVersions('2.0', '2'), compareTemplateVersions('1.b', '1.a'), compareTemplateVersions('1', '1.0.1')]).toEqual([
    0, 1, -1,
  ]);
});
