import { expect, test } from 'vitest';
import { routeClient } from '#test/route-client.ts';
import { saveHarnessPreferences, preferencesPath } from '../../core/preferences.ts';
import { saveUpdatePreferences, updatePreferencesPath } from '../../core/update-preferences.ts';
import { createHarnessUpgrades } from '../../workspaces/upgrades/harness-upgrades.ts';
import { createHarnessViews } from '../../workspaces/upgrades/harness-views.ts';
import { createTemplateUpgrades } from '../../workspaces/upgrades/template-upgrades.ts';
import { openUpgradeWorkspace, text } from '../../workspaces/upgrades/upgrade-fixture.ts';
import { workspaceUpgradeRoutes } from './workspace-upgrades.ts';

class SourceError extends Error {
  readonly code: string;
  readonly plan = { planDigest: 'now' };
  constructor(code: string) {
    super(`told: ${code}`);
    this.code = code;
  }
}

async function desk(template = 'desk') {
  const made = await openUpgradeWorkspace();
  const options = { ...made.options, commands: { nerith: { issue: ['list'] } } };
  const harness = createHarnessUpgrades(options);
  const asked: unknown[][] = [];
  const service = {
    registry: { get: (id: string) => (id === 'w' ? { ...made.workspace, template } : undefined) },
    templateUpgrades: createTemplateUpgrades(options),
    nerithHarnessUpgrades: { ...harness, ...createHarnessViews(harness, options) },
    sourceUpgrades: {
      async plan(...given: unknown[]) {
        asked.push(given);
        return {};
      },
      apply: async (_id: string, _all: boolean, { targetVersion }: { targetVersion: string }) => {
        throw new SourceError(targetVersion);
      },
    },
    publicMeta: async ({ id }: { id: string }) => ({ id }),
  };
  const call = routeClient(workspaceUpgradeRoutes({ service, home: made.home.root, log: made.options.log }));
  return { ...made, call, asked, [Symbol.asyncDispose]: made[Symbol.asyncDispose] };
}

test('a newer template is reviewed and then taken', async () => {
  await using its = await desk();
  expect(await its.call('POST', '/w/template-upgrade', {})).toMatchObject([400, { message: 'planDigest is required' }]);
  expect(await its.call('POST', '/w/template-upgrade', { planDigest: 'old' })).toMatchObject([
    409,
    { error: 'stale_plan', plan: { workspaceId: 'w' } },
  ]);
  its.template.version = '2';
  await its.write('template/files/instruction.md', text({ 2: 'new' }));
  await its.write('ws/CLAUDE.md', text({ 2: 'own' }));
  const [, { plan }] = (await its.call('GET', '/w/template-upgrade')) as [number, { plan: { planDigest: string } }];
  expect(await its.call('POST', '/w/template-upgrade', { ...plan, resolutions: { 'CLAUDE.md': 'mine' } })).toMatchObject([
    400,
    { error: 'unresolved_conflict' },
  ]);
  expect(await its.call('POST', '/w/template-upgrade', { ...plan, resolutions: { 'CLAUDE.md': 'workspace' } })).toMatchObject([
    200,
    { result: { toVersion: '2', keptPaths: ['CLAUDE.md'] }, workspace: { id: 'w' } },
  ]);
  expect(await its.call('GET', '/none/template-upgrade')).toMatchObject([404, { error: 'not_found' }]);
});

test.for([
  ['template-upgrade?skill=nerith', 400, { error: 'bad_request', message: 'Invalid Skill operation' }],
  ['template-upgrade?skill=nerith&action=install', 400, { error: 'bad_request' }],
  ['nerith-harness-upgrade?skill=nerith&action=install', 200, { plan: { workspaceId: 'w' } }],
  ['nerith-harness/skills/nerith', 200, { name: 'nerith', installed: true }],
  ['nerith-harness/skills/none', 404, { error: 'Project Skill not found' }],
  ['nerith-harness', 200, { runtimeAuthority: 'nerith-project' }],
] as const)('GET %s: %i', async ([path, status, answer]) => {
  await using its = await desk();
  expect(await its.call('GET', `/w/${path}`)).toMatchObject([status, answer]);
});

test('which skills and commands agents have is set while no other operation works on the files', async () => {
  await using its = await desk();
  const config = { schemaVersion: 1, cli: { nerith: { enabled: false } } };
  expect(await its.call('PUT', '/w/nerith-harness/config', '{')).toMatchObject([400, {}]);
  expect(await its.call('PUT', '/w/nerith-harness/config', config)).toEqual([200, { ok: true }]);
  its.guard.acquire('w', 'offboarding');
  expect(await its.call('PUT', '/w/nerith-harness/config', config)).toEqual([409, { error: 'Workspace has another checkout operation' }]);
  expect(await its.call('PUT', '/none/nerith-harness/config', config)).toEqual([400, { error: 'Workspace not found' }]);
});

test('unverified releases are offered when the owner wants them', async () => {
  await using its = await desk('verdane-v2');
  const { root } = its.home;
  await its.call('GET', '/w/source-upgrade?targetVersion=');
  await saveUpdatePreferences({ autoUpdateVerdane: false }, updatePreferencesPath(root));
  await its.call('GET', '/w/source-upgrade?targetVersion=2');
  await saveHarnessPreferences({ showUnverifiedHarnessReleases: true }, preferencesPath(root));
  await its.call('GET', '/w/source-upgrade');
  expect(its.asked).toEqual([
    ['w', true, undefined],
    ['w', false, '2'],
    ['w', true, undefined],
  ]);
  for (const [code, status] of [
    ['working_tree_changes', 409],
    ['merge_conflicts', 400],
  ] as const) {
    const refused = await its.call('POST', '/w/source-upgrade', { planDigest: '', targetVersion: code });
    expect(refused).toEqual([status, { error: code, message: `told: ${code}`, plan: { planDigest: 'now' } }]);
  }
  expect(await its.call('POST', '/w/source-upgrade', { planDigest: '', targetVersion: 'ENOENT' })).toEqual([
    500,
    { error: 'upgrade_apply_failed', message: 'told: ENOENT' },
  ]);
});
