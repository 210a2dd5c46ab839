/*
 * Builds a launcher root with a registry and a few workspaces on the real disk, then asks for
 * files and listings as a page would. Reading has to turn every case here into an answer with a
 * `kind`, while listing rejects with a message. Both tests start from the same home, which is
 * removed at their end.
 */
import { execFileSync } from 'node:child_process';
import { symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { WorkspaceRead } from './renderer-bridge.ts';
import { listWorkspaceFiles, readWorkspaceFile } from './workspace-files.ts';

/**
 * The same as `MAX_BYTES`: a file of exactly this size is read, one byte more is 'too_large'.
 */
const limit = 1_048_576;

/**
 * 'w-other' begins with the name of 'w', so comparing paths as bare strings would take it for a
 * part of the workspace.
 */
async function registeredWorkspace() {
  const home = await tempHome({
    'w/b/note': 'tëxt',
    'w/most': 'x'.repeat(limit),
    'w/more': 'x'.repeat(limit + 1),
    'w-other/secret': 'mine',
  });
  // The first two rows have no usable `dir` and are passed over. The third is the first that fits,
  // so '/' is not reached for 'w'.
  const rows = [null, { id: 'w' }, { id: 'w', dir: home.path('w') }, { id: 'w', dir: '/' }, { id: 'gone', dir: home.path('gone') }];
  await writeFile(home.path('workspaces.json'), JSON.stringify({ version: 1, workspaces: rows }));
  await symlink(home.path('w-other'), home.path('w/out'));
  return home;
}

test('a page reads the files of registered workspaces, and learns why it does not', async () => {
  await using home = await registeredWorkspace();
  execFileSync('mkfifo', [home.path('w/pipe')]);
  const cases: [id: unknown, path: unknown, answer: Partial<WorkspaceRead>][] = [
    ['w', 'b/../b/note', { kind: 'ok', content: 'tëxt' }],
    ['w', 'most', { kind: 'ok' }],
    ['w', 'more', { kind: 'too_large', sizeBytes: limit + 1 }],
    ['w', 'none', { kind: 'file_missing' }],
    ['gone', 'note', { kind: 'file_missing' }],
    ['none', 'note', { kind: 'workspace_missing' }],
    ['w', 'b', { kind: 'error' }],
    ['w', 'pipe', { kind: 'error' }], // without a writer: reading it would wait for ever
    ['w', 'no\0name', { kind: 'error' }],
    ...['', '../w-other/secret', 'b/../../w-other/secret', '/etc/passwd', 'out/secret', 'x'.repeat(4097), 5].map(
      (path): (typeof cases)[number] => ['w', path, { kind: 'invalid_path' }],
    ),
    ['w'.repeat(129), 'note', { kind: 'invalid_path' }],
  ];
  // Compared in part, since an 'error' also carries a message that depends on the system.
  for (const [id, path, answer] of cases) expect(await readWorkspaceFile(home.root, { id, path })).toMatchObject(answer);
  expect(await readWorkspaceFile(home.root, undefined)).toEqual({ kind: 'invalid_path' });

  // There is no workspaces.json in 'w', so ENOENT comes before a workspace is known.
  expect(await readWorkspaceFile(home.path('w'), { id: 'w', path: 'most' })).toEqual({ kind: 'workspace_missing' });
  // Cut-off JSON fails to parse, which has no ENOENT and so is an 'error', not a missing
  // workspace.
  await writeFile(home.path('workspaces.json'), '{"workspaces":[');
  expect(await readWorkspaceFile(home.root, { id: 'w', path: 'most' })).toMatchObject({ kind: 'error' });
});

test('a page lists a workspace, and nothing beside it', async () => {
  await using home = await registeredWorkspace();
  const list = (given: unknown) => listWorkspaceFiles(home.root, given);
  // The empty path means the workspace itself here, though reading refuses it.
  const { path, entries } = await list({ id: 'w', path: '' });
  expect([path, entries.map(({ name, kind, sizeBytes }) => [name, kind, sizeBytes])]).toEqual([
    '',
    [
      ['b', 'dir', null],
      ['more', 'file', limit + 1],
      ['most', 'file', limit],
      ['out', 'symlink', null],
    ],
  ]);
  const refused: [given: unknown, reason: string][] = [
    [{ id: 'w', path: 'b/../../w-other' }, 'refused to escape workspace: b/../../w-other'],
    [{ id: 'w', path: 'out' }, 'refused to escape workspace: out'],
    [{ id: 'w', path: 'b/./note' }, 'not a directory: b/note'],
    [{ id: 'none', path: '' }, 'workspace_not_found'],
    [{ id: 'w'.repeat(129), path: '' }, 'invalid workspace file request'],
    [null, 'invalid workspace file request'],
  ];
  for (const [given, reason] of refused) await expect(list(given)).rejects.toThrow(reason);
});
