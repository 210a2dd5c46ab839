import { rm } from 'node:fs/promises';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { JsonLinesWriter } from '@corvask/base/json-lines.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { GitCommit, GitExportState, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import type { LedgerText } from './ledger-text.ts';
import type { JournalLine, PushJournal, StartedPush } from './push-journal.ts';

/** While a ledger has fewer bytes, its file is there when a write answers; that of a longer one follows soon after. */
const smallLedger = 1 << 18;
const shortestPauseMs = 100;
const longestPauseMs = 60_000;

export interface LedgerWriterOptions {
  path: string;
  journalPath: string;
  /** The text of the file as it is. */
  text: LedgerText;
  /** Commits that come after it, and that a crash has left in the journal alone. */
  journalled: readonly GitCommit<WireOrder>[];
  warn: (message: string) => void;
  onEnd: () => void;
}

/**
 * The one writer of a ledger file. A commit is safe once the file or the journal beside it holds it. The file is replaced
 * whole; writes that wait share one of the newest state.
 */
export class LedgerWriter implements PushJournal {
  readonly #options: LedgerWriterOptions;
  readonly #text: LedgerText;
  readonly #journal: JsonLinesWriter;
  readonly #writes = new WriteQueue();
  /** Results that go out with the next line, or alone if none comes at once. */
  #results: JournalLine[] = [];
  /** The push that is running. */
  #push: string | undefined;
  #waitingWrite: Promise<void> | undefined;
  #cancelFollowing: (() => void) | undefined;
  #pauseMs = shortestPauseMs;
  /** How many commits the file holds, and up to which one the journal goes on. */
  #inFile: number;
  #inJournal: number;
  /** A crash may have left lines in it. */
  #journalUsed = true;
  /** The journal lacks something, so the whole file must be written before anything else. */
  #behind = false;
  #closed = false;
  #ending: Promise<void> | undefined;

  constructor(options: LedgerWriterOptions) {
    this.#options = options;
    this.#text = options.text;
    this.#inFile = this.#text.count;
    for (const commit of options.journalled) this.#text.add(commit);
    this.#inJournal = this.#text.count;
    this.#journal = new JsonLinesWriter(options.journalPath, { mode: 0o600, sync: true });
  }

  async write({ commits }: GitExportState): Promise<void> {
    this.#assertOpen();
    const lines: JournalLine[] = [];
    for (const commit of commits.slice(this.#text.count)) {
      lines.push({ commit, index: this.#text.count });
      this.#text.add(commit);
      if (commit.hash === this.#push) {
        this.#push = undefined;
        this.#results = []; // the commit holds them
      }
    }
    if (this.#behind || this.#text.size < smallLedger) {
      await this.#replaceFile().catch((error: unknown) => {
        this.#behind = true;
        throw error;
      });
      return;
    }
    const { count } = this.#text;
    await this.#append(...lines);
    this.#inJournal = Math.max(this.#inJournal, count);
    this.#replaceFileSoon();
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
    if (this.#closed) return;
    this.#results.push({ settled: index, result });
    setImmediate(() => {
      if (this.#results.length > 0) this.#append().catch(() => undefined); // the next step meets it
    });
  }

  /**
   * Calls share one ending. Once it has succeeded the file belongs to whoever opens it next; after a failure it can be tried
   * again.
   */
  close(): Promise<void> {
    this.#ending ??= this.#end().catch((error: unknown) => {
      this.#ending = undefined;
      throw error;
    });
    return this.#ending;
  }

  async #end(): Promise<void> {
    const results = this.#results.length > 0 ? this.#append() : undefined;
    this.#closed = true;
    this.#cancelFollowing?.();
    await results?.catch(() => undefined); // what the journal lacks is then "unknown"
    await this.#writes.idle();
    if (this.#inFile < this.#text.count) {
      await this.#replaceFile().catch((error: unknown) => {
        if (this.#behind || this.#inJournal < this.#text.count) throw error;
      });
    }
    await this.#journal.idle();
    // When the file is opened again, the journal tells what the file lacks, and of a push that still waits for its broker.
    if (this.#push === undefined && this.#inFile === this.#text.count) await rm(this.#options.journalPath, { force: true });
    this.#options.onEnd();
  }

  #replaceFileSoon(): void {
    if (this.#closed) return;
    this.#cancelFollowing ??= systemClock.after(this.#pauseMs, () => {
      this.#replaceFile().catch((error: unknown) => this.#options.warn(`the ledger file could not follow: ${errorMessage(error)}`));
    });
  }

  #replaceFile(): Promise<void> {
    return (this.#waitingWrite ??= this.#writes.run(async () => {
      this.#waitingWrite = undefined;
      this.#cancelFollowing?.();
      this.#cancelFollowing = undefined;
      const { count } = this.#text;
      const started = performance.now();
      try {
        await writeFileAtomic(this.#options.path, this.#text.parts(), { mode: 0o600 });
      } catch (error) {
        this.#pauseMs = Math.min(2 * this.#pauseMs, longestPauseMs);
        this.#replaceFileSoon(); // nobody may come to write again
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
    this.#assertOpen();
    const results = this.#results;
    this.#results = [];
    this.#journalUsed = true;
    try {
      await Promise.all([...results, ...lines].map((line) => this.#journal.append(line)));
    } catch (error) {
      this.#results = [...results, ...this.#results];
      // What did not begin need not be told.
      if ([...results, ...lines].some((line) => 'settled' in line || 'commit' in line)) {
        this.#behind = true;
        this.#replaceFileSoon();
      }
      throw error;
    }
  }

  #assertOpen(): void {
    if (this.#closed) throw new Error(`${this.#options.path} was handed over: this account may not write it any more`);
  }
}
