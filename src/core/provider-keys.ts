// Market-data keys of the operating-system user: entered once, they serve every home. They are plain, since homes have different machine keys.
import { resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { exclusively, jsonText, loadJsonFile, readJsonOrSetAside } from '@corvask/base/json-file.ts';
import * as z from 'zod';

export type GlobalProviderKeys = Record<string, string>;

const providerKeysPath = (sharedHome: string): string => resolve(sharedHome, 'provider-keys.json');

const fileSchema = z
  .record(z.string(), z.unknown())
  .transform((keys): GlobalProviderKeys =>
    Object.fromEntries(Object.entries(keys).filter((entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '')),
  );

/** The user's keys by provider; none when the file is missing or cannot be used. */
export async function readGlobalProviderKeys(sharedHome: string): Promise<GlobalProviderKeys> {
  try {
    return fileSchema.parse((await loadJsonFile(providerKeysPath(sharedHome))) ?? {});
  } catch {
    return {};
  }
}

/** Fills the keys that the market-data section lacks with the user's. Changes the given section. */
export async function applyGlobalProviderKeys<T extends { providerKeys: Record<string, string | undefined> }>(
  section: T,
  sharedHome: string,
): Promise<T> {
  for (const [name, key] of Object.entries(await readGlobalProviderKeys(sharedHome))) {
    section.providerKeys[name] ||= key;
  }
  return section;
}

/** Takes over what the owner entered: a text is stored, an empty text removes the key, anything else leaves it. */
export function mirrorProviderKeysToGlobal(providerKeys: Record<string, string | undefined>, sharedHome: string): Promise<void> {
  const path = providerKeysPath(sharedHome);
  return exclusively(path, `${path}.lock`, async () => {
    const keys = await readJsonOrSetAside(path, fileSchema, {}, (message) => console.warn(message));
    for (const [name, key] of Object.entries(providerKeys)) {
      if (key === '') delete keys[name];
      else if (key !== undefined && key.trim() !== '') keys[name] = key;
    }
    await writeFileAtomic(path, jsonText(keys), { mode: 0o600 });
  });
}
