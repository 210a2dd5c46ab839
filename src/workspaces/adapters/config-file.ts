// Configuration is small, but in its place can stand anything, above all in a workspace, where a cloned repository may have put
// it. Read in one go, since launches are composed without a pause.
import { followInsideNow } from '@corvask/base/inside-directory.ts';
import { readForeignText } from '@corvask/base/read-text.ts';
import { ifPossible } from '@corvask/base/error-code.ts';

export const MAX_CONFIG_BYTES = 1024 * 1024;

/** The text of a configuration file; undefined when there is none, or nothing that can be read. */
export const readConfig = (path: string): string | undefined => ifPossible(() => readForeignText(path, MAX_CONFIG_BYTES));

/** The same for a file of a workspace. One that a link leads out to does not count. */
export const readProjectConfig = (cwd: string, path: string): string | undefined =>
  ifPossible(() => readConfig(followInsideNow(cwd, path)));
