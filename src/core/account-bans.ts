// What the owner has forbidden each account, noted beside their list: an older copy of the list must not allow it again.
import { resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import type { UTAConfig } from './accounts.ts';
import { guardConfigSchema } from './config-sections.ts';

const schema = z.record(z.string(), z.object({ enabled: z.boolean(), readOnly: z.boolean(), guards: z.array(guardConfigSchema) }));

const bansPath = (home: string): string => resolve(home, 'data/state/account-bans.json');

/** None when the file is lost: then the list counts as it is. */
const readBans = (home: string): Promise<z.infer<typeof schema>> => readJson(bansPath(home), schema, {}).catch(() => ({}));

/** To be called before the list is written, and alone: then no crash allows more. Accounts that the list lacks keep what was noted. */
export async function noteAccountBans(accounts: readonly UTAConfig[], home: string): Promise<void> {
  const bans = await readBans(home);
  const current = accounts.map(({ id, enabled, readOnly, guards }) => [id, { enabled, readOnly, guards }] as const);
  const next = { ...bans, ...Object.fromEntries(current) };
  if (isDeepStrictEqual(next, bans)) return;
  await writeJson(bansPath(home), next, { mode: 0o600 }).catch(() => undefined); // a full disk keeps nobody from a decision
}

/**
 * The accounts as they count, the same list where nothing was forbidden since. One that lacks a limit sends no orders: which of two limits
 * is the owner's last word can't be told.
 */
export async function accountsInForce(accounts: UTAConfig[], home: string): Promise<UTAConfig[]> {
  const bans = new Map(Object.entries(await readBans(home)));
  const inForce = accounts.map((account) => {
    const ban = bans.get(account.id);
    if (ban === undefined) return account;
    const lacksLimit = ban.guards.some((guard) => !account.guards.some((own) => isDeepStrictEqual(own, guard)));
    return { ...account, enabled: account.enabled && ban.enabled, readOnly: account.readOnly || ban.readOnly || lacksLimit };
  });
  return isDeepStrictEqual(inForce, accounts) ? accounts : inForce;
}
