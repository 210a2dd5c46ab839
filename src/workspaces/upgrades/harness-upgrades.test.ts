import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { NERITH_HARNESS_CONFIG_PATH, NERITH_HARNESS_SKILLS } from '../harness/harness-policy.ts';
import { createHarnessUpgrades } from './harness-upgrades.ts';
import { createHarnessViews } from './harness-views.ts';
import type { SkillProjectionRequest } from './upgrade-plan.ts';
import { openUpgradeWorkspace, text } from './upgrade-fixture.ts';

const commands = { nerith: { market: ['search'], issue: ['list', 'show'] }, helmspar: { board: ['get'] } };

async function harness() {
  const its = await openUpgradeWorkspace();
  const clock = manualClock();
  const options = { ...its.options, commands, clock };
  const upgrades = createHarnessUpgrades(options);
  const views = createHarnessViews(upgrades, options);
  /** Reviews a change of one skill and applies it, with the template's side of each conflict. */
  const project = async (projection: SkillProjectionRequest) => {
    const plan = await upgrades.plan('w', projection);
    const conflicts = plan.files.filter(({ status }) => status === 'conflict').map(({ path }) => path);
    const resolutions = Object.fromEntries(conflicts.map((path) => [path, 'template' as const]));
    return { conflicts, ...(await upgrades.apply('w', { planDigest: plan.planDigest, projection, resolutions })) };
  };
  return { ...its, clock, upgrades, views, project };
}

const FILES = ['.agents/skills/helmspar/SKILL.md', '.claude/skills/helmspar/SKILL.md'];

test('new skills reach a workspace that is at work, and its choices stay', async () => {
  await using its = await harness();
  expect(await its.views.upgradeNotice('w')).toBeUndefined();
  await expect(its.upgrades.apply('w', await its.upgrades.plan('w'))).rejects.toMatchObject({ code: 'already_current' });
  await its.views.configureHarness('w', { schemaVersion: 1, cli: { nerith: { groups: { issue: false } } } });
  await its.write('default/skills/helmspar/SKILL.md', text({ 1: 'ONE' }));
  await its.write('default/nerith-harness.json', '{"version":"1.1.0"}');
  its.activity.busy = true;

  expect(await its.views.upgradeNotice('w')).toBeUndefined(); // the answer is cached for a while
  await its.clock.advance(30_000);
  expect(await its.views.upgradeNotice('w')).toMatch(
    /^Nerith Harness Skills 1\.0\.0\+\w+ -> 1\.1\.0\+\w+\. Run nerith harness upgrade --apply/,
  );
  const plan = await its.upgrades.plan('w');
  expect(plan).toMatchObject({ template: 'nerith-harness', blocked: false, summary: { ready: 2, conflicts: 0 } });
  expect((await its.upgrades.apply('w', plan)).changedPaths).toEqual(FILES);
  expect(JSON.parse((await its.read(NERITH_HARNESS_CONFIG_PATH)) ?? '')).toMatchObject({ cli: { nerith: { groups: { issue: false } } } });
  expect(await its.views.upgradeNotice('w')).toBeUndefined();
  expect(await its.views.harnessStatus('w')).toMatchObject({
    appliedVersion: plan.toVersion,
    availableVersion: plan.toVersion,
    commands: { nerith: ['market', 'issue'] },
  });
});

