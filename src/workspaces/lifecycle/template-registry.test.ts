/*
 * Writes template directories into a temporary home, loads the registry from them once, and
 * compares the templates it holds and the lines it logged. Most cases state only what differs from
 * a plain template, so a member that is wrongly kept or dropped shows up as well.
 */
import { symlink } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { legacyTemplate, TemplateRegistry } from './template-registry.ts';

/**
 * Forty hex digits, the first six of them capitals, to show that a commit is kept in lower case.
 */
const COMMIT = 'ABCDEF0123456789abcdef0123456789abcdef01';

/** A template that says nothing of itself. */
const plain = (templateDir: string) => ({
  name: basename(templateDir),
  bootstrapScript: join(templateDir, 'bootstrap.mjs'),
  templateDir,
  filesDir: join(templateDir, 'files'),
  version: '0.0.0',
  defaultAgents: ['claude'],
  injectTools: false,
  injectInstructions: false,
  bundledSkills: [],
});

async function load(files: Record<string, unknown>) {
  // The home is disposed of when this function returns. The tests can still use the registry,
  // which has read all it needs, and take only paths from `home`.
  await using home = await tempHome({ 'not a template': '', ...files });
  // Neither this link nor the plain file above is a directory entry, so both must be passed over
  // without a log line. A link that was followed would show up as a second template.
  await symlink(home.path('chat'), home.path('link'));
  const { logger: log, taken } = recordedLogger();
  const registry = await TemplateRegistry.load({ directory: home.root, log });
  return { registry, home, lines: taken() };
}

test('finds the templates that can make a workspace', async () => {
  // `chat` has both scripts, and the `.mjs` one wins; `empty` has a README but no script, so it is
  // only logged.
  const { registry, lines, home } = await load({
    'verdane-v2/bootstrap.sh': '',
    'chat/bootstrap.sh': '',
    'chat/bootstrap.mjs': '',
    'chat/README.md': '---\r\nname: x\r\nversion: "1.4.0"\r\n---\r\n',
    'auto/bootstrap.mjs': '',
    'empty/README.md': '',
  });
  expect(registry.list().map(({ name }) => name)).toEqual(['auto', 'chat', 'verdane-v2']);
  expect(registry.defaultName()).toBe('chat');
  expect(registry.get('chat')).toMatchObject({
    bootstrapScript: home.path('chat/bootstrap.mjs'),
    readmePath: home.path('chat/README.md'),
    version: '1.4.0',
  });
  expect(registry.get('auto')).toEqual(plain(home.path('auto')));
  // The array must match in length too, which shows that the link and the plain file caused no
  // lines.
  expect(lines).toMatchObject([{ msg: 'templates.no_bootstrap', name: 'empty' }, { msg: 'templates.loaded' }]);

  registry.register({ ...legacyTemplate('/script'), name: 'chat' });
  expect(registry.get('chat')?.bootstrapScript).toBe('/script');
});

test('without a templates directory there are no templates', async () => {
  const { logger: log, taken } = recordedLogger();
  const registry = await TemplateRegistry.load({ directory: '/nowhere/templates', log });
  expect([registry.list(), registry.defaultName(), taken()]).toMatchObject([[], undefined, [{ msg: 'templates.dir_missing' }]]);
});

// Each row holds the manifest, the members that differ from a plain template, and a part of the
// problem text. Only members that end up undefined are reported: `injectTools: 'yes'` silently
// becomes false. Of the four releases in the third row one is left: a number and a short commit do
// not fit, and the second `2` repeats a version. The fourth row loses its whole source, because
// its default is not among its versions.
test.for([
  [
    { defaultAgents: [], injectTools: 'yes', injectPersona: true, community: 1, groupOrder: '1', upgradeStrategy: 'other' },
    { injectInstructions: true },
    'community, groupOrder, upgradeStrategy.',
  ],
  [
    { defaultAgents: [5, 'codex'], bundledSkills: ['a', '../b', 'c/d', 4, 'd'] },
    { defaultAgents: ['codex'], bundledSkills: ['a', 'd'] },
    undefined,
  ],
  [
    {
      source: {
        repository: ' repo ',
        defaultVersion: '2',
        versions: [
          1,
          { version: '1', commit: 'short' },
          { version: ' 2', commit: COMMIT },
          { version: '2', commit: COMMIT.replace('A', 'B') },
        ],
      },
    },
    { source: { repository: 'repo', defaultVersion: '2', versions: [{ version: '2', commit: COMMIT.toLowerCase() }] } },
    'source.versions.',
  ],
  [{ source: { repository: 'repo', defaultVersion: '1', versions: [{ version: '2', commit: COMMIT }] } }, {}, 'source.'],
  [
    {
      agentCredentials: {
        pi: { credentialSlug: 'a', model: 'm', contextWindow: -1, authMode: 'bearer' },
        claude: { credentialSlug: '' },
        codex: 1,
      },
    },
    { agentCredentials: { pi: { credentialSlug: 'a', model: 'm', authMode: 'bearer' } } },
    undefined,
  ],
  [{ agentCredentials: { codex: {} } }, {}, 'agentCredentials.'],
  ['{', {}, 'Its template.json cannot be read: '],
  [[1], {}, 'Its template.json is no JSON object.'],
  [{ displayName: 'Desk', injectTools: false, community: false }, { displayName: 'Desk' }, undefined],
] as const)('template.json with %j', async ([content, expected, problem]) => {
  const { registry, home, lines } = await load({ 'chat/bootstrap.mjs': '', 'chat/template.json': content });
  const template = registry.get('chat');
  // `toEqual` takes an undefined member for an absent one, so this compares everything but the
  // problem, which is checked below.
  expect({ ...template, problem: undefined }).toEqual({ ...plain(home.path('chat')), ...expected });
  if (problem === undefined) expect(template).not.toHaveProperty('problem');
  else {
    expect(template?.problem).toContain(problem);
    expect(lines).toContainEqual(expect.objectContaining({ msg: 'templates.unusable', name: 'chat', problem: template?.problem }));
  }
});

// In the second text the first `version:` has no value on its line, so the indented one counts,
// without its quotes; the 3 stands after the closing fence. The third text never closes its fence
// and the fourth does not begin with one, so both fall back to 0.0.0.
test.for([
  ['---\nversion: 1.0\n---\n', '1.0'],
  ["\uFEFF---\nversion:\nmore:\n  version: '2'\n---  \nversion: 3", '2'],
  ['---\nversion: 1.0\n', '0.0.0'],
  ['# Chat\n---\nversion: 1.0\n---\n', '0.0.0'],
])('README.md beginning %j has version %s', async ([readme, version]) => {
  const { registry } = await load({ 'chat/bootstrap.mjs': '', 'chat/README.md': readme });
  expect(registry.get('chat')?.version).toBe(version);
});
