import { expect, test } from 'vitest';
import type { InboxOrigin } from '../core/inbox-origin.ts';
import type { WorkspaceToolContext } from './workspace-tool-context.ts';
import { policyCommands } from '../server/cli-commands.ts';
import { createHarnessUpgrades } from '../workspaces/upgrades/harness-upgrades.ts';
import { HarnessSourceUpgradeError } from '../workspaces/upgrades/source-upgrades.ts';
import { createTemplateUpgrades } from '../workspaces/upgrades/template-upgrades.ts';
import { openUpgradeWorkspace, text } from '../workspaces/upgrades/upgrade-fixture.ts';
import { nerithHarnessUpgradeFactory, workspaceTemplateUpgradeFactory } from './upgrades.ts';

async function openUpgrades() {
  const its = await openUpgradeWorkspace();
  const service = {
    templateUpgrades: createTemplateUpgrades(its.options),
    nerithHarnessUpgrades: createHarnessUpgrades({ ...its.options, commands: policyCommands }),
    sourceUpgrades: { plan: () => Promise.reject(new HarnessSourceUpgradeError('unsupported', 'no release')) },
  };
  const resolveWorkspace = (named: string) => (['w', 'Desk'].includes(named) ? its.workspace : undefined);
  const caller =
    (factory: typeof workspaceTemplateUpgradeFactory) =>
    async (args: object, context: object = {}) => {
      const tool = factory.build({ workspaceId: 'w', service, resolveWorkspace, ...context } as unknown as WorkspaceToolContext);
      return tool.execute(tool.inputSchema.parse(args), { toolCallId: '', messages: [] }) as Promise<Answer>;
    };
  return Object.assign(its, { upgrade: caller(workspaceTemplateUpgradeFactory), harness: caller(nerithHarnessUpgradeFactory) });
}
// oxlint-disable-next-line typescript/no-explicit-any
type Answer = any;

test('an agent previews an upgrade, decides on each conflict and takes it over', async () => {
  await using its = await openUpgrades();
  const { upgrade } = its;
  expect((await upgrade({})).preview).toMatchObject({ status: 'current', nextCommand: null });
  expect(await upgrade({ apply: true })).toMatchObject({ ok: true, action: 'noop' });

  await its.write('template/files/instruction.md', text({ 1: 'ONE' }));
  const unversioned = { status: 'template_version_not_bumped', nextCommand: null };
  expect(await upgrade({ apply: true })).toMatchObject({ ok: false, error: { code: unversioned.status }, preview: unversioned });
  Object.assign(its.template, { version: '2' });
  expect((await upgrade({ id: 'Desk' })).preview).toMatchObject({ status: 'ready', nextCommand: 'nerith template upgrade --id w --apply' });

  await its.write('ws/AGENTS.md', text({ 1: 'mine' }));
  const { preview } = await upgrade({});
  expect(preview).toMatchObject({
    status: 'needs_resolution',
    fromVersion: '1',
    toVersion: '2',
    activity: { busy: false, activeSessions: 0 },
  });
  expect(preview.conflicts).toEqual([
    { path: 'AGENTS.md', status: 'conflict', operation: 'update', canUseTemplate: true, note: expect.any(String) },
  ]);
  expect((await upgrade({ mode: 'detailed' })).preview.conflicts).toMatchObject([
    { basePreview: text(), currentPreview: text({ 1: 'mine' }) },
  ]);
  expect((await upgrade({ apply: true, keepWorkspace: ['x', 'y'], useTemplate: ['y'] })).error).toEqual({
    code: 'invalid_resolutions',
    message: 'Resolve each conflict exactly once before applying.',
    duplicate: ['y'],
    unknown: ['x', 'y'],
    unresolved: ['AGENTS.md'],
  });
  expect(await upgrade({ apply: true, keepWorkspace: ['AGENTS.md'] })).toMatchObject({
    ok: true,
    action: 'applied',
    result: { toVersion: '2', changedPaths: ['CLAUDE.md'], keptPaths: ['AGENTS.md'] },
  });
});

test('skills are upgraded by their content, also one alone', async () => {
  await using its = await openUpgrades();
  await its.write('default/skills/nerith-uta/SKILL.md', text({ 1: 'ONE' }));
  const { preview } = await its.harness({ skill: 'nerith-uta' });
  expect(preview).toMatchObject({ status: 'ready', nextCommand: 'nerith harness upgrade --apply --skill nerith-uta --action update' });
  expect(await its.harness({ apply: true, skill: 'nerith-uta' })).toMatchObject({ ok: true, action: 'applied' });
  expect(await its.read('.claude/skills/nerith-uta/SKILL.md')).toBe(text({ 1: 'ONE' }));
});

const run: InboxOrigin = { kind: 'headless', runId: 'r' };

test.for<[args: object, code: string, origin?: InboxOrigin]>([
  [{ keepWorkspace: ['x'] }, 'apply_required'],
  [{ action: 'remove' }, 'skill_required'],
  [{ id: 'peer', apply: true }, 'interactive_required', run],
  [{ id: 'peer' }, 'not_found', run],
  [{ skill: 'nerith' }, 'unsupported'],
])('%o is refused as %s', async ([args, code, origin]) => {
  await using its = await openUpgrades();
  expect(await its.upgrade(args, { origin })).toEqual({ ok: false, error: { code, message: expect.stringMatching(/./) } });
});

test('a workspace at work is not upgraded', async () => {
  await using its = await openUpgrades();
  its.activity.busy = true;
  expect(await its.upgrade({ apply: true })).toMatchObject({ error: { code: 'blocked' }, preview: { blockers: ['active_sessions'] } });
});

test('an update that waits says which files are in the way, and how to go on', async () => {
  await using its = await openUpgrades();
  const commit = 'c'.repeat(40);
  const plan = {
    template: 'verdane-v2',
    fromVersion: '1.0.0',
    toVersion: '1.1.0',
    toCommit: commit,
    changedPaths: ['strategies/_new/rules.md'],
  };
  const blocked = { blocked: true, blockers: ['merge_conflicts'], conflictedPaths: ["it's", ...plan.changedPaths] };
  const sourceUpgrades = { plan: async () => ({ ...plan, ...blocked }) };
  const next = expect.stringContaining(`git restore --source=${commit} --staged --worktree -- 'it'\\''s' strategies/_new/rules.md\``);
  const preview = { status: 'blocked', toVersion: '1.1.0', commit, conflicts: blocked.conflictedPaths, next };
  expect(await its.upgrade({}, { service: { sourceUpgrades } })).toMatchObject({ ok: true, action: 'preview', preview });
  expect(await its.upgrade({ apply: true }, { service: { sourceUpgrades } })).toMatchObject({
    ok: false,
    error: { code: 'automatic' },
    preview,
  });
});
