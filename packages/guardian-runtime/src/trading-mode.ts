import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';

export const TRADING_MODES = ['lite', 'readonly', 'pro'] as const;
export type TradingMode = (typeof TRADING_MODES)[number];

export interface GuardianTradingMode {
  mode: TradingMode;
  source: 'env' | 'config' | 'auto';
  /** The environment fixes the mode for the life of the processes. */
  envLocked: boolean;
}

/** The names of lists of accounts that were set aside since they didn't open begin so. */
export const UNREADABLE_ACCOUNTS_PREFIX = 'accounts.json.sealed-unreadable-';

type Env = Record<string, string | undefined>;

export function parseTradingMode(value: unknown): TradingMode | undefined {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : undefined;
  return TRADING_MODES.find((mode) => mode === text);
}

const SWITCH_VARIABLES = ['BRIVORA_LITE_MODE', 'BRIVORA_UTA_DISABLED'] as const;
/** All that the environment may say of the mode. */
export const TRADING_MODE_VARIABLES = ['BRIVORA_TRADING_MODE', ...SWITCH_VARIABLES] as const;

/** Whether the environment has switched the trading account service off. */
export const isUTADisabled = (env: Env): boolean => SWITCH_VARIABLES.some((name) => /^(1|true|yes|on)$/i.test(env[name] ?? ''));

export const parseTradingModeEnv = (env: Env): TradingMode | undefined =>
  parseTradingMode(env['BRIVORA_TRADING_MODE']) ?? (isUTADisabled(env) ? 'lite' : undefined);

/** A misspelt word would count as none, and the owner's money would be open to orders. */
export function assertTradingMode({ BRIVORA_TRADING_MODE: word }: Env): void {
  if (!word?.trim() || parseTradingMode(word) !== undefined) return;
  const modes = 'lite (no trading), readonly (no orders) or pro';
  throw new Error(`[guardian] BRIVORA_TRADING_MODE is ${JSON.stringify(word)} — expected ${modes}`);
}

/** The environment wins over what the settings say, and that over the rule that accounts mean "pro". */
export function tradingModeOf(env: Env, chosen: TradingMode | undefined, hasAccounts: boolean): GuardianTradingMode {
  const forced = parseTradingModeEnv(env);
  if (forced !== undefined) return { mode: forced, source: 'env', envLocked: true };
  if (chosen !== undefined) return { mode: chosen, source: 'config', envLocked: false };
  return { mode: hasAccounts ? 'pro' : 'lite', source: 'auto', envLocked: false };
}

/** The mode that a supervisor starts a home's processes for. */
export async function resolveGuardianTradingMode(env: Env, home: string): Promise<GuardianTradingMode> {
  const settings = await loadJsonFile(join(home, 'data/config/trading.json')).catch(() => undefined); // the runtime tells
  return tradingModeOf(env, parseTradingMode(membersOf(settings)['mode']), await hasTradingAccounts(home));
}

/** Accounts whose list was set aside until its key is back count as well: the start that finds the key brings them back. */
export async function hasTradingAccounts(home: string): Promise<boolean> {
  const directory = join(home, 'data/config');
  if (hasAccount(await loadJsonFile(join(directory, 'accounts.json')).catch(() => undefined))) return true;
  const names = await readdir(directory).catch(() => []);
  return names.some((name) => name.startsWith(UNREADABLE_ACCOUNTS_PREFIX));
}

function hasAccount(list: unknown): boolean {
  if (Array.isArray(list)) return list.length > 0;
  // A sealed list is as long as its text, so an empty one shows without the key: it has the two bytes of "[]".
  return isRecord(list) && typeof list['data'] === 'string' && Buffer.from(list['data'], 'base64').length > 2;
}
