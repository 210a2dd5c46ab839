import { pathToFileURL } from 'node:url';

const flag = '--brivora-internal-bootstrap';

/**
 * The runtime's own executable can run a template's bootstrap script instead of the runtime. Gives true when it did; the
 * script found its arguments where a script that was started directly has them.
 */
export async function runInternalBootstrapRole(argv: string[]): Promise<boolean> {
  const at = argv.indexOf(flag);
  if (at < 0) return false;
  const [script, ...args] = argv.slice(at + 1);
  if (!script?.endsWith('.mjs')) throw new Error(`${flag} requires an .mjs script path`);
  argv.splice(1, argv.length, script, ...args);
  await import(pathToFileURL(script).href);
  return true;
}
