/*
 * Serves tracked entities with the notes and Issues that link to them, as a list, as a graph and
 * one by one, and resolves single wikilinks. The first three list the entities and then look for
 * links to their names, through one scanner that they share. Link keys, not names as written,
 * decide the lookup by name and the node ids. The graph limits the links of each entity, so that
 * one popular name can't crowd out the others.
 */
import { Hono } from 'hono';
import { refusal } from '../../core/http-error.ts';
import type { EntityStore, TrackedEntity } from '../../core/entity-store.ts';
import { createBacklinks } from '../../workspaces/backlinks.ts';
import type { WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import { linkKey, type EntityBacklink } from '../../workspaces/link-scan.ts';

type Entities = Pick<EntityStore, 'list' | 'get'>;

const entityNodeId = ({ name }: TrackedEntity): string => `entity:${encodeURIComponent(linkKey(name))}`;
/**
 * Both parts are encoded, so a ':' inside them can't be taken for the separator: 'w 1' and
 * notes/power.md give artifact:w%201:notes%2Fpower.md.
 */
const artifactNodeId = ({ workspaceId, path }: EntityBacklink): string =>
  `artifact:${encodeURIComponent(workspaceId)}:${encodeURIComponent(path)}`;

/**
 * An Issue is labelled with its id, a note with its bare file name: notes/power.md becomes
 * 'power'.
 */
function artifactNode({ issueId, ...link }: EntityBacklink) {
  return {
    id: artifactNodeId(link),
    kind: 'artifact' as const,
    label: issueId ?? link.path.replace(/^.*\//, '').replace(/\.md$/, ''),
    artifactType: issueId === undefined ? ('note' as const) : ('issue' as const),
    ...link,
  };
}

/** A graph with more edges can't be read. */
const MAX_EDGES = 10_000;

/** The most that each may have, so that all together have no more than `total`. */
function fairShare(counts: readonly number[], total: number): number {
  // The smallest counts are served first, and what they leave over goes to the larger ones. With
  // counts 2, 10 and 4 and a total of 12, the shares are 4, 5 and 6; 2 and 4 fit, 10 doesn't, so
  // the result is 6, and 2 + 4 + 6 = 12.
  let left = total;
  for (const [index, count] of counts.toSorted((a, b) => a - b).entries()) {
    // Rounding down keeps the sum within the total: three counts of 5 with a total of 10 get 3
    // each. With more names than room the share can be 0.
    const share = Math.floor(left / (counts.length - index));
    if (count > share) return share;
    left -= count;
  }
  // Everything fits, so the limit is one that no count exceeds. An empty list ends here too.
  return total;
}

/** The assets and topics that agents keep track of, and the notes and Issues that mention them. */
export function createEntityRoutes(entities: Entities, registry: Pick<WorkspaceRegistry, 'list'>, maxEdges = MAX_EDGES) {
  const scanBacklinks = createBacklinks(registry);
  const listWithLinks = async () => {
    const listed = await entities.list();
    return { listed, links: await scanBacklinks(listed.map(({ name }) => name)) };
  };
  return new Hono()
    .get('/', async (c) => {
      const { listed, links } = await listWithLinks();
      return c.json({ entities: listed.map((entity) => ({ ...entity, backlinkCount: links.count(entity.name) })) });
    })
    .get('/relationships/graph', async (c) => {
      const { listed, links } = await listWithLinks();
      const entityNodes = listed.map((entity) => {
        const { name: label, type: entityType, description, createdAt } = entity;
        return { id: entityNodeId(entity), kind: 'entity' as const, label, entityType, description, createdAt };
      });
      // Keyed by node id, because a note that links to several entities has several edges but must
      // be one node.
      const artifacts = new Map<string, ReturnType<typeof artifactNode>>();
      const edges: { id: string; source: string; target: string }[] = [];
      const counts = listed.map(({ name }) => links.count(name));
      const maxLinks = fairShare(counts, maxEdges);
      for (const entity of listed) {
        const target = entityNodeId(entity);
        for (const link of links.of(entity.name, maxLinks)) {
          const source = artifactNodeId(link);
          artifacts.set(source, artifactNode(link));
          edges.push({ id: `${source}->${target}`, source, target });
        }
      }
      return c.json({
        nodes: [...entityNodes, ...artifacts.values()],
        edges,
        ...(counts.some((count) => count > maxLinks) && { hasMore: true }),
      });
    })
    .get('/:name', async (c) => {
      const { listed, links } = await listWithLinks();
      const entity = listed.find(({ name }) => linkKey(name) === linkKey(c.req.param('name')));
      if (entity === undefined) throw refusal(404, 'not_found');
      return c.json({ entity, backlinks: links.of(entity.name) });
    });
}

/** Finds the entity and the Issues that a name in double square brackets links to. */
export const createWikilinkRoutes = (entities: Entities, issues: { resolveIssuesByName(name: string): Promise<object[]> }) =>
  new Hono().get('/resolve', async (c) => {
    const name = c.req.query('name') ?? '';
    if (name.trim() === '') throw refusal(400, 'name_required');
    // The default turns an undefined entity into null, so that the key stays in the JSON.
    const [entity = null, named] = await Promise.all([entities.get(name), issues.resolveIssuesByName(name)]);
    return c.json({ name, entity, issues: named });
  });
