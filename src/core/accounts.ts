// The owner's broker accounts: one sealed list that the runtime and the trading service both read, repair and change.
import { readdir, rm } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { setAside } from '@corvask/base/atomic-file.ts';
import { withDirectoryLock } from '@corvask/base/directory-lock.ts';
import { diskReserve } from '@corvask/base/disk-reserve.ts';
import { InvalidFileError, loadJsonFile } from '@corvask/base/json-file.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import { UNREADABLE_ACCOUNTS_PREFIX } from '@corvask/guardian-runtime/trading-mode.ts';
import * as z from 'zod';
import { guardConfigSchema } from './config-sections.ts';
import { isLegacyUTA, migrateLegacyUTA } from './legacy-accounts.ts';
import { noteAllowed, noteFirstAllowed, type Permissions } from './permission-record.ts';
import { readStored, ownerNoticeLog } from './stored-file.ts';
import { writeSealedJson } from './sealed-file.ts';
import { isSealedEnvelope, SEALED_UNREADABLE, unseal, UnsealError } from './sealing.ts';

/** One broker account. `presetConfig` holds what the owner filled in for the preset, its keys among them. */
export const utaConfigSchema = z
  .object({
    id: z.string(),
    label: z.string().optional(),
    presetId: z.string(),
    enabled: z.boolean().default(true),
    guards: z.array(guardConfigSchema).prefault([]),
    presetConfig: z.record(z.string(), z.unknown()).prefault({}),
    /** A throwaway account: gone, with its trading data, at the next start of the trading service. */
    ephemeral: z.boolean().optional(),
    /** Public data only: no balances, no positions, no orders. */
    keyless: z.boolean().default(false),
    readOnly: z.boolean().default(false),
    /** Whether the account serves as a source of market data. */
    asVendor: z.boolean().default(true),
    editable: z.boolean().default(true),
  })
  .refine(({ ephemeral, presetId }) => ephemeral !== true || presetId === 'mock-simulator', {
    path: ['ephemeral'],
    message: 'ephemeral: true is only allowed on mock-simulator UTAs (would destroy real broker history at next boot)',
  });
export type UTAConfig = z.infer<typeof utaConfigSchema>;

export const utasFileSchema = z.array(utaConfigSchema);

const listPath = (home: string): string => resolve(home, 'data/config/accounts.json');

/** Runs `task` while no other process reads or changes the home's list, also on a full disk. Must not be nested. */
const withListLock = <T>(home: string, task: () => Promise<T>): Promise<T> =>
  inFileQueue(listPath(home), () => diskReserve(home).use(() => withDirectoryLock(resolve(home, 'data/state/accounts.lock'), task)));

/** The lists that did not open with the machine key of their time, the newest first. */
export async function accountListsSetAside(home: string): Promise<string[]> {
  const path = listPath(home);
  const names = await readdir(dirname(path)).catch(() => []);
  const kept = names.filter((name) => name.startsWith(UNREADABLE_ACCOUNTS_PREFIX));
  return kept
    .toSorted()
    .toReversed()
    .map((name) => resolve(path, '..', name));
}

/**
 * All accounts. The first read creates the list, seals a plain one and converts records of older releases. A list that no
 * longer opens is set aside and an empty one takes its place, until the key is back; one that opens but is invalid throws and stays.
 */
export async function readUTAsConfig(home: string): Promise<UTAConfig[]> {
  try {
    const stored = await loadJsonFile(listPath(home));
    if (isSealedEnvelope(stored)) {
      const content = await unseal(stored, home);
      const isReady = !hasLegacy(content) && (!isEmpty(content) || (await accountListsSetAside(home)).length === 0);
      const accounts = isReady ? parseAccounts(content, home) : undefined;
      if (accounts !== undefined && (await asAllowed(accounts, home)) === accounts) return accounts;
    }
  } catch (error) {
    if (!(error instanceof UnsealError || error instanceof InvalidFileError)) throw error;
  }
  return withListLock(home, () => readAndRepair(home));
}

