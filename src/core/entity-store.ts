// What the owner follows: instruments, and the topics that group them. Agents add to it and link to an entry by writing `[[name]]`.
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { readText, UnfitFileError } from '@corvask/base/read-text.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import * as z from 'zod';
import { MAX_ENTITIES, MAX_ENTITY_DESCRIPTION, MAX_ENTITY_NAME } from './size-limits.ts';
import type { StructuredLogger } from './logger.ts';
import { setAsideAndTell, notReadableText } from './stored-file.ts';

export const entityTypes = ['asset', 'topic'] as const;

const entitySchema = z.object({
  /** Without blanks. Names that differ only in the case of their letters are the same. */
  name: z.string(),
  /** One line that says what the short name stands for. */
  description: z.string(),
  type: z.enum(entityTypes),
  /** Epoch milliseconds; later changes leave it as it is. */
  createdAt: z.number(),
});
export type TrackedEntity = z.infer<typeof entitySchema>;

export type EntityStore = ReturnType<typeof createEntityStore>;

const entitiesPath = (home: string) => join(home, 'data', 'entities', 'entities.jsonl');
const keyOf = (name: string): string => name.trim().toLowerCase();

/**
 * The file is read at each use, so that the owner can edit it. Lines that are no entity are passed over, and stay: those that are damaged become
 * JSON with the next write, so that the owner is told of each once.
 */
export function createEntityStore({
  home,
  log,
  now = Date.now,
}: {
  home: string;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  now?: () => number;
}) {
  const path = entitiesPath(home);
  const writes = new WriteQueue();
  let toldDamaged = 0;

  /** One that the system does not let this user read may be fine: it counts as empty for who only looks. */
  async function readLines(unreadable: 'told' | 'thrown'): Promise<{ line: string; entity: TrackedEntity | undefined }[]> {
    const text = await readText(path).catch(async (error: unknown) => {
      if (error instanceof UnfitFileError) await setAsideAndTell(path, error, log);
      else if (unreadable === 'thrown') throw error;
      else log.tellOwner('entity_store.not_readable', notReadableText(path, error));
      return undefined;
    });
    const lines = (text ?? '').split('\n').flatMap(recordsIn);
    const read = lines.map((line) => ({ line, entity: parseEntity(line) }));
    const skipped = read.filter(({ entity }) => entity === undefined).length;
    if (skipped > 0) log.warn('entity_store.lines_skipped', { path, skipped });
    const damaged = lines.filter(isDamaged).length;
    // Where the file was cut, nobody knows how much came after it.
    if (damaged > toldDamaged)
      log.tellOwner('entity_store.damaged', `${path} is damaged: some of what you track is missing. A backup may have it.`);
    toldDamaged = damaged;
    return read;
  }
  const readAll = async () => (await readLines('told')).flatMap(({ entity }) => entity ?? []);

  const list = async (): Promise<TrackedEntity[]> => (await readAll()).toSorted((a, b) => b.createdAt - a.createdAt);

  return {
    /** The newest first. */
    list,

    async get(name: string): Promise<TrackedEntity | undefined> {
      return (await readAll()).find((entity) => keyOf(entity.name) === keyOf(name));
    },

    /** Those whose name or description has the text in it, the newest first; all of them for an empty one. */
    async search(query: string): Promise<TrackedEntity[]> {
      const text = keyOf(query);
      return (await list()).filter(({ name, description }) => [name, description].some((field) => field.toLowerCase().includes(text)));
    },

    /** Adds an entity, or gives the one of that name its new form. Throws a sentence for what cannot be stored. */
    async upsert(input: Omit<TrackedEntity, 'createdAt'>): Promise<TrackedEntity> {
      const { type } = input;
      const [name, description] = [input.name.trim(), input.description.trim()];
      assertStorable({ name, description });
      return writes.run(async () => {
        const lines = await readLines('thrown');
        const index = lines.findIndex(({ entity }) => entity !== undefined && keyOf(entity.name) === keyOf(name));
        if (index === -1 && lines.length >= MAX_ENTITIES) {
          throw new Error(`EntityStore.upsert: ${MAX_ENTITIES} are tracked already. The owner can remove lines from ${path}`);
        }
        const entity = { name, description, type, createdAt: lines[index]?.entity?.createdAt ?? now() };
        lines.splice(index === -1 ? lines.length : index, 1, { line: JSON.stringify(entity), entity });
        await writeFileAtomic(path, lines.map(({ line }) => `${isDamaged(line) ? JSON.stringify({ damaged: line }) : line}\n`).join(''));
        return entity;
      });
    },
  };
}

const isDamaged = (line: string): boolean => jsonValue(line) === undefined;

/** The records of a line: behind one that was cut, there may be the next. Only records begin like that, since quotes within a text are escaped. */
const recordsIn = (line: string): string[] =>
  (isDamaged(line) ? line.split(/(?=\{"name":)/) : [line]).filter((record) => record.trim() !== '');

const parseEntity = (line: string): TrackedEntity | undefined => entitySchema.safeParse(jsonValue(line)).data;

function assertStorable({ name, description }: Pick<TrackedEntity, 'name' | 'description'>): void {
  const problem =
    (name.length > MAX_ENTITY_NAME && `name has more than ${MAX_ENTITY_NAME} characters`) ||
    (description.length > MAX_ENTITY_DESCRIPTION &&
      `description has more than ${MAX_ENTITY_DESCRIPTION} characters: write a note instead`) ||
    (name === '' && 'name is required') ||
    (/\s/.test(name) && 'name must contain no spaces (kebab-case or ticker, e.g. "vst" or "ai-data-center-power")') ||
    (description === '' && 'description is required (it disambiguates the short name)');
  if (problem) throw new Error(`EntityStore.upsert: ${problem}`);
}
