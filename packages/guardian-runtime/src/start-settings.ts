// What the owner has set for a start by the environment, kept for one that is only a restart: after an update from another
// computer, a system that asked for a login or sent no orders must not come back without that.
import { join } from 'node:path';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';

type Env = Record<string, string | undefined>;

const names = [
  'BRIVORA_TRADING_MODE',
  'BRIVORA_TRUSTED_PROXIES',
  'BRIVORA_BIND_HOST',
  'BRIVORA_PUBLIC_URL',
  'BRIVORA_CSRF_TRUSTED_ORIGINS',
  'BRIVORA_BROKER_PACK_CATALOG_URL',
] as const;

const settingsPath = (home: string): string => join(home, 'state/start-settings.json');
const storedSchema = z.partialRecord(z.enum(names), z.string());

export const rememberStartSettings = (home: string, env: Env): Promise<void> =>
  writeJson(settingsPath(home), Object.fromEntries(names.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]]))), {
    mode: 0o600,
  });

/** Those of the last start; none where nothing is known of it. */
export async function lastStartSettings(home: string): Promise<Env> {
  const { data } = storedSchema.safeParse(await loadJsonFile(settingsPath(home)).catch(() => undefined));
  return data ?? {};
}
