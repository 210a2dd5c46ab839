// What the owner has forbidden each account.
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import type { UTAConfig } from './accounts.ts';
import { banNote } from './ban-note.ts';
import { guardConfigSchema } from './config-sections.ts';

const bans = banNote(
  'account-bans.json',
  z.record(z.string(), z.object({ enabled: z.boolean(), readOnly: z.boolean(), guards: z.array(guardConfigSchema) })),
);

const decisionsOn = (accounts: readonly UTAConfig[]) =>
  Object.fromEntries(accounts.map(({ id, enabled, readOnly, guards }) => [id, { enabled, readOnly, guards }]));

/**
 * Notes what the owner forbids in a list of accounts, before it is written. Must not run twice at once. Accounts that the list
 * lacks keep what was noted.
 */
export const noteAccountBans = (accounts: readonly UTAConfig[], home: string): Promise<void> => bans.note(decisionsOn(accounts), home);

/** Notes what a list that was read forbids, for accounts of which nothing is noted yet. */
export const noteEarlierAccountBans = (accounts: readonly UTAConfig[], home: string): Promise<void> =>
  bans.noteEarlier(decisionsOn(accounts), home);

/**
 * The accounts as they count, the same list where nothing was forbidden since. One that lacks a limit sends no orders: which of two limits
 * is the owner's last word can't be told.
 */
export async function applyAccountBans(accounts: UTAConfig[], home: string): Promise<UTAConfig[]> {
  const decisions = new Map(Object.entries(await bans.read(home)));
  const inForce = accounts.map((account) => {
    const ban = decisions.get(account.id);
    if (ban === undefined) return account;
    const lacksLimit = ban.guards.some((guard) => !account.guards.some((own) => isDeepStrictEqual(own, guard)));
    return { ...account, enabled: account.enabled && ban.enabled, readOnly: account.readOnly || ban.readOnly || lacksLimit };
  });
  return isDeepStrictEqual(inForce, accounts) ? accounts : inForce;
}
