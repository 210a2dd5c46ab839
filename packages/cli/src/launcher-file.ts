// The JSON files in which the launcher keeps what concerns the whole machine.
import { errorMessage } from '@corvask/base/error-code.ts';
import { readText } from '@corvask/base/read-text.ts';
import { LauncherError } from './launcher-error.ts';

interface LauncherFile<T> {
  path: string;
  /** What the owner is told that it is. */
  name: string;
  /** Says itself what is wrong with a value. */
  parse: (value: unknown) => T;
  fault: (message: string, cause: unknown) => LauncherError;
}

/** Undefined when there is no such file. */
export async function readLauncherFile<T>({ path, name, parse, fault }: LauncherFile<T>): Promise<T | undefined> {
  const text = await readText(path).catch((error: unknown) => {
    throw fault(`Could not read ${name} at ${path}: ${errorMessage(error)}`, error);
  });
  if (text === undefined) return undefined;
  try {
    return parse(JSON.parse(text));
  } catch (error) {
    throw error instanceof LauncherError ? error : fault(`Invalid ${name} at ${path}: ${errorMessage(error)}`, error);
  }
}
