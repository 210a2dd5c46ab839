import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** What a page's window runs before the page's own scripts: as it was made beside this code, or else its source. */
export function preloadScript(name: 'bridge' | 'companion-bridge'): string {
  const built = join(import.meta.dirname, `${name}.cjs`);
  return existsSync(built) ? built : join(import.meta.dirname, `${name}.ts`);
}
