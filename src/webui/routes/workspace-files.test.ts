import { execFileSync } from 'node:child_process';
import { symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { commitAll } from '../../workspaces/git-commit.ts';
import { createGit } from '../../workspaces/git.ts';
import { createWorkspaceContentRoutes } from './workspace-content.ts';
import { workspaceFilesRoutes } from './workspace-files.ts';

async function desk() {
  const home = await tempHome({ 'ws/notes/a b.md': 'text', 'ws/pic.PNG': 'png', 'bare/x': '', secret: 'x' });
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: home.root } });
  const get = (id: string) => (['ws', 'bare'].includes(id) ? { id, tag: id, dir: home.path(id), createdAt: '' } : undefined);
  const files = workspaceFilesRoutes({ service: { registry: { get }, git }, log: recordedLogger().logger });
  const router = new Hono().route('/', files).route(
    '/',
    createWorkspaceContentRoutes((id) => get(id)?.dir),
  );
  await git.run(['init', '-q'], home.path('ws'));
  await commitAll(git, home.path('ws'), { message: 'begin' });
  execFileSync('mkfifo', [home.path('ws/pipe')]);
  await symlink('../secret', home.path('ws/link.md'));
  return { home, router, call: routeClient(router), [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('the owner sees the files and the history of a workspace, and nothing outside of it', async () => {
  await using its = await desk();
  await writeFile(its.home.path('ws/long.txt'), 'x'.repeat(1_048_577));
  await writeFile(its.home.path('ws/huge.txt'), 'x'.repeat(4_000_000));
  for (const [path, status, answer] of [
    ['ws/git/log?limit=abc', 200, { entries: [{ subject: 'begin' }] }],
    ['ws/git/status', 200, { clean: false }],
    ['bare/git/log', 500, { error: 'git_failed' }],
    ['ws/files?path=notes', 200, { path: 'notes', entries: [{ name: 'a b.md', kind: 'file', sizeBytes: 4 }] }],
    ['ws/files?path=../', 400, { error: 'invalid_path' }],
    ['ws/files?path=pic.PNG', 500, { error: 'list_failed' }],
    ['ws/file?path=notes/a%20b.md', 200, { path: 'notes/a b.md', content: 'text' }],
    ['ws/file', 400, { error: 'path required' }],
    ['ws/file?path=none', 404, { error: 'file_not_found' }],
    ['ws/file?path=link.md', 400, { error: 'invalid_path' }],
    ['ws/file?path=pipe', 500, { error: 'read_failed' }],
    ['ws/file?path=long.txt', 413, { error: 'file_too_large', sizeBytes: 1_048_577 }],
    ['ws/file?path=huge.txt', 413, { error: 'file_too_large', sizeBytes: 4_000_000 }],
    ['none/file?path=a', 404, { error: 'workspace_not_found' }],
    ['a.b/files', 404, { error: 'not_found' }],
  ] as const) {
    expect([path, ...(await its.call('GET', `/${path}`))]).toMatchObject([path, status, answer]);
  }
});

test('a file is shown only when it can do nothing but be looked at', async () => {
  await using its = await desk();
  await writeFile(its.home.path('ws/big.pdf'), Buffer.alloc(17 << 20));
  const picture = await its.router.request('/ws/content?path=pic.PNG');
  expect([await picture.text(), picture.headers.get('content-type')]).toEqual(['png', 'image/png']);
  expect(picture.headers.get('content-security-policy')).toBe("sandbox; default-src 'none'");
  const note = await its.router.request('/ws/content?path=notes/a%20b.md');
  expect(note.headers.get('content-type')).toBe('application/octet-stream');
  expect(note.headers.get('content-disposition')).toBe("attachment; filename*=UTF-8''a%20b.md");
  expect(await its.call('GET', '/ws/content?path=big.pdf')).toEqual([413, { error: 'file_too_large' }]);
  expect(await its.call('GET', '/ws/content?path=big.pdf&metadata=1')).toMatchObject([200, { path: 'big.pdf', size: 17 << 20 }]);
  for (const path of [
    'ws/content?path=link.md',
    'ws/content?path=notes',
    'ws/content?path=../secret',
    'none/content?path=pic.PNG',
    'ws/content',
  ]) {
    expect(await its.call('GET', `/${path}`), path).toEqual([404, { error: 'file_not_found' }]);
  }
});