/**
 * Changes the list as one step, so that no other change is lost; `change` gives the new list, or undefined to leave it.
 * Gives the stored list. An invalid one throws the `ZodError` and writes nothing.
 */
export function writeUTAsConfig(
  change: (accounts: UTAConfig[]) => Promise<UTAConfig[] | undefined> | UTAConfig[] | undefined,
  home: string,
): Promise<UTAConfig[]> {
  return withListLock(home, async () => {
    const current = await readAndRepair(home);
    const next = await change(current);
    if (next === undefined) return current;
    const accounts = utasFileSchema.parse(next);
    // An older copy of the list may bring removed accounts back: then they rest until the owner switches them on.
    const removed = permissionsOf(current.map((account) => ({ ...account, enabled: false })));
    await noteAllowed({ ...removed, ...permissionsOf(accounts) }, home);
    const stored = await store(accounts, home);
    const isFreed = accounts.some((account) => mayTrade(account) && current.some((other) => other.id === account.id && !mayTrade(other)));
    if (isFreed) await ownerNotices(home).withdraw((text) => text.startsWith(allowsForbiddenText(home)));
    return stored;
  });
}

/** Removes an account's trading data; a name that is no single directory under data/trading removes nothing. */
export async function wipeUTATradingData(id: string, home: string): Promise<void> {
  const root = resolve(home, 'data/trading');
  const directory = resolve(root, id);
  if (dirname(directory) !== root || basename(directory) !== id) return;
  await rm(directory, { recursive: true, force: true });
}

/** Drops the throwaway accounts of a list just read, with their trading data. Gives the accounts that remain. */
export async function purgeEphemeralUTAs(accounts: UTAConfig[], home: string): Promise<UTAConfig[]> {
  const doomed = accounts.filter(({ ephemeral }) => ephemeral === true);
  if (doomed.length === 0) return accounts;
  for (const { id, label } of doomed) {
    console.log(`startup: purging ephemeral UTA ${id}${label === undefined ? '' : ` (${label})`}`);
    await wipeUTATradingData(id, home);
  }
  const ids = new Set(doomed.map(({ id }) => id));
  return writeUTAsConfig((current) => current.filter(({ id, ephemeral }) => ephemeral !== true || !ids.has(id)), home);
}

const subjectOf = (id: string): string => `account ${id}`;

/** Orders are allowed with these limits: which of two is the owner's last word can't be told. */
const ordersWith = (guards: UTAConfig['guards']): string => `orders ${JSON.stringify(guards)}`;

const permissionsOf = (accounts: readonly UTAConfig[]): Permissions =>
  Object.fromEntries(
    accounts.map(({ id, enabled, readOnly, guards }) => [
      subjectOf(id),
      [...(enabled ? ['use'] : []), ...(readOnly ? [] : [ordersWith(guards)])],
    ]),
  );

/** The accounts as they count, the same list where it allows nothing that was forbidden since. */
async function asAllowed(accounts: UTAConfig[], home: string): Promise<UTAConfig[]> {
  const noted = await noteFirstAllowed(permissionsOf(accounts), home);
  const inForce = accounts.map((account) => {
    const allowed = noted[subjectOf(account.id)] ?? [];
    return {
      ...account,
      enabled: account.enabled && allowed.includes('use'),
      readOnly: account.readOnly || !allowed.includes(ordersWith(account.guards)),
    };
  });
  return isDeepStrictEqual(inForce, accounts) ? accounts : inForce;
}

const mayTrade = ({ enabled, readOnly }: UTAConfig): boolean => enabled && !readOnly;

