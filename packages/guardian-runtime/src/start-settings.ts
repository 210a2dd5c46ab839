// What the owner has set for a start by the environment, kept for one that is only a restart: after an update from another
// computer, a system that asked for a login or sent no orders must not come back without that.
import { join } from 'node:path';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { TRADING_MODE_VARIABLES } from './trading-mode.ts';

type Env = Record<string, string | undefined>;

const names = [
  ...TRADING_MODE_VARIABLES,
  'BRIVORA_EXTRA_AGENT_PATH',
  'BRIVORA_TRUSTED_PROXIES',
  'BRIVORA_BIND_HOST',
  'BRIVORA_PUBLIC_URL',
  'BRIVORA_CSRF_TRUSTED_ORIGINS',
  'BRIVORA_BROKER_PACK_CATALOG_URL',
] as const;

/** Without them, a system behind a proxy would reach no broker. */
const proxyNames = ['HTTPS_PROXY', 'HTTP_PROXY', 'ALL_PROXY', 'NO_PROXY'].flatMap((name) => [name, name.toLowerCase()]);
const hasLogin = (value: string): boolean => value.includes('@');

const settingsPath = (home: string): string => join(home, 'state/start-settings.json');
/** A newer release may have kept more: what is known here still counts. */
const storedSchema = z.object(Object.fromEntries([...names, ...proxyNames].map((name) => [name, z.string().exactOptional()])));

export const rememberStartSettings = (home: string, env: Env): Promise<void> => {
  const settings = [...names, ...proxyNames].filter(
    (name) => env[name] !== undefined && !(proxyNames.includes(name) && hasLogin(env[name])),
  );
  return writeJson(settingsPath(home), Object.fromEntries(settings.map((name) => [name, env[name]])), { mode: 0o600 });
};

/** Those of the last start; none where nothing is known of it. */
export async function lastStartSettings(home: string): Promise<Env> {
  const { data } = storedSchema.safeParse(await loadJsonFile(settingsPath(home)).catch(() => undefined));
  return data ?? {};
}