test('a single skill can be removed, installed and restored', async () => {
  await using its = await harness();
  const { toVersion } = await its.upgrades.plan('w');
  await its.write('default/nerith-harness.json', '{"version":"2.0.0"}');
  await its.write('ws/.claude/skills/helmspar/SKILL.md', text({ 1: 'own' }));
  await its.write('ws/.claude/skills/helmspar/notes.md', 'own');
  const edited = await its.views.skillProjection('w', 'helmspar');
  expect(edited).toMatchObject({
    enabled: true,
    installed: true,
    canonicalPresent: true,
    mirrorDiverged: true,
    customized: true,
    sourceChanged: false,
  });
  expect(edited.files.filter(({ differs }) => differs).map(({ path }) => path)).toEqual([
    '.claude/skills/helmspar/SKILL.md',
    '.claude/skills/helmspar/notes.md',
  ]);

  const removed = await its.project({ skill: 'helmspar', action: 'remove' });
  expect(removed.conflicts).toEqual(['.claude/skills/helmspar/SKILL.md', '.claude/skills/helmspar/notes.md']);
  expect(await its.views.skillProjection('w', 'helmspar')).toMatchObject({ enabled: false, installed: false, injectedVersion: null });
  expect(await its.git.run(['show', 'HEAD^:.claude/skills/helmspar/notes.md'], its.workspace.dir)).toBe('own');
  expect(await its.upgrades.currentVersion(its.workspace)).toBe(toVersion);
  // An upgrade of all skills doesn't bring it back.
  expect((await its.upgrades.plan('w')).summary).toMatchObject({ ready: 0, conflicts: 0 });

  await its.project({ skill: 'helmspar', action: 'install' });
  expect(await its.views.skillProjection('w', 'helmspar')).toMatchObject({
    enabled: true,
    installed: true,
    customized: false,
    injectedVersion: expect.stringMatching(/^2\.0\.0\+/) as string,
  });
  expect(await its.upgrades.currentVersion(its.workspace)).toBe(toVersion);

  await its.write(`ws/${FILES[0]}`, text({ 1: 'own' }));
  await its.project({ skill: 'helmspar', action: 'restore' });
  expect(await its.read(FILES[0] ?? '')).toBe(text());
  expect((await its.subjects())[0]).toBe('skill(helmspar): restore Project files');
  await expect(its.upgrades.plan('w', { skill: 'other' as 'nerith', action: 'install' })).rejects.toMatchObject({ code: 'unsupported' });
  await expect(its.views.skillProjection('w', 'other')).rejects.toMatchObject({ code: 'not_found' });
});

test('a change that fails is undone, also when the same one was made before', async () => {
  await using its = await harness();
  for (const action of ['remove', 'install', 'remove', 'install'] as const) await its.project({ skill: 'helmspar', action });
  const commitFails = (...given: Parameters<typeof its.git.run>) =>
    given[0].includes('commit') ? Promise.reject(new Error('disk full')) : its.git.run(...given);
  const failing = createHarnessUpgrades({ ...its.options, commands, git: { ...its.git, run: commitFails } });
  const projection = { skill: 'helmspar', action: 'remove' } as const;
  await expect(failing.apply('w', { ...(await failing.plan('w', projection)), projection })).rejects.toThrow('disk full');
  expect([await its.read(FILES[0] ?? ''), await its.status()]).toEqual([text(), '']);
  expect(await its.views.skillProjection('w', 'helmspar')).toMatchObject({ enabled: true, injectedVersion: expect.any(String) as string });
});

test.for([
  [{ schemaVersion: 1, cli: { other: {} } }, 'Unknown CLI or command group in other'],
  [{ schemaVersion: 1, cli: { nerith: { groups: { constructor: false } } } }, 'Unknown CLI or command group in nerith'],
  [{ schemaVersion: 1, more: 1 }, 'Unrecognized key'],
  [{ schemaVersion: 1, skills: { nerith: false } }, 'Pause Workspace Sessions'],
] as const)('the policy %j is refused', async ([config, message]) => {
  await using its = await harness();
  its.activity.busy = true;
  const before = await its.read(NERITH_HARNESS_CONFIG_PATH);
  await expect(its.views.configureHarness('w', config)).rejects.toThrow(message);
  expect(await its.read(NERITH_HARNESS_CONFIG_PATH)).toBe(before);
});

test('a workspace with a broken policy is told of beside the others', async () => {
  await using its = await harness();
  expect((await its.views.projectHarnessCatalog()).workspaces).toMatchObject([
    { id: 'w', plan: { files: [] }, projections: NERITH_HARNESS_SKILLS.map((name) => ({ name })) },
  ]);
  await its.write(`ws/${NERITH_HARNESS_CONFIG_PATH}`, '{');
  const { workspaces } = await its.views.projectHarnessCatalog();
  expect(workspaces).toMatchObject([
    { id: 'w', error: 'Invalid .nerith/nerith-harness-config.json; fix the configuration before using Workspace CLI commands' },
  ]);
});
