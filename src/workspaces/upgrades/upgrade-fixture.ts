// A workspace that was made from a template, for the tests of upgrades.
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { commitAll } from '../git-commit.ts';
import { createGit } from '../git.ts';
import { NERITH_HARNESS_SKILLS } from '../harness/harness-policy.ts';
import { injectWorkspaceContext } from '../lifecycle/context-injection.ts';
import type { WorkspaceRuntimeActivity } from '../lifecycle/offboarding-assessment.ts';
import { WorkspaceOperationGuard } from '../lifecycle/operation-guard.ts';
import { legacyTemplate, type TemplateMeta } from '../lifecycle/template-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { initializeWorkspaceTemplateState } from './initial-state.ts';

const LINES = ['one', 'two', 'three', 'four', 'five'];
/** A text that two sides can change apart from each other. */
export const text = (changes: Record<number, string> = {}): string =>
  LINES.map((line, index) => `${changes[index + 1] ?? line}\n`).join('');

export async function openUpgradeWorkspace({ bootstrapped = {} }: { bootstrapped?: Record<string, string> } = {}) {
  const home = await tempHome({
    ...Object.fromEntries(NERITH_HARNESS_SKILLS.map((name) => [`default/skills/${name}/SKILL.md`, text()])),
    'default/skills/trade-plan/SKILL.md': text(),
    'default/nerith-harness.json': { version: '1.0.0' },
    'template/files/instruction.md': text(),
    'template/README.md': 'about',
  });
  const template: TemplateMeta = {
    ...legacyTemplate(''),
    name: 'desk',
    version: '1',
    filesDir: home.path('template/files'),
    readmePath: home.path('template/README.md'),
    injectInstructions: true,
    injectTools: true,
    bundledSkills: ['trade-plan'],
    upgradeStrategy: 'managed-context',
  };
  const workspace: WorkspaceMeta = { id: 'w', tag: 'w', dir: home.path('ws'), createdAt: '', template: 'desk', spawnedFromVersion: '1' };
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: home.root } });
  const write = async (path: string, content: string | Uint8Array) => {
    await mkdir(dirname(home.path(path)), { recursive: true });
    await writeFile(home.path(path), content);
  };
  await mkdir(workspace.dir);
  await git.run(['init', '-q'], workspace.dir);
  for (const [path, content] of Object.entries({ 'README.md': 'about', ...bootstrapped })) await write(`ws/${path}`, content);
  await injectWorkspaceContext({ template, workspace: workspace.dir, appHome: home.root, initializeStickers: async () => undefined });
  await commitAll(git, workspace.dir, { message: 'desk: w' });
  await initializeWorkspaceTemplateState(workspace, template, home.root);

  const { logger: log, taken } = recordedLogger();
  const activity: WorkspaceRuntimeActivity = { busy: false, sessions: [], headless: [] };
  const guard = new WorkspaceOperationGuard();
  const options = {
    registry: { get: (id: string) => (id === 'w' ? workspace : undefined), list: () => [workspace] },
    templates: { get: (name: string) => (name === template.name ? template : undefined) },
    appHome: home.root,
    git,
    guard,
    activity: () => activity,
    log,
  };
  return {
    home,
    template,
    workspace,
    git,
    guard,
    activity,
    options,
    write,
    taken,
    read: (path: string) => readFile(home.path('ws', path), 'utf8').catch(() => undefined),
    remove: (path: string) => rm(home.path('ws', path), { recursive: true }),
    status: () => git.run(['status', '--porcelain'], workspace.dir),
    subjects: async () => (await git.run(['log', '--pretty=%s'], workspace.dir)).trim().split('\n'),
    [Symbol.asyncDispose]: home[Symbol.asyncDispose],
  };
}
