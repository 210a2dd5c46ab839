// Files that are sealed whole. An unreadable one may still matter to its owner, so it stays as it is.
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { InvalidFileError, jsonText, loadJsonFile } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { isSealedEnvelope, seal, unseal, UnsealError } from './sealing.ts';

/** Only a missing file counts as `missing`. With `plain`, a file that is not sealed yet is taken too. */
export async function readSealedJson<S extends z.ZodType>(
  path: string,
  schema: S,
  missing: z.output<S>,
  { home, plain = false }: { home: string; plain?: boolean },
): Promise<z.output<S>> {
  try {
    const stored = await loadJsonFile(path);
    if (stored === undefined) return missing;
    if (!plain && !isSealedEnvelope(stored)) throw new UnsealError('it is not a sealed envelope');
    return schema.parse(isSealedEnvelope(stored) ? await unseal(stored, home) : stored);
  } catch (error) {
    const cause = error instanceof InvalidFileError ? error.cause : error;
    if (cause === error && !(error instanceof UnsealError || error instanceof z.ZodError)) throw error;
    throw new InvalidFileError(path, new Error(`${errorMessage(cause)}. Remove the file to start afresh`, { cause }));
  }
}

/** Only the owner of the machine's files may read what is written, and only with the machine's key. */
export const writeSealedJson = async (path: string, value: unknown, home: string): Promise<void> => {
  await writeFileAtomic(path, jsonText(await seal(value, home)), { mode: 0o600 });
};
