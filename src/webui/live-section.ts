import { ZodError } from 'zod';
import type { Context } from 'hono';
import { loadConfig, writeConfigSection } from '../core/config.ts';
import type { ConfigSections, SectionName } from '../core/config-sections.ts';
import { HttpError, readJson } from '../core/http-error.ts';
import type { Roots } from '../core/paths.ts';
import { readSection } from '../core/section-file.ts';

export interface LiveConfig {
  /** The live configuration, which follows every section that is written. */
  config: ConfigSections;
  roots: Omit<Roots, 'appHome'>;
  env: NodeJS.ProcessEnv;
}

/** Stores a section of the settings from a request, and applies it at once. Gives it with its keys in the clear. */
export async function storeSection<N extends SectionName>(
  c: Context,
  name: N,
  { config, roots, env }: LiveConfig,
): Promise<ConfigSections[N]> {
  const written = await writeConfigSection(name, await readJson(c), roots).catch((error: unknown) => {
    throw error instanceof ZodError ? new HttpError(400, 'Validation failed', { details: error.issues }) : error;
  });
  // Loads take turns, so an earlier one never brings back what a later write has replaced. While the file of another section
  // cannot be used, that one stays as it is in force, and this one counts all the same.
  Object.assign(config, await loadConfig(roots, env, readSection).catch(() => ({ [name]: written })));
  return written;
}
