import { lstat, mkdir, readdir, readFile, symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { NERITH_HARNESS_SKILLS } from '../harness/harness-policy.ts';
import { nerithHarnessSkillCatalog, nerithHarnessSourceVersion } from '../harness/shipped-skills.ts';
import { injectWorkspaceContext, templateContextFiles } from './context-injection.ts';
import { legacyTemplate, type TemplateMeta } from './template-registry.ts';

const shippedSkills = Object.fromEntries(
  [...NERITH_HARNESS_SKILLS, 'trade-plan', 'other'].map((name) => [`default/skills/${name}/SKILL.md`, name]),
);

async function shipped() {
  const home = await tempHome({
    ...shippedSkills,
    'default/skills/nerith/deep/more.md': 'more',
    'default/nerith-harness.json': { version: '1.2.0' },
    'files/instruction.md': 'do',
  });
  await mkdir(home.path('ws'));
  const template = {
    ...legacyTemplate('/script'),
    filesDir: home.path('files'),
    injectInstructions: true,
    bundledSkills: ['trade-plan', 'nerith', 'trade-plan'],
  };
  const stickers: string[] = [];
  const given = {
    template,
    workspace: home.path('ws'),
    appHome: home.root,
    initializeStickers: async (workspace: string) => void stickers.push(workspace),
  };
  const names = async (path: string) => (await readdir(home.path('ws', path))).toSorted();
  return { home, given, stickers, names, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('agents find instructions and skills where they look for them', async () => {
  await using its = await shipped();
  await symlink(its.home.path('files/instruction.md'), its.home.path('ws/AGENTS.md'));
  await injectWorkspaceContext(its.given);
  for (const file of ['CLAUDE.md', 'AGENTS.md']) expect(await readFile(its.home.path('ws', file), 'utf8')).toBe('do');
  expect((await lstat(its.home.path('ws/AGENTS.md'))).isFile()).toBe(true);
  // Without tools there is only the one skill that needs none, whatever the template bundles.
  for (const agent of ['.claude', '.agents']) expect(await its.names(`${agent}/skills`)).toEqual(['self-scheduling', 'trade-plan']);
  expect(JSON.parse(await readFile(its.home.path('ws/.nerith/nerith-harness-config.json'), 'utf8'))).toEqual({ schemaVersion: 1, cli: {} });

  await injectWorkspaceContext({ ...its.given, template: { ...its.given.template, name: 'chat', injectTools: true } });
  expect(await its.names('.claude/skills')).toEqual([...NERITH_HARNESS_SKILLS, 'trade-plan'].toSorted());
  expect(await its.names('.claude/skills/nerith/deep')).toEqual(['more.md']);
  expect(its.stickers).toEqual([its.home.path('ws')]);
});

test('a template alone gives its own files alone', async () => {
  await using its = await shipped();
  const template = { ...its.given.template, injectTools: true };
  const paths = async (change: Partial<TemplateMeta>) =>
    (await templateContextFiles({ ...template, ...change }, its.home.root)).map(({ path }) => path);
  const skills = ['.agents/skills/trade-plan/SKILL.md', '.claude/skills/trade-plan/SKILL.md'];
  expect(await paths({})).toEqual(['CLAUDE.md', 'AGENTS.md', ...skills]);
  expect(await paths({ injectInstructions: false })).toEqual(skills);
  await expect(paths({ bundledSkills: ['none'] })).rejects.toThrow('ENOENT');
});

test("a link that a template's repository has made does not lead skills out of the workspace", async () => {
  await using its = await shipped();
  await mkdir(its.home.path('home/.claude'), { recursive: true });
  await symlink(its.home.path('home/.claude'), its.home.path('ws/.claude'));
  await expect(injectWorkspaceContext(its.given)).rejects.toThrow('refused to escape workspace');
  expect(await readdir(its.home.path('home/.claude'))).toEqual([]);
});

test('the version of the skills changes with any of their bytes', async () => {
  await using one = await shipped();
  await using other = await shipped();
  const version = await nerithHarnessSourceVersion(one.home.root);
  expect(version).toMatch(/^1\.2\.0\+[0-9a-f]{16}$/);
  expect(await nerithHarnessSourceVersion(other.home.root)).toBe(version);
  await symlink('more.md', other.home.path('default/skills/nerith/deep/link.md'));
  expect(await nerithHarnessSourceVersion(other.home.root)).toBe(version);
  expect((await nerithHarnessSkillCatalog(other.home.root))[0]).toEqual({
    name: 'nerith',
    files: [
      { path: 'SKILL.md', content: 'nerith' },
      { path: 'deep/more.md', content: 'more' },
    ],
  });
  await using changed = await tempHome({
    ...shippedSkills,
    'default/skills/nerith/deep/more.md': 'More',
    'default/nerith-harness.json': { version: '1.2.0' },
  });
  expect(await nerithHarnessSourceVersion(changed.root)).not.toBe(version);
});
