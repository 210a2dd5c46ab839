import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { filledVariable } from '#src/core/runtime-profile.ts';

/** The home directory in which agent CLIs keep their own files. */
export const userHome = (env: NodeJS.ProcessEnv): string => filledVariable(env, 'HOME') ?? homedir();

/** An absolute path, with "~" at its beginning read as the home directory. */
export const expandHome = (path: string, env: NodeJS.ProcessEnv): string =>
  resolve(/^~(?=$|[/\\])/.test(path) ? join(userHome(env), path.slice(1)) : path);
