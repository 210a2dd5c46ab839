// Files that are sealed whole.
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { isSealedEnvelope, seal, unseal, UnsealError } from './sealing.ts';

/** For `readStored`: what a sealed file holds. */
export async function unsealContent(stored: unknown, home: string): Promise<unknown> {
  if (!isSealedEnvelope(stored)) throw new UnsealError('it is not a sealed envelope');
  return unseal(stored, home);
}

/** Only the owner of the machine's files may read what is written, and only with the machine's key. */
export const writeSealedJson = async (path: string, value: unknown, home: string): Promise<void> => {
  await writeFileAtomic(path, jsonText(await seal(value, home)), { mode: 0o600 });
};
