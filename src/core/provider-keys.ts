// Market-data keys of the operating-system user: entered once, they serve every home. They are plain, since homes have different machine keys.
import { resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { exclusively, jsonText } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import type { Roots } from './paths.ts';
import { readStored, ownerNoticeLog } from './stored-file.ts';

export type GlobalProviderKeys = Record<string, string>;

const providerKeysPath = (sharedHome: string): string => resolve(sharedHome, 'provider-keys.json');

const fileSchema = z
  .record(z.string(), z.unknown())
  .transform((keys): GlobalProviderKeys =>
    Object.fromEntries(Object.entries(keys).filter((entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '')),
  );

type Homes = Pick<Roots, 'home' | 'sharedHome'>;

/** The user's keys by provider; none when the file is missing or cannot be used, which the owner is told in the given home. */
export const readGlobalProviderKeys = async ({ home, sharedHome }: Homes): Promise<GlobalProviderKeys> =>
  (await readStored(providerKeysPath(sharedHome), (content) => fileSchema.parse(content), ownerNoticeLog(home))) ?? {};

/** Fills the keys that the market-data section lacks with the user's. Changes the given section. */
export async function applyGlobalProviderKeys<T extends { providerKeys: Record<string, string | undefined> }>(
  section: T,
  homes: Homes,
): Promise<T> {
  for (const [name, key] of Object.entries(await readGlobalProviderKeys(homes))) {
    section.providerKeys[name] ||= key;
  }
  return section;
}

/** Takes over what the owner entered: a text is stored, an empty text removes the key, anything else leaves it. */
export function mirrorProviderKeysToGlobal(providerKeys: Record<string, string | undefined>, homes: Homes): Promise<void> {
  const path = providerKeysPath(homes.sharedHome);
  return exclusively(path, `${path}.lock`, async () => {
    const keys = await readGlobalProviderKeys(homes);
    for (const [name, key] of Object.entries(providerKeys)) {
      if (key === '') delete keys[name];
      else if (key !== undefined && key.trim() !== '') keys[name] = key;
    }
    await writeFileAtomic(path, jsonText(keys), { mode: 0o600 });
  });
}
