// What the owner has decided last, noted beside his settings: an older copy of those must not allow again what he has forbidden since.
import { resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { exclusively, readJson, writeJson } from '@corvask/base/json-file.ts';
import type * as z from 'zod';

/** One file of such decisions, by what they are about. */
export function banNote<T extends object>(name: string, schema: z.ZodType<T>) {
  const pathIn = (home: string) => resolve(home, 'data/state', name);
  /** None when the file is lost: then the settings count as they are. */
  const read = (home: string): Promise<Partial<T>> => readJson<z.ZodType<Partial<T>>>(pathIn(home), schema, {}).catch(() => ({}));
  return {
    read,
    /**
     * To be called before settings that forbid something are written: then no crash allows more. What `change` lacks stays as noted. Never
     * fails: the owner can decide while the disk is full.
     */
    async note(change: T, home: string): Promise<void> {
      const write = async () => {
        const bans = await read(home);
        const next = { ...bans, ...change };
        if (!isDeepStrictEqual(next, bans)) await writeJson(pathIn(home), next, { mode: 0o600 });
      };
      await exclusively(pathIn(home), undefined, write).catch(() => undefined);
    },
  };
}
