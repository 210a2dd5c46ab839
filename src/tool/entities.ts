// How agents follow things across Sessions.
import { join } from 'node:path';
import * as z from 'zod';
import { entityTypes, type EntityStore, type TrackedEntity } from '../core/entity-store.ts';
import { shortName } from '../domain/market-data/symbol-search/plain-name.ts';
import { workspaceTool } from './workspace-tool.ts';

export const entityUpsertFactory = workspaceTool({
  name: 'entity_upsert',
  description: [
    "Create or update an entity in the user's durable tracked-index — the running watchlist of",
    'things worth following across sessions. Call this the moment you decide something deserves',
    "tracking: a ticker you're watching (`asset`) or a theme that groups several of them (`topic`).",
    '',
    'In the Markdown that you write, point to the entity with a wiki-style link: `[[name]]`. There is nothing else to do.',
    'The index collects every note that has the link, so the user can open the entity and see all files about it.',
    '',
    'Fields:',
    '- name: short, without spaces, in kebab case, and clear by itself: a bare ticker says nothing to most people. Put the kind',
    '  of instrument before the symbol of an asset ("stock-vst", "stock-ccj", "crypto-btc", "etf-smh"); for a topic take a short',
    '  phrase ("ai-data-center-power"). The name is both key and link target: keep it brief, and write it the same way each time.',
    '- description: one line with the full identity that the name leaves out, such as "Vistra, Texas independent power producer',
    '  driven by AI datacenter electricity demand" for "stock-vst".',
    '- type: "asset" is a tradable instrument, which has a ticker; "topic" is a theme that groups assets.',
    '',
    'Before creating, prefer reusing an existing name: call entity_search first so you write',
    '`[[stock-vst]]` consistently instead of fragmenting it (e.g. also inventing `[[vst]]`).',
  ].join('\n'),
  inputSchema: z.object({
    name: z
      .string()
      .min(1)
      .describe(
        'Self-describing, kebab, no spaces. The `[[name]]` link target. Asset = kind-prefixed symbol ("stock-vst", "crypto-btc"); topic = a phrase ("ai-data-center-power").',
      ),
    type: z.enum(entityTypes).describe('"asset" = a tradable instrument (name = its ticker); "topic" = a theme grouping assets.'),
    description: z
      .string()
      .min(1)
      .describe('One line: what this is, disambiguating the short name. e.g. "Vistra, Texas independent power producer".'),
  }),
  async execute(entity, { entityStore }) {
    const before = await entityStore.get(entity.name);
    const { name, description, createdAt } = await entityStore.upsert(entity);
    const replaced = before?.description === description ? undefined : before?.description;
    return { name, link: `[[${name}]]`, createdAt, ...(replaced !== undefined && { replaced }) };
  },
});

const MAX_NOTES = 10;

/** Those with the text, else those with all its words but such as "Holding": an entity is called by its symbol. */
async function findEntities(query: string, entityStore: Pick<EntityStore, 'search'>): Promise<TrackedEntity[]> {
  const found = await entityStore.search(query);
  const words = shortName(query).split(' ');
  if (found.length > 0 || words[0] === '') return found;
  const byWord = await Promise.all(words.map((word) => entityStore.search(word)));
  return (byWord[0] ?? []).filter(({ name }) => byWord.every((entities) => entities.some((entity) => entity.name === name)));
}

export const entitySearchFactory = workspaceTool({
  name: 'entity_search',
  description:
    "Search the user's tracked entities by name or description; notes are the files that link to them. Call this before creating a new entity, to reuse an existing name and avoid duplicates (write `[[stock-vst]]` consistently rather than also inventing `[[vst]]`). Pass an empty query to list everything currently tracked.",
  inputSchema: z.object({
    query: z.string().optional().describe('Text or words of the name and the description (case-insensitive). Empty or omitted = list all.'),
  }),
  async execute({ query = '' }, { entityStore, backlinksTo: notesOn, resolveWorkspace }) {
    const found = await findEntities(query, entityStore);
    const links = await notesOn(found.map(({ name }) => name));
    const entities = found.map(({ name, type, description }) => {
      const notes = links.of(name, MAX_NOTES).map(({ workspaceId, path }) => join(resolveWorkspace(workspaceId)?.dir ?? workspaceId, path));
      const more = links.count(name) - MAX_NOTES;
      return {
        name,
        type,
        description,
        ...(notes.length > 0 && { notes }),
        ...(more > 0 && { moreNotes: more }),
      };
    });
    const note = 'Nothing is tracked under that name. The desks may have written of it all the same, and the owner may hold it.';
    return { entities, ...(entities.length === 0 && query !== '' && { note }) };
  },
});
