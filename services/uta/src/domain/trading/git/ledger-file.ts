import { readFile, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setAside, writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { systemClock } from '@corvask/base/clock.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { JsonLinesWriter } from '@corvask/base/json-lines.ts';
import { inQueue, WriteQueue } from '@corvask/base/write-queue.ts';
import type { GitExportState, OperationResult } from '@corvask/uta-protocol/ledger.ts';
import { accountDir } from '#src/core/account-dir.ts';
import { userDataHome } from '#src/core/paths.ts';
import { LedgerText } from './ledger-text.ts';
import { readJournal, type JournalLine } from './push-journal.ts';
import type { PushJournal, StartedPush } from './trading-git.ts';

/** Where the ledgers of three accounts lay before every account had a directory of its own. Only read. */
const LEGACY_GIT_PATHS: Record<string, string> = {
  'bybit-main': 'crypto-trading/commit.json',
  'alpaca-paper': 'securities-trading/commit.json',
  'alpaca-live': 'securities-trading/commit.json',
};

/** While a ledger has fewer bytes, its file is there when a write answers; that of a longer one follows soon after. */
const smallLedger = 1 << 18;
const shortestPauseMs = 100;

export interface LedgerFile {
  /** For `TradingGit.restore`; absent when nothing was ever stored. */
  savedState: GitExportState | undefined;
  onCommit: (state: GitExportState) => Promise<void>;
  journal: PushJournal;
}

/** Who may write which ledger file. */
const writers = new Map<string, LedgerWriter>();

/**
 * Takes over an account's ledger file. Whoever had it open before writes what they still hold and can write no more.
 * What a crash left in the journal is part of the state given here, and is never sent again.
 */
export async function openLedgerFile(
  accountId: string,
  home: string = userDataHome,
  warn: (message: string) => void = console.warn,
): Promise<LedgerFile> {
  const path = join(accountDir(accountId, home), 'commit.json');
  return inQueue(`open ${path}`, async () => {
    await writers.get(path)?.close();
    const journalPath = `${path}.journal`;
    const stored = await loadGitState(accountId, path, home, warn);
    if (stored && !Array.isArray(stored.commits)) throw new Error(`${path} holds no ledger`);
    const recovered = await readJournal(journalPath, stored?.commits ?? []);
    const commits = [...(stored?.commits ?? []), ...recovered];
    const text = new LedgerText();
    for (const commit of commits) text.add(commit);
    if (recovered.length > 0) {
      await writeFileAtomic(path, text.parts(), { mode: 0o600 });
      warn(`UTA[${accountId}]: ${recovered.length} commit(s) were completed from the push journal`);
    }
    await rm(journalPath, { force: true });

    const writer = new LedgerWriter(path, journalPath, text, (message) => warn(`UTA[${accountId}]: ${message}`));
    writers.set(path, writer);
    const savedState = recovered.length > 0 ? { commits, head: commits.at(-1)?.hash ?? null } : stored;
    return { savedState, onCommit: (state) => writer.write(state), journal: writer };
  });
}

/** Only a missing file is an empty ledger: one that cannot be read is kept under another name, or the account must not start. */
async function loadGitState(
  accountId: string,
  path: string,
  home: string,
  warn: (message: string) => void,
): Promise<GitExportState | undefined> {
  try {
    return parseState(await readFile(path, 'utf8'));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') {
      const kept = await setAside(path);
      warn(`UTA[${accountId}]: the ledger could not be read and was kept as ${kept}: ${errorMessage(error)}`);
    }
  }
  const legacy = LEGACY_GIT_PATHS[accountId];
  if (legacy === undefined) return undefined;
  const legacyPath = resolve(home, 'data', legacy);
  try {
    return parseState(await readFile(legacyPath, 'utf8'));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') warn(`UTA[${accountId}]: ${legacyPath} could not be read: ${errorMessage(error)}`);
    return undefined;
  }
}

const parseState = (text: string): GitExportState | undefined => (JSON.parse(text) as GitExportState | null) ?? undefined;

/**
 * The one writer of a ledger file. A commit is safe once the file or the journal beside it holds it. The file is replaced
 * whole; writes that wait share one of the newest state.
 */
