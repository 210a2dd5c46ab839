/*
 * Checks the entity and wikilink routes against Markdown files in a temporary home, and the
 * scanner behind them against a manual clock. The entities come from a real store, while the
 * registry is a plain object with one Workspace. The expected counts, labels and ids follow from
 * the files that each test writes.
 */
import { writeFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { Hono } from 'hono';
import { errorHandler } from '../../core/http-error.ts';
import { createEntityStore } from '../../core/entity-store.ts';
import { createBacklinks } from '../../workspaces/backlinks.ts';
import { createEntityRoutes, createWikilinkRoutes } from './entities.ts';

/**
 * Two of these eight files count for NVDA: notes/power.md, once despite its several links, and the
 * Issue buy-chips.md, although its link stands in a code fence. The READMEs, the skill, the
 * package folder, the nested Issue and the loose note under .nerith are passed over.
 */
const files = {
  'ws/notes/power.md': '[[NVDA]] [[ nvda ]] [[nvda|chip maker]] [[nv\nda]]',
  'ws/notes/README.md': '[[nvda]]',
  'ws/README.MD': '[[nvda]]',
  'ws/.claude/skills/a.md': '[[nvda]]',
  'ws/node_modules/a.md': '[[nvda]]',
  'ws/.nerith/issues/buy-chips.md': '```\n[[nvda]]\n```',
  'ws/.nerith/issues/old/b.md': '[[nvda]]',
  'ws/.nerith/notes.md': '[[nvda]]',
};
const registryOf = (dir: string) => ({ list: () => [{ id: 'w 1', tag: 'desk', dir, createdAt: '' }] });

test('shows tracked entities with the notes and Issues that mention them', async () => {
  await using home = await tempHome(files);
  const entities = createEntityStore({ home: home.root, log: recordedLogger().logger });
  await entities.upsert({ name: 'NVDA', description: 'chips', type: 'asset' });
  await entities.upsert({ name: 'power', description: 'grids', type: 'topic' });
  const routes = createEntityRoutes(entities, registryOf(home.path('ws')));
  const ask = async (path: string) => (await routes.request(path)).json();
  const links = [
    { workspaceId: 'w 1', workspaceTag: 'desk', path: '.nerith/issues/buy-chips.md', issueId: 'buy-chips' },
    { workspaceId: 'w 1', workspaceTag: 'desk', path: 'notes/power.md' },
  ];
  expect(await ask('/')).toMatchObject({
    entities: [
      { name: 'power', backlinkCount: 0 },
      { name: 'NVDA', backlinkCount: 2 },
    ],
  });
  // The leading space and the lower case still find NVDA, because names are compared by their link
  // key.
  expect(await ask('/%20nvda')).toEqual({
    entity: expect.objectContaining({ name: 'NVDA' }) as object,
    backlinks: expect.arrayContaining(links) as object,
  });
  const graph = (await ask('/relationships/graph')) as { nodes: { id: string; label: string }[]; edges: { id: string }[] };
  // 'power' stands twice, once for the topic and once for the note power.md; the prefixes keep
  // their node ids apart.
  expect(graph.nodes.map(({ label }) => label).toSorted()).toEqual(['NVDA', 'buy-chips', 'power', 'power']);
  expect(graph.edges.map(({ id }) => id)).toContain('artifact:w%201:notes%2Fpower.md->entity:nvda');

  const wikilinks = new Hono()
    .onError(errorHandler('web'))
    .route('/', createWikilinkRoutes(entities, { resolveIssuesByName: async (name) => [{ id: name }] }));
  expect(await (await wikilinks.request('/resolve?name=nvda')).json()).toMatchObject({
    entity: { name: 'NVDA' },
    issues: [{ id: 'nvda' }],
  });
  expect((await wikilinks.request('/resolve?name=%20')).status).toBe(400);
});

test('a graph with too many links shows some of every name, and says so', async () => {
  // All five notes link to NVDA, and only e links to power.
  const notes = ['a', 'b', 'c', 'd', 'e'].map((name) => [`ws/${name}.md`, name === 'e' ? '[[power]] [[NVDA]]' : '[[NVDA]]']);
  await using home = await tempHome(Object.fromEntries(notes) as Record<string, string>);
  const entities = createEntityStore({ home: home.root, log: recordedLogger().logger });
  for (const name of ['power', 'NVDA']) await entities.upsert({ name, description: name, type: 'topic' });
  const graphOf = async (maxEdges?: number) => {
    const routes = createEntityRoutes(entities, registryOf(home.path('ws')), maxEdges);
    const { edges, hasMore } = (await (await routes.request('/relationships/graph')).json()) as {
      edges: { target: string }[];
      hasMore?: true;
    };
    return [edges.map(({ target }) => target).toSorted(), hasMore];
  };
  // With counts 1 and 5 and room for 3, the first share is floor(3 / 2) = 1, so power keeps its
  // one link and 2 are left for NVDA. Five is more than 2, hence the true.
  expect(await graphOf(3)).toEqual([['entity:nvda', 'entity:nvda', 'entity:power'], true]);
  expect((await graphOf())[1]).toBeUndefined();
});

test('looks for new links now and then, and answers at once meanwhile', async () => {
  await using home = await tempHome({ 'ws/a.md': '[[x]]' });
  const clock = manualClock();
  const backlinks = createBacklinks(registryOf(home.path('ws')), { clock });
  expect((await backlinks(['x'])).of('x')).toHaveLength(1);
  await writeFile(home.path('ws/b.md'), '[[X]]');
  // One millisecond short of 30 seconds, the earlier scan still answers and the new file isn't
  // seen.
  await clock.advance(29_999);
  expect((await backlinks(['x'])).of('x')).toHaveLength(1);
  await clock.advance(1);
  // A new scan is due now, but this call still gets the old result; eventually() waits until the
  // new one is in.
  expect((await backlinks(['x'])).of('x')).toHaveLength(1);
  await eventually(async () => expect((await backlinks(['x'])).of('x')).toHaveLength(2));
  await writeFile(home.path('ws/c.md'), '[[new]]');
  // A name that wasn't asked for before doesn't have to wait for the interval: its link is in the
  // first answer.
  expect((await backlinks(['x', 'New'])).of('new')).toHaveLength(1);
});
