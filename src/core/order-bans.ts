// What the owner has forbidden about orders, noted beside his settings: an older copy of those must not allow it again.
import { resolve } from 'node:path';
import { readJson, updateJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import type { ConfigSections } from './config-sections.ts';
import { updateSection } from './section-file.ts';
import { withoutLog } from './stored-file.ts';

const schema = z.object({
  /** When the owner has forbidden all orders, as long as that is so. */
  orders: z.string().optional(),
  /** When agents were last forbidden to send orders unasked. */
  agents: z.string().optional(),
});

const bansPath = (home: string): string => resolve(home, 'data/state/order-bans.json');

/** None when the file is lost: then the settings count as they are. */
export const readOrderBans = (home: string): Promise<z.infer<typeof schema>> => readJson(bansPath(home), schema, {}).catch(() => ({}));

/** Never fails: the owner can decide while the disk is full. */
export async function noteOrderBans(change: z.infer<typeof schema>, home: string): Promise<void> {
  await updateJson(bansPath(home), schema.catch({}), {}, (bans) => ({ ...bans, ...change }), { mode: 0o600 }).catch(() => undefined);
}

export const forbidsOrders = ({ mode }: Pick<ConfigSections['trading'], 'mode'>): boolean => mode === 'readonly' || mode === 'lite';

/** The trading section as it counts. One that allows what the owner has forbidden since is an older copy. */
export async function tradingInForce(stored: ConfigSections['trading'], home: string): Promise<ConfigSections['trading']> {
  if (forbidsOrders(stored) || (await readOrderBans(home)).orders === undefined) return stored;
  const message = `You have forbidden all orders, and data/config/trading.json allows them: it is an older copy, or was changed by hand. None go out until you choose a trading mode in the settings.`;
  withoutLog(home).tellOwner('config.trading_older', message);
  return updateSection('trading', (current) => ({ ...current, mode: 'readonly' }), home);
}
