/*
 * Writes Issue files into a temporary workspace, runs the migration twice and compares each file
 * with its expected text. The second run must change nothing.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { migrateConnectorDeskFlag } from './migration.ts';

/**
 * Pairs of text before and after. In `flagged` the YAML is written anew: the comment goes, the
 * inline map becomes a block, the long id keeps its digits, and the `---` in the body stays body.
 * In `named` the existing key keeps its place.
 */
const issues = {
  flagged: [
    "---\ntitle: 'Desk: a' # note\ntelegramConnector: true\nwhen: {kind: every, every: 1h}\nid: 12345678901234567890\n---\nGo\n\n---\n",
    '---\ntitle: "Desk: a"\nwhen:\n  kind: every\n  every: 1h\nid: 12345678901234567890\nconnectorDesk: telegram\n---\n\nGo\n\n---\n',
  ],
  named: [
    '---\nconnectorDesk: telegram\ntelegramConnector: true\ntitle: a\n---\n\nGo',
    '---\nconnectorDesk: telegram\ntitle: a\n---\n\nGo',
  ],
  short: ['---\ntelegramConnector: true\n---', '---\nconnectorDesk: telegram\n---\n\n'],
};
/**
 * Each stays for its own reason: another connector is named, the flag is not true, the frontmatter
 * is a list, empty or absent, the line ends are CRLF, or the parser throws.
 */
const untouched = {
  discord: '---\nconnectorDesk: discord\ntelegramConnector: true\n---\n',
  off: '---\ntelegramConnector:   false\n---\n',
  list: '---\n- telegramConnector\n---\n',
  windows: '---\r\ntelegramConnector: true\r\n---\r\n',
  plain: 'telegramConnector: true\n',
  empty: '---\n---\ntelegramConnector: true\n---\n',
  broken: '---\ntelegramConnector: true\ntitle: "open\n---\nGo\n',
  bomb: `---\ntelegramConnector: true\na: &a [1, 1, 1, 1, 1]\nb: &b [*a, *a, *a, *a, *a]\nc: &c [*b, *b, *b, *b, *b]\nd: [*c, *c, *c]\n---\n`,
};

test('the flag becomes the name of the connector; what is broken or says something else stays', async () => {
  await using home = await tempHome();
  const file = (name: string) => home.path('w/.nerith/issues', `${name}.md`);
  // A directory with the ending of an Issue, which must be passed over rather than read.
  await mkdir(home.path('w/.nerith/issues/directory.md'), { recursive: true });
  for (const [name, [text = '']] of Object.entries(issues)) await writeFile(file(name), text);
  for (const [name, text] of Object.entries(untouched)) await writeFile(file(name), text);
  await mkdir(home.path('state'));
  const workspaces = [
    { id: 'purged', activeDir: home.path('x'), lifecycle: 'purged' },
    { id: 'bare' },
    { activeDir: home.path('none') },
    { activeDir: home.path('w') },
  ];
  await writeFile(home.path('state/workspace-catalog.json'), JSON.stringify({ version: 1, workspaces }));
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  for (const run of [1, 2]) {
    await migrateConnectorDeskFlag(home.root);
    for (const [name, [, text]] of Object.entries(issues)) expect(await readFile(file(name), 'utf8'), `${name}, run ${run}`).toBe(text);
    for (const [name, text] of Object.entries(untouched)) expect(await readFile(file(name), 'utf8'), name).toBe(text);
  }
  // A warning of another form would put undefined into the set and fail the comparison.
  const warned = warn.mock.calls.map(([line]) => /issues\/(\w+)\.md was left as it is/.exec(String(line))?.[1]);
  expect(new Set(warned)).toEqual(new Set(['bomb', 'broken']));
});

test('a home without a catalogue has nothing to migrate', async () => {
  await using home = await tempHome();
  await migrateConnectorDeskFlag(home.root);
});
