// A home notes where it lies, and a copy brings that note along: so it tells that it is one, and of which home.
import { join } from 'node:path';
import { canonicalPath } from './canonical-path.ts';
import { isCopied } from './directory-lock.ts';
import { isRecord } from './is-record.ts';
import { loadJsonFile, writeJson } from './json-file.ts';

const notePath = (home: string): string => join(home, 'data/state/home-place.json');

/** To be called once nothing in the home speaks of another one's processes any more. */
export const noteHomePlace = (home: string): Promise<void> => writeJson(notePath(home), { home: canonicalPath(home) }, { mode: 0o600 });

/** The home that this one was copied from and has not run since; undefined for one that was moved, or that nothing is known of. */
export async function originalHome(home: string): Promise<string | undefined> {
  const note = await loadJsonFile(notePath(home)).catch(() => undefined);
  const original = isRecord(note) && typeof note['home'] === 'string' ? note['home'] : undefined;
  return original !== undefined && isCopied(notePath(home), join(original, 'data/state')) ? original : undefined;
}
