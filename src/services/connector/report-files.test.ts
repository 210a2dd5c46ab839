/*
 * Checks the two stages that a report passes on its way to a chat: byte fixtures go through the
 * encoding step, then entries are projected from real files in a temporary home. The projection
 * test is one sequence with a shared list of warnings, and it moves the workspace away last
 * because the earlier steps read from it.
 */
import { rename, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { readWorkspaceBytes } from '#src/workspaces/workspace-files.ts';
import { normalizeConnectorTextAttachment } from './report-encoding.ts';
import { projectInboxAttachments, projectInboxDoc } from './report-files.ts';

const mark = [0xef, 0xbb, 0xbf];
const utf16 = (text: string) => Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from(text, 'utf16le')]);
/**
 * In Latin-1 the umlauts are single bytes that don't form valid UTF-8 here, so the encoding has to
 * be detected.
 */
const latin = 'Überschüsse für Anleger: größere Käufe in Österreich, später auch in Übersee und für weitere Märkte.';

/**
 * 25 bytes times 4000 put the first umlaut at 100,000, beyond what a 65,536-byte sample from the
 * start would reach; the sample has to begin at 98,976 instead.
 */
const plain = 'Nothing but plain words.\n'.repeat(4000);

// The UTF-32LE bytes also begin with the UTF-16LE mark. Read as that, they would give NUL, A, NUL
// and be refused for their controls.
test.for([
  ['UTF-8', Buffer.from('plain'), 'plain'],
  ['UTF-8', Buffer.from([...mark, 0x41]), 'A'],
  ['UTF-16LE', utf16('Grüße'), 'Grüße'],
  ['UTF-32LE', Buffer.from([0xff, 0xfe, 0, 0, 0x41, 0, 0, 0]), 'A'],
  ['ISO-8859-1', Buffer.from(latin, 'latin1'), latin],
  ['ISO-8859-1', Buffer.from(plain + latin, 'latin1'), plain + latin],
] as const)('a report in %s goes out as UTF-8', ([encoding, bytes, text]) => {
  expect(normalizeConnectorTextAttachment(bytes)).toMatchObject({
    encoding,
    content: Buffer.concat([Buffer.from(mark), Buffer.from(text)]),
  });
});

// After the mark, 0xff decodes to a replacement character that encodes to other bytes, so the
// round trip fails. The second has no mark, and its zeros rule out the UTF-8 shortcut.
test.for([
  [Buffer.from([...mark, 0xff, 0x41]), 'BOM declared UTF-8, but the report bytes could not be decoded safely'],
  [Buffer.from([0, 1, 2, 3, 0xff, 0xfd, 0, 5, 6]), 'Report attachment encoding could not be determined safely'],
] as const)('%o is left as it is', ([bytes, warning]) => {
  expect(normalizeConnectorTextAttachment(bytes)).toEqual({ warning });
});

const refer = (paths: readonly string[]) => ({ id: 'e', ts: 0, workspaceId: 'w', body: paths.map((path) => `[[${path}]]`).join(' ') });

test('an entry goes out with its first reports, each under a name of its own, and nothing from outside of the workspace', async () => {
  const names = ['a/x.md', 'b/x.md', 'out.md', 'big.html', 'c.markdown', 'd.md', 'e.md'];
  await using home = await tempHome({ 'secret.md': 'secret', ...Object.fromEntries(names.map((name) => [`w/${name}`, name])) });
  await writeFile(home.path('w/big.html'), 'x'.repeat(1_048_577));
  await symlink(home.path('secret.md'), home.path('w/link.md'));
  const workspaces = { directoryOf: (id: string) => (id === 'w' ? home.path('w') : undefined), readFile: readWorkspaceBytes };
  const warnings: string[] = [];
  // The CSV is dropped without a warning, which leaves eight reports. Five are tried; link.md and
  // big.html fail but still use up their places, so three go out and 8 - 5 = 3 count as skipped.
  const attachments = await projectInboxAttachments(refer(['table.csv', 'link.md', ...names]), workspaces, (text) => warnings.push(text));
  expect(attachments.map(({ filename }) => filename)).toEqual(['x.md', 'x-2.md', 'out.md']);
  expect(warnings).toEqual([
    expect.stringMatching(/^Inbox attachment skipped \(link\.md\): /),
    expect.stringMatching(/^Inbox attachment skipped \(big\.html\): /),
    'Inbox attachment limit reached; skipped 3 file(s)',
  ]);
  const entry = refer(['big.html', 'link.md', 'a/x.md']);
  const asked = await Promise.all([0, 1, 2, 3].map((index) => projectInboxDoc(entry, index, workspaces, () => undefined)));
  expect(asked).toMatchObject([{ reason: 'file_too_large' }, { reason: 'path_escape' }, { ok: true }, { reason: 'doc_not_found' }]);
  expect(await projectInboxAttachments({ ...entry, workspaceId: 'gone' }, workspaces, (text) => warnings.push(text))).toEqual([]);
  expect(warnings.at(-1)).toBe('Workspace unavailable for Inbox attachments: gone');
  // directoryOf still gives the old path, so it is the realpath check that notices the loss,
  // before a read could report a missing file.
  await rename(home.path('w'), home.path('unplugged'));
  expect(await projectInboxDoc(entry, 2, workspaces, () => undefined)).toMatchObject({ reason: 'workspace_unavailable' });
  expect(await projectInboxAttachments(entry, workspaces, (text) => warnings.push(text))).toEqual([]);
  expect(warnings.at(-1)).toMatch(/^Workspace path unavailable for Inbox attachments: ENOENT/);
});