class LedgerWriter implements PushJournal {
  readonly #path: string;
  readonly #text: LedgerText;
  readonly #warn: (message: string) => void;
  readonly #journal: JsonLinesWriter;
  readonly #journalPath: string;
  readonly #writes = new WriteQueue();
  /** Results that go out with the next line, or alone if none comes at once. */
  #results: JournalLine[] = [];
  /** The push that is running. */
  #push: string | undefined;
  #waitingWrite: Promise<void> | undefined;
  #cancelFollowing: (() => void) | undefined;
  #pauseMs = shortestPauseMs;
  #inFile: number;
  #journalUsed = false;
  /** The journal lacks something, so the whole file must be written before anything else. */
  #behind = false;
  #closed = false;

  constructor(path: string, journalPath: string, text: LedgerText, warn: (message: string) => void) {
    this.#path = path;
    this.#journalPath = journalPath;
    this.#journal = new JsonLinesWriter(journalPath, { mode: 0o600, sync: true });
    this.#text = text;
    this.#inFile = text.count;
    this.#warn = warn;
  }

  async write({ commits }: GitExportState): Promise<void> {
    this.#assertOpen();
    const lines: JournalLine[] = [];
    for (let index = this.#text.count; index < commits.length; index += 1) {
      const commit = commits[index];
      if (commit === undefined) continue;
      this.#text.add(commit);
      lines.push({ commit, index });
      if (commit.hash === this.#push) {
        this.#push = undefined;
        this.#results = []; // the commit holds them
      }
    }
    if (this.#behind || this.#text.size < smallLedger) {
      await this.#replaceFile();
      return;
    }
    await this.#append(...lines);
    this.#cancelFollowing ??= systemClock.after(this.#pauseMs, () => {
      this.#replaceFile().catch((error: unknown) => this.#warn(`the ledger file could not follow: ${errorMessage(error)}`));
    });
  }

  async begin(push: StartedPush): Promise<void> {
    this.#assertOpen();
    if (this.#behind) await this.#replaceFile();
    this.#push = push.hash;
    try {
      await this.#append({ push, after: this.#text.count });
    } catch (error) {
      this.#push = undefined;
      throw error;
    }
  }

  async sending(index: number): Promise<void> {
    this.#assertOpen();
    if (this.#behind) throw new Error('the push journal could not be written');
    await this.#append({ sending: index });
  }

  settled(index: number, result: OperationResult): void {
    this.#results.push({ settled: index, result });
    setImmediate(() => {
      if (this.#results.length > 0) this.#append().catch(() => undefined); // the next step meets it
    });
  }

  async close(): Promise<void> {
    this.#closed = true;
    this.#cancelFollowing?.();
    if (this.#results.length > 0) await this.#append().catch(() => undefined);
    await this.#writes.idle();
    if (this.#behind || this.#inFile < this.#text.count) await this.#replaceFile();
    await this.#journal.idle();
    // A push that still waits for its broker is told by its journal when the file is opened again.
    if (this.#push === undefined) await rm(this.#journalPath, { force: true });
    if (writers.get(this.#path) === this) writers.delete(this.#path);
  }

  #replaceFile(): Promise<void> {
    return (this.#waitingWrite ??= this.#writes.run(async () => {
      this.#waitingWrite = undefined;
      this.#cancelFollowing?.();
      this.#cancelFollowing = undefined;
      const { count } = this.#text;
      const started = performance.now();
      try {
        await writeFileAtomic(this.#path, this.#text.parts(), { mode: 0o600 });
      } catch (error) {
        this.#behind = true;
        throw error;
      }
      // Long files are written for a small part of the time only: they share the disk with the journal.
      this.#pauseMs = Math.max(shortestPauseMs, 10 * (performance.now() - started));
      this.#inFile = count;
      if (count < this.#text.count) return;
      this.#behind = false;
      if (this.#push === undefined && this.#journalUsed) {
        this.#journalUsed = false;
        this.#journal.clear().catch(() => undefined); // old lines do no harm
      }
    }));
  }

  async #append(...lines: JournalLine[]): Promise<void> {
    const all = [...this.#results, ...lines];
    this.#results = [];
    this.#journalUsed = true;
    try {
      await Promise.all(all.map((line) => this.#journal.append(line)));
    } catch (error) {
      this.#behind = true;
      throw error;
    }
  }

  #assertOpen(): void {
    if (this.#closed) throw new Error(`${this.#path} was handed over: this account may not write it any more`);
  }
}
