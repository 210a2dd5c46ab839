/*
 * Checks how the text of an Issue becomes a record or a refusal, and how a workspace full of such
 * files is read. The first tests are tables that call the parser on strings, with no files
 * involved. The later ones write real files into a temporary home, read the whole workspace once,
 * and compare the accepted and the refused ids, order included. No state passes between tests,
 * since a home belongs to the test that makes it.
 */
import { execFileSync } from 'node:child_process';
import { symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { parseIssueContent } from './issue-document.ts';
import { readWorkspaceIssues } from './workspace-issues.ts';

const parse = (settings: string, body = 'Look.') => parseIssueContent('a', `---\n${settings}\n---\n\n${body}\n`);
/**
 * A schedule without an assignee, so that a row can add its own and show what the schedule makes
 * of it.
 */
const every = 'title: T\nwhen: { kind: every, every: 4h }';
/**
 * The quotes are needed, because a plain YAML value cannot begin with "@".
 */
const desk = 'title: T\nassignee: "@human"';

test.for([
  ['title: T', { title: 'T', status: 'todo', priority: 'none', assignee: '@unassigned', what: 'Look.' }],
  [every, { assignee: '@new-then-resume' }],
  [`${every}\nassignee: "@workspace"`, { assignee: '@new-each-run' }],
  ['title: T\nassignee: "@workspace"', { assignee: '@unassigned' }],
  [`${every}\nassignee: "@new"`, { assignee: '@new-then-resume' }],
  [`${every}\nassignee: "@resume-a-b"\ntimeout: 15m`, { assignee: '@resume-a-b', timeout: '15m' }],
  ['title: T\nwhen: { kind: at, at: 2030-01-01 }', { when: { kind: 'at', at: '2030-01-01' } }],
  ['title: T\neffort: ultra\nmine: [1, 2]', { effort: 'ultra' }],
  [`${desk}\ntelegramConnector: true`, { connectorDesk: 'telegram' }],
] as const)('%s', ([settings, expected]) => {
  const parsed = parse(settings);
  expect(parsed).toMatchObject({ ok: true, issue: { id: 'a', ...expected } });
  // toMatchObject would let a leftover key pass, so the old setting's absence, once it has become
  // `connectorDesk`, needs a check of its own.
  expect(Object.keys((parsed as { issue: object }).issue)).not.toEqual(expect.arrayContaining(['telegramConnector']));
});

// Text that comes from the YAML library or the schema is matched by a pattern, our own by the
// whole message. The 101 aliases exceed the library's default limit of 100, yet stay far below
// MAX_PIECES, so it is the parse that throws. Several problems are joined with "; ", so a pattern
// ending in `[^;]*$` proves that just one was reported.
test.for([
  ['', 'frontmatter is not a mapping'],
  ['- title', 'frontmatter is not a mapping'],
  ['title: "T', /^invalid YAML frontmatter: /],
  [`title: T\nlist: &a [x]\nmore: [${'*a, '.repeat(101)}]`, /^invalid YAML frontmatter: /],
  ['title: 5', /^title: /],
  ['title: T\nassignee:', /^assignee: /],
  ['title: T\nexecution: null', /^execution: /],
  ['title: T\nassignee: bob', 'assignee: Session assignee must be @<resumeId>'],
  ['title: T\neffort: huge', 'effort: effort must be none, minimal, low, medium, high, xhigh, or max'],
  ['title: T\nwhen: { kind: cron, cron: "* * * * *", timezone: X }', 'when.timezone: timezone must be `local` or a valid IANA timezone'],
  [`${every}\nassignee: "@human"`, 'assignee: scheduled issues must use @new-each-run, @new-then-resume, or an exact @resumeId'],
  ['title: T\nassignee: "@new"', 'assignee: @new-then-resume needs a schedule'],
  // A rule between settings is judged only once each of them is right by itself.
  ['title: T\nassignee: "@new"\nstatus: open', /^status: [^;]*$/],
  ['title: ""\nassignee: "@new"', /^title: [^;]*$/],
  ['title: T\ncredential: a\ncredentialSource: native', 'credentialSource: credential and credentialSource are mutually exclusive'],
  [
    'title: T\nassignee: "@resume-x"\nagent: claude\nmodel: m',
    'agent: assigned Session has a fixed Agent runtime; remove the agent override from this Issue; ' +
      'model: assigned Session reads model from its own AI config; remove the model override from this Issue and update the Session instead',
  ],
  [
    `${desk}\ntelegramConnector: true\nconnectorDesk: slack`,
    'connectorDesk: telegramConnector cannot combine with a different connectorDesk',
  ],
  ['title: T\ncommentPrompt: " "', 'commentPrompt: commentPrompt must be a non-empty template or omitted'],
  ['title: T\ncommentPrompt: "{Comment} {x}"', 'commentPrompt: commentPrompt has unknown tokens: {Comment}, {x}'],
  ['title: T\ncommentPrompt: "{ comment }"', 'commentPrompt: commentPrompt must include {comment}'],
] as const)('%s: %s', ([settings, error]) => {
  expect(parse(settings)).toEqual({ ok: false, error: typeof error === 'string' ? error : expect.stringMatching(error) });
});

// A byte order mark, CRLF and a space after the fence are tolerated, but a blank line before the
// first fence is not. An empty body falls back to the trimmed title, and a task equal to the body
// is not repeated.
test.for([
  ['\uFEFF---\r\ntitle: T\r\n--- \r\n\r\nOne\r\n\r\nTwo\r\n', 'One\n\nTwo'],
  ['---\ntitle: " T "\n---\n', 'T'],
  ['---\ntitle: T\n---\nOne\n\n##  Comments \nold', 'One'],
  ['---\ntitle: T\nwhat: Task\n---\nTask', 'Task'],
  ['---\ntitle: T\nwhat: Task\n---\nMore', 'Task\n\n## Context\n\nMore'],
  ['\n---\ntitle: T\n---\n', undefined],
  ['---\ntitle: T\n', undefined],
] as const)('the What of %j', ([text, what]) => {
  const missing = { ok: false, error: 'missing YAML frontmatter (expected a leading `---` block)' };
  // An undefined What in the table stands for a refusal.
  expect(parseIssueContent('a', text)).toMatchObject(what === undefined ? missing : { ok: true, issue: { what } });
});

const issue = (settings: string) => `---\ntitle: T\n${settings}\n---\n`;

test('a workspace gives its Issues by file name and says what is wrong with the others', async () => {
  // Exactly 65,536 bytes, the largest size accepted: 18 for the settings and 65,518 times "x". One
  // more byte makes `larger.md` fail.
  const full = `${issue('')}${'x'.repeat(65_536 - issue('').length)}`;
  await using home = await tempHome({
    'w/.nerith/issues/b.md': issue('connectorDesk: feishu'),
    'w/.nerith/issues/C.MD': issue(''),
    'w/.nerith/issues/a 2.md': issue('connectorDesk: feishu'),
    'w/.nerith/issues/full.md': full,
    'w/.nerith/issues/larger.md': `${full}x`,
    'w/.nerith/issues/.md': issue(''),
    'w/.nerith/issues/dir.md/x': '',
    'w/.nerith/issues/a.comments.json': '{}',
    'old/.nerith/issue.json': '{}',
    'none/x': '',
  });
  // The link points to itself, hence ELOOP. Opening a pipe for reading normally waits for a
  // writer, so a reader that did not guard against it would hang here.
  if (process.platform !== 'win32') {
    execFileSync('mkfifo', [home.path('w/.nerith/issues/pipe.md')]);
    await symlink('loop.md', home.path('w/.nerith/issues/loop.md'));
  }
  const read = await readWorkspaceIssues(home.path('w'));
  expect(read.ok && read.issues.map(({ id }) => id)).toEqual(['C', 'a 2', 'full']);
  // `a 2` and `b` claim the same desk; the first by name keeps it. `b` comes last because this
  // clash is listed after the files that failed by themselves.
  expect(read.ok && read.invalid.map(({ id, error }) => `${id}: ${error}`)).toEqual([
    ': the file needs a name before its ending',
    expect.stringMatching(/^dir: .*not a regular file/),
    'larger: issue file too large (65537 bytes)',
    ...(process.platform === 'win32' ? [] : [/^loop: ELOOP/, /^pipe: .*not a regular file/].map((told) => expect.stringMatching(told))),
    'b: connectorDesk: only one feishu phone-desk Issue is allowed in this Nerith Project',
  ]);
  // A directory without Issues is told apart from one that still has the retired file.
  expect(await readWorkspaceIssues(home.path('none'))).toEqual({ ok: false, reason: 'absent' });
  expect(await readWorkspaceIssues(home.path('old'))).toMatchObject({
    ok: false,
    reason: 'invalid',
    error: expect.stringContaining('is retired'),
  });
});

test('a copy of an Issue, as people and sync programs make it, is a problem and never runs', async () => {
  const copies = [
    'rebalance (conflicted copy 2026-12-25)',
    "rebalance (Alice's conflicted copy 2026-12-25)",
    'rebalance (in Konflikt stehende Kopie von laptop 2026-12-25)',
    'rebalance (SFConflict a@b.example 2026-12-25-10-11-12)',
    'rebalance.sync-conflict-20261225-101112-ABCDEFG',
    'rebalance_conflict-20261225-101112',
    'rebalance_laptop_Dec-25-101112-2026_Conflict',
    'rebalance [Conflict]',
    'rebalance (1)',
    'rebalance 2',
    'rebalance-LAPTOP-0A1B2C3D',
    'rebalance-JANES-PC',
    'rebalance - Copy',
    'rebalance copy 2',
  ];
  // These resemble copies but must be accepted. `rebalance` follows `rebalance-2` because the
  // order is that of the file names, where "-" sorts before the "." of the ending.
  const own = ['merge-conflict', 'rebalance-2', 'rebalance-daily', 'rebalance', 'report 2026'];
  // The files have the same content, so the name alone decides.
  await using home = await tempHome(Object.fromEntries([...own, ...copies].map((id) => [`w/.nerith/issues/${id}.md`, issue('')])));
  const read = await readWorkspaceIssues(home.path('w'));
  expect(read.ok && read.issues.map(({ id }) => id)).toEqual(own);
  expect(read.ok && read.invalid.map(({ id }) => id)).toEqual(copies.toSorted());
});
