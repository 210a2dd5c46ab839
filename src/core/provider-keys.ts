// Market-data keys of the operating-system user: entered once, they serve every home. They are plain, since homes have different machine keys.
import { resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { exclusively, jsonText, loadJsonFile, readJsonOrSetAside } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { userDataHome, userSharedHome } from './paths.ts';

export type GlobalProviderKeys = Record<string, string>;

/** The process's own home shares the file with the user's other homes; a home given by name keeps to itself. */
const providerKeysPath = (home: string = userDataHome): string =>
  resolve(resolve(home) === resolve(userDataHome) ? userSharedHome : home, 'provider-keys.json');

const fileSchema = z
  .record(z.string(), z.unknown())
  .transform((keys): GlobalProviderKeys =>
    Object.fromEntries(Object.entries(keys).filter((entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '')),
  );

/** The user's keys by provider; none when the file is missing or cannot be used. */
export async function readGlobalProviderKeys(home?: string): Promise<GlobalProviderKeys> {
  try {
    return fileSchema.parse((await loadJsonFile(providerKeysPath(home))) ?? {});
  } catch {
    return {};
  }
}

/** Fills the keys that the market-data section lacks with the user's. Changes the given section. */
export async function applyGlobalProviderKeys<T extends { providerKeys: Record<string, string | undefined> }>(
  section: T,
  home?: string,
): Promise<T> {
  for (const [name, key] of Object.entries(await readGlobalProviderKeys(home))) {
    section.providerKeys[name] ||= key;
  }
  return section;
}

/** Takes over what the owner entered: a text is stored, an empty text removes the key, anything else leaves it. */
export function mirrorProviderKeysToGlobal(providerKeys: Record<string, string | undefined>, home?: string): Promise<void> {
  const path = providerKeysPath(home);
  return exclusively(path, `${path}.lock`, async () => {
    const keys = await readJsonOrSetAside(path, fileSchema, {}, (message) => console.warn(message));
    for (const [name, key] of Object.entries(providerKeys)) {
      if (key === '') delete keys[name];
      else if (key !== undefined && key.trim() !== '') keys[name] = key;
    }
    await writeFileAtomic(path, jsonText(keys), { mode: 0o600 });
  });
}