async function readAndRepair(home: string): Promise<UTAConfig[]> {
  const path = listPath(home);
  const stored = await readStored(path, (content) => content, ownerNoticeLog(home), 'thrown');
  if (stored === undefined) return (await reopenSetAsideList(home)) ?? store([], home);
  const sealed = isSealedEnvelope(stored);
  let content: unknown = stored;
  if (sealed) {
    try {
      content = await unseal(stored, home);
    } catch (error) {
      if (!(error instanceof UnsealError)) throw error;
      console.error(`accounts.json could not be unsealed: ${error.message}`);
      // No account is two characters long.
      if (Buffer.from(stored.data, 'base64').length > 2) {
        const kept = await setAside(path, SEALED_UNREADABLE);
        console.error(
          `The file was preserved at ${kept}. Its accounts come back with their sealing.key; without it, re-enter broker credentials in Settings → Trading.`,
        );
      }
      return (await reopenSetAsideList(home)) ?? store([], home);
    }
  }
  const back = isEmpty(content) ? await reopenSetAsideList(home) : undefined;
  if (back !== undefined) return back;
  if (hasLegacy(content)) return convertLegacyAccounts(content, home);
  const accounts = parseAccounts(content, home);
  const inForce = await asAllowed(accounts, home);
  if (inForce !== accounts) tellOlderAccounts(accounts, inForce, home);
  return !sealed || inForce !== accounts ? store(inForce, home) : accounts;
}

const allowsForbiddenText = (home: string): string => `${listPath(home)} allows what you have forbidden since`;

function tellOlderAccounts(accounts: UTAConfig[], inForce: UTAConfig[], home: string): void {
  const names = inForce.flatMap(({ id, label = id }, index) => (isDeepStrictEqual(accounts[index], inForce[index]) ? [] : [label]));
  const message = `${allowsForbiddenText(home)}: it is an older copy, or was changed by hand or by an earlier release. Accounts that you have added since may be missing. No orders go out from ${names.join(', ')} until you look at the limits in the settings of these accounts, and allow orders there again.`;
  ownerNoticeLog(home).tellOwner('accounts.list_older', message);
}

/** The accounts of the newest list set aside that opens again, for a home whose current list is empty. */
async function reopenSetAsideList(home: string): Promise<UTAConfig[] | undefined> {
  for (const path of await accountListsSetAside(home)) {
    const content = await loadJsonFile(path)
      .then((stored) => (isSealedEnvelope(stored) ? unseal(stored, home) : undefined))
      .catch(() => undefined);
    if (!hasLegacy(content) && !utasFileSchema.safeParse(content).success) continue;
    const accounts = hasLegacy(content) ? await convertLegacyAccounts(content, home) : await store(parseAccounts(content, home), home);
    await rm(path);
    return accounts;
  }
  return undefined;
}

const isEmpty = (content: unknown): boolean => Array.isArray(content) && content.length === 0;

const hasLegacy = (content: unknown): content is unknown[] => Array.isArray(content) && content.some(isLegacyUTA);

async function convertLegacyAccounts(content: unknown[], home: string): Promise<UTAConfig[]> {
  const backup = `${listPath(home)}.backup-pre-preset`;
  await writeSealedJson(backup, content, home);
  const skipped: string[] = [];
  let converted = 0;
  const accounts = content.flatMap((record) => {
    if (!isLegacyUTA(record)) return [record];
    const account = migrateLegacyUTA(record);
    if (account === undefined) {
      skipped.push(typeof record['id'] === 'string' ? record['id'] : '<unknown>');
      return [];
    }
    converted += 1;
    return [account];
  });
  const rest = skipped.length === 0 ? '' : ` Skipped (unknown engine, recreate manually): ${skipped.join(', ')}.`;
  console.warn(`accounts.json: migrated ${converted} legacy record(s) to preset shape (backup: ${backup}).${rest}`);
  return store(parseAccounts(accounts, home), home);
}

function parseAccounts(content: unknown, home: string): UTAConfig[] {
  const accounts = utasFileSchema.safeParse(content);
  if (!accounts.success) throw new InvalidFileError(listPath(home), accounts.error);
  return accounts.data;
}

async function store(accounts: UTAConfig[], home: string): Promise<UTAConfig[]> {
  await writeSealedJson(listPath(home), accounts, home);
  return accounts;
}
