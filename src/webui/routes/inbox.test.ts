import { symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { expect, test } from 'vitest';
import { Hono } from 'hono';
import { errorHandler } from '../../core/http-error.ts';
import { createInboxStore } from '../../core/inbox-store.ts';
import { createInboxRoutes } from './inbox.ts';

test('serves reports, their files as they are now, and whether they were read', async () => {
  await using home = await tempHome({ 'ws/chart.PNG': 'png', 'ws/notes/a.md': 'note', 'secret.md': 'secret' });
  await symlink(home.path('secret.md'), home.path('ws/link.md'));
  const inbox = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  const reports = createInboxRoutes(inbox, (id) => (id === 'w' ? home.path('ws') : undefined));
  const routes = new Hono().onError(errorHandler('web')).route('/', reports);
  const ask = async (path: string, method = 'GET', body?: string) => routes.request(path, { method, ...(body !== undefined && { body }) });
  const seed = async (body: unknown) => ask('/seed', 'POST', JSON.stringify(body));

  const body = '[[chart.PNG]] [[notes/a.md]] [[link.md]] [[missing/b.md]]';
  const { entry } = (await (await seed({ workspaceId: 'w', workspaceLabel: 5, body })).json()) as { entry: { id: string } };
  const { files } = (await (await ask(`/${entry.id}/files`)).json()) as { files: { path: string; available: boolean; href: string }[] };
  expect(files.map(({ path, available }) => [path, available])).toEqual([
    ['chart.PNG', true],
    ['notes/a.md', true],
    ['link.md', false],
    ['missing/b.md', false],
  ]);
  const fetched = await Promise.all(files.map(({ href }) => ask(href.replace('/api/inbox', ''))));
  expect(fetched.map(({ status }) => status)).toEqual([200, 200, 404, 404]);
  expect(fetched.slice(0, 2).map(({ headers }) => [headers.get('content-type'), headers.get('content-disposition')])).toEqual([
    ['image/png', "inline; filename*=UTF-8''chart.PNG"],
    ['application/octet-stream', "attachment; filename*=UTF-8''a.md"],
  ]);
  // Without an answer of its own, the browser would get a page of the interface.
  expect(await (await ask(`/${entry.id}/files/-1`)).json()).toEqual({ error: 'not_found' });

  expect(await (await ask(`/${entry.id}/read`, 'PUT')).json()).toMatchObject({ ok: true, readAt: expect.any(Number) as number });
  expect(await (await ask('/history?limit=0&workspaceId=w')).json()).toMatchObject({ entries: [{ readAt: expect.any(Number) as number }] });
  expect((await ask(`/${entry.id}`, 'DELETE')).status).toBe(204);
  expect((await ask(`/${entry.id}/read`, 'DELETE')).status).toBe(404);
  expect(
    await Promise.all(
      [ask('/seed', 'POST', '{'), seed({}), seed({ workspaceId: 'w', body: ' ' })].map(async (answer) => (await answer).json()),
    ),
  ).toEqual([{ error: 'invalid json' }, { error: 'workspaceId required' }, { error: 'non-empty body required' }]);
});

test('a report comes with the revisions of its files, except in brief', async () => {
  await using home = await tempHome();
  const inbox = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  const entry = await inbox.append({ workspaceId: 'w', body: 'long '.repeat(100), fileRevisions: { 'a.md': 'sha256:1' } });
  const routes = createInboxRoutes(inbox, () => undefined);
  const entries = async (query: string) => ((await (await routes.request(`/history${query}`)).json()) as { entries: unknown[] }).entries;
  expect(await entries('')).toEqual([entry]);
  const { fileRevisions: _, ...rest } = entry;
  expect(await entries('?brief=1')).toEqual([{ ...rest, body: `${entry.body.slice(0, 299)}…` }]);
});
