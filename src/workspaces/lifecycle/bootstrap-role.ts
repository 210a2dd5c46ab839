import { pathToFileURL } from 'node:url';
import { createGit } from '../git.ts';

export const BOOTSTRAP_FLAG = '--brivora-internal-bootstrap';
/** Where a script finds the git of the application; it takes the arguments and the directory. */
const GIT_NAME = '__BRIVORA_BOOTSTRAP_GIT_EXEC__';

/**
 * The runtime's own executable can run a template's bootstrap script instead of the runtime. Gives true when it did; the
 * script found its arguments where a script that was started directly has them.
 */
export async function runInternalBootstrapRole(argv: string[], env: NodeJS.ProcessEnv): Promise<boolean> {
  const at = argv.indexOf(BOOTSTRAP_FLAG);
  if (at < 0) return false;
  const [script, ...args] = argv.slice(at + 1);
  if (!script?.endsWith('.mjs')) throw new Error(`${BOOTSTRAP_FLAG} requires an .mjs script path`);
  argv.splice(1, argv.length, script, ...args);
  Reflect.set(globalThis, GIT_NAME, createGit({ env }).exec);
  try {
    await import(pathToFileURL(script).href);
  } finally {
    Reflect.deleteProperty(globalThis, GIT_NAME);
  }
  return true;
}
