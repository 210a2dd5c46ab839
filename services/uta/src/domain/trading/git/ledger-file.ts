import { join, resolve } from 'node:path';
import { setAside } from '@corvask/base/atomic-file.ts';
import { diskReserve } from '@corvask/base/disk-reserve.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import { fileStamp } from '@corvask/base/own-file.ts';
import type { GitExportState } from '@corvask/uta-protocol/ledger.ts';
import { accountDir } from '#src/core/account-dir.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { LedgerText, NoLedgerError, readLedger, type StoredLedger } from './ledger-text.ts';
import { LedgerWriter } from './ledger-writer.ts';
import { readJournal, type PushJournal } from './push-journal.ts';

/** Where the ledgers of three accounts lay before every account had a directory of its own. Only read. */
const LEGACY_GIT_PATHS: Record<string, string> = {
  'bybit-main': 'crypto-trading/commit.json',
  'alpaca-paper': 'securities-trading/commit.json',
  'alpaca-live': 'securities-trading/commit.json',
};

export interface LedgerFile {
  path: string;
  /** For `TradingGit.restore`; absent when nothing was ever stored. */
  savedState: GitExportState | undefined;
  onCommit: (state: GitExportState) => Promise<void>;
  journal: PushJournal;
}

/** The account has a past, but its ledger is not there, or not there yet. */
export class MissingLedgerError extends Error {
  override name = 'MissingLedgerError';
  constructor(path: string) {
    super(
      `Its ledger is missing: ${path}. Put it back, and the account goes on within half a minute. To begin an empty one instead, press Reconnect.`,
    );
  }
}

/** The one writer of each ledger file that is open, by its path. */
const writers = new Map<string, LedgerWriter>();

/**
 * Takes over an account's ledger file. The writer that had it open before writes what it still holds, and can write no more.
 * What a crash left in the journal is part of the state given here, and is never sent again.
 */
export async function openLedgerFile(
  accountId: string,
  home: string,
  {
    warn = console.warn,
    onReplaced = () => undefined,
    knownHead = null,
  }: {
    warn?: (message: string) => void;
    /** The account must stop: it would go on beside the ledger that is there now. */
    onReplaced?: (reason: string) => void;
    /** The newest commit that the account is known to have had. Without any trace of it, no empty ledger begins. */
    knownHead?: string | null;
  } = {},
): Promise<LedgerFile> {
  const path = join(accountDir(accountId, home), 'commit.json');
  return inQueue(`open ${path}`, async () => {
    await writers.get(path)?.close();
    const journalPath = `${path}.journal`;
    const stamp = fileStamp(path);
    const { state: stored, text } = await loadGitState(accountId, path, home, warn);
    const tell = (message: string) => warn(`UTA[${accountId}]: ${message}`);
    const { journalledCommits, unfinishedCommits, isForeign, isGapped } = await readJournal(journalPath, stored?.commits ?? []);
    if (isForeign) tell(`${journalPath} belongs to another ledger, and was kept as ${await setAside(journalPath, 'other')}`);
    if (isGapped) tell('commits are missing from the ledger before those that the journal goes on with');
    if (stored === undefined && knownHead !== null && (isGapped || journalledCommits.length === 0)) throw new MissingLedgerError(path);
    const recovered = [...journalledCommits, ...unfinishedCommits];
    const hasKnownHead = [...(stored?.commits ?? []), ...recovered].some(({ hash }) => hash === knownHead);
    if (hasKnownHead && stored !== undefined && !isGapped) {
      await ownerNotices(home).withdraw((notice) => notice.includes(path)); // the owner has put it back
    } else if (!hasKnownHead && knownHead !== null) {
      const message = `The ledger of ${accountId} lacks its newest commits: ${path} is an older copy, or was damaged. The account goes on, but its history has a gap. A backup may have a newer file: put it in this one's place, and press Reconnect.`;
      tell(message);
      await ownerNotices(home).tell(message);
    }
    const writer = new LedgerWriter({
      path,
      journalPath,
      text,
      storedCommits: stored?.commits ?? [],
      stamp,
      journalledCommits,
      reserve: diskReserve(home),
      warn: tell,
      onReplaced,
      onEnd: () => writers.delete(path),
    });
    let savedState = stored;
    const head = recovered.at(-1)?.hash;
    if (head !== undefined) {
      savedState = { commits: [...(stored?.commits ?? []), ...recovered], head };
      tell(`${recovered.length} commit(s) were completed from the push journal`);
      // The journal would tell the same again, so a full disk is no reason to keep the owner from the account.
      await writer.write(savedState).catch((error: unknown) => tell(errorMessage(error)));
    }
    writers.set(path, writer);
    return { path, savedState, onCommit: (state) => writer.write(state), journal: writer };
  });
}

/** What says nothing about the file itself: it may be readable in a moment. */
const passingErrors = new Set(['EACCES', 'EPERM', 'EMFILE', 'ENFILE', 'ENOMEM', 'EAGAIN', 'EBUSY', 'EIO', 'ETIMEDOUT', 'ESTALE']);

/** Only a missing file is an empty ledger: one that cannot be read is kept under another name, or the account must not start. */
async function loadGitState(accountId: string, path: string, home: string, warn: (message: string) => void): Promise<StoredLedger> {
  try {
    return await readLedger(path);
  } catch (error) {
    const code = errorCode(error);
    if (error instanceof NoLedgerError || passingErrors.has(code ?? '')) throw error;
    if (code !== 'ENOENT') {
      const kept = await setAside(path);
      const message = `The ledger of ${accountId} could not be read and was kept as ${kept}: ${errorMessage(error)}`;
      warn(message);
      await ownerNotices(home).tell(message);
    }
  }
  const empty = { state: undefined, text: new LedgerText() };
  const legacy = LEGACY_GIT_PATHS[accountId];
  if (legacy === undefined) return empty;
  const legacyPath = resolve(home, 'data', legacy);
  try {
    return await readLedger(legacyPath);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') warn(`UTA[${accountId}]: ${legacyPath} could not be read: ${errorMessage(error)}`);
    return empty;
  }
}
