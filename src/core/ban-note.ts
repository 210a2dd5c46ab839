// What the owner has decided last, noted beside his settings: an older copy of those must not allow again what he has forbidden since.
import { resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { exclusively, readJson, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';

/**
 * One file of such decisions, by what they are about. There are two copies of it: a backup may replace the directory in which both the
 * settings and one of them are, or one may be damaged.
 */
export function banNote<T extends object>(name: string, schema: z.ZodType<T>) {
  const pathsIn = (home: string) => [resolve(home, 'data/state', name), resolve(home, 'state', name)] as const;
  const fileSchema = z.union([
    z.object({ revision: z.int(), decisions: schema }),
    schema.transform((decisions) => ({ revision: 0, decisions })), // of older releases
  ]);
  type Copy = { revision: number; decisions: Partial<T> };
  const none: Copy = { revision: -1, decisions: {} };

  const copiesIn = (home: string): Promise<Copy[]> =>
    Promise.all(pathsIn(home).map((path) => readJson<z.ZodType<Copy>>(path, fileSchema, none).catch(() => none)));
  const newestOf = (copies: readonly Copy[]): Copy => copies.reduce((newest, copy) => (copy.revision > newest.revision ? copy : newest));

  /** Never fails: the owner can decide while the disk is full. */
  async function updateNote(home: string, nextOf: (noted: Partial<T>) => Partial<T>): Promise<void> {
    const paths = pathsIn(home);
    const write = async () => {
      const copies = await copiesIn(home);
      const { revision, decisions } = newestOf(copies);
      const next = nextOf(decisions);
      const isNew = !isDeepStrictEqual(next, decisions);
      const file = { revision: isNew || revision < 0 ? revision + 1 : revision, decisions: next };
      const stale = paths.filter((_, index) => copies[index]!.revision < file.revision);
      await Promise.allSettled(stale.map((path) => writeJson(path, file, { mode: 0o600 })));
    };
    await exclusively(paths[0], `${paths[0]}.lock`, write).catch(write); // better without the lock than not at all
  }

  return {
    /** None when both copies are lost: then the settings count as they are. */
    read: async (home: string): Promise<Partial<T>> => newestOf(await copiesIn(home)).decisions,
    /** Whether anything was ever noted in this home, be it that there was nothing to note. */
    exists: async (home: string): Promise<boolean> => newestOf(await copiesIn(home)).revision >= 0,
    /** To be called before settings that forbid something are written: then no crash allows more. What `decisions` lacks stays as noted. */
    note: (decisions: T, home: string): Promise<void> => updateNote(home, (noted) => ({ ...noted, ...decisions })),
    /** Takes in what the settings say about anything of which there is no note yet: an earlier release has decided it. */
    async noteEarlier(decisions: T, home: string): Promise<void> {
      const { revision, decisions: noted } = newestOf(await copiesIn(home));
      if (revision >= 0 && Object.keys(decisions).every((subject) => Object.hasOwn(noted, subject))) return;
      await updateNote(home, (newest) => ({ ...decisions, ...newest }));
    },
  };
}
