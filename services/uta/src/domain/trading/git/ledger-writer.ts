import { rm } from 'node:fs/promises';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { systemClock } from '@corvask/base/clock.ts';
import type { diskReserve } from '@corvask/base/disk-reserve.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { JsonLinesWriter } from '@corvask/base/json-lines.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { fileStamp } from '@corvask/base/own-file.ts';
import type { GitCommit, GitExportState, Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { toStoredCommit } from './commit-record.ts';
import { readLedger, type LedgerText } from './ledger-text.ts';
import { isSafeToRepeat } from './operation-sending.ts';
import type { JournalLine, PushJournal, UnsentCommit } from './push-journal.ts';

/** A ledger with fewer bytes is written whole before a write answers. */
const maxSmallLedgerSize = 1 << 18;
/** A longer one is written anew only once this part of it is in the journal alone: years of trades are many megabytes. */
const maxJournalledShare = 0.1;
/**
 * Up to this size the journal keeps what the ledger's file has, too: a backup of a running account copies that file a while before the
 * journal, and the two copies must fit together.
 */
const maxJournalSize = 1 << 20;
/** The pauses before the file is replaced. They grow with the time that it takes, and after failures. */
const minReplacePauseMs = 100;
const maxReplacePauseMs = 60_000;

/** What no step waits for. */
type SideLine = Extract<JournalLine, { settled: unknown } | { waiting: unknown }>;

export interface LedgerWriterOptions {
  path: string;
  journalPath: string;
  /** The text of the file as it is, its commits, and what it was when it was read. */
  text: LedgerText;
  storedCommits: readonly GitCommit<WireOrder>[];
  stamp: string | undefined;
  /** Commits that come after it, and that a crash has left in the journal alone. */
  journalledCommits: readonly GitCommit<WireOrder>[];
  /** Room for the records of what goes out although the disk is full. */
  reserve: ReturnType<typeof diskReserve>;
  warn: (message: string) => void;
  /** Another program has put a ledger of its own in the place of this one. */
  onReplaced: (reason: string) => void;
  onEnd: () => void;
}

/**
 * The one writer of a ledger file. A commit is safe once the file or the journal beside it holds it. The file is replaced
 * whole; writes that wait share one of the newest state. A file with commits that are not from here is never replaced: from then on
 * the writer keeps its own beside it.
 */
export class LedgerWriter implements PushJournal {
  readonly #options: LedgerWriterOptions;
  readonly #text: LedgerText;
  readonly #hashes: string[];
  #path: string;
  /** The file as this writer has left it. */
  #fileStamp: string | undefined;
  /** What the owner is told once another program has put its own ledger in the place of the file. No push begins any more. */
  #replacedReason: string | undefined;
  #journal: JsonLinesWriter;
  /** Of the newest commit. By it the journal tells that an older copy of the file lacks some. */
  #newestLine: JournalLine | undefined;
  #pendingLine: { waiting: UnsentCommit } | undefined;
  /** What is on its way to the broker, by its hash. The journal keeps its lines until it has ended. */
  readonly #begun = new Map<string, UnsentCommit>();
  readonly #writes = new WriteQueue();
  /** Each flush of the disk takes its time, so these are written with the next line, or alone if none comes at once. */
  #linesForNextAppend: SideLine[] = [];
  #waitingWrite: Promise<void> | undefined;
  #cancelReplacement: (() => void) | undefined;
  #replacePauseMs = minReplacePauseMs;
  /** How many commits the file holds. */
  #countInFile: number;
  /** How much text the file holds. */
  #sizeInFile: number;
  /** How many commits there were when the journal last took one. It may hold only the newest of them. */
  #journalledUpTo: number;
  /** The journal lacks something, so the whole file must be written before anything else. */
  #isJournalIncomplete = false;
  #closed = false;
  #ending: Promise<void> | undefined;

  constructor(options: LedgerWriterOptions) {
    this.#options = options;
    this.#text = options.text;
    this.#path = options.path;
    this.#fileStamp = options.stamp;
    this.#countInFile = this.#text.commitCount;
    this.#sizeInFile = this.#text.size;
    this.#hashes = options.storedCommits.map(({ hash }) => hash);
    for (const commit of options.journalledCommits) this.#addCommit(commit);
    this.#journalledUpTo = this.#text.commitCount;
    this.#journal = journalAt(options.journalPath);
  }

  async write({ commits }: GitExportState): Promise<void> {
    this.#assertOpen();
    const lines: JournalLine[] = [];
    for (const commit of commits.slice(this.#text.commitCount)) {
      lines.push(this.#addCommit(commit));
      if (commit.hash === this.#pendingLine?.waiting.hash) this.#pendingLine = undefined;
      this.#begun.delete(commit.hash);
    }
    this.#linesForNextAppend = this.#linesForNextAppend.filter((line) => 'waiting' in line || this.#begun.has(line.of)); // the commits hold the others
    if (this.#isJournalIncomplete || this.#text.size < maxSmallLedgerSize) {
      this.#append(...lines).catch(() => undefined); // the file is what counts
      await this.#replaceFile().catch((error: unknown) => {
        this.#isJournalIncomplete = true;
        throw error;
      });
      await this.#options.reserve.reserve();
      return;
    }
    const { commitCount } = this.#text;
    await this.#append(...lines);
    await this.#options.reserve.reserve();
    this.#journalledUpTo = Math.max(this.#journalledUpTo, commitCount);
    if (this.#text.size - this.#sizeInFile >= maxJournalledShare * this.#sizeInFile) this.#replaceFileSoon();
  }

  notePending(waiting: UnsentCommit | undefined): void {
    this.#pendingLine = waiting && { waiting };
    this.#appendSoon(this.#pendingLine ?? { waiting: null }); // it can be sent also when that fails
    if (this.#journal.size > maxJournalSize) this.#replaceFileSoon(); // which empties the journal
  }

  begin(commit: UnsentCommit): Promise<void> {
    return this.#withRoomFor(commit, () => this.#begin(commit));
  }

  /** On a full disk only the owner's way out gets the room that is kept. */
  #withRoomFor({ operations }: UnsentCommit, write: () => Promise<void>): Promise<void> {
    return isSafeToRepeat(operations) ? this.#options.reserve.use(write) : write();
  }

  async #begin(push: UnsentCommit): Promise<void> {
    this.#assertOpen();
    await this.#leaveFileIfReplaced();
    if (this.#replacedReason !== undefined) throw new Error(this.#replacedReason);
    if (this.#isJournalIncomplete) {
      await this.#replaceFile().catch((error: unknown) => {
        if (!isSafeToRepeat(push.operations)) throw error; // the room that is kept may be too small for a long ledger
      });
    }
    this.#begun.set(push.hash, push);
    try {
      // What is safe to repeat goes on also when the disk takes no further line.
      const isFollowed = !isSafeToRepeat(push.operations) || this.#options.reserve.isKept();
      await this.#append({ push, after: this.#text.commitCount, sending: isFollowed ? 0 : push.operations.length - 1 });
      if (this.#pendingLine?.waiting.hash === push.hash) this.#pendingLine = undefined;
    } catch (error) {
      this.#begun.delete(push.hash);
      throw error;
    }
  }

  async noteSending(hash: string, index: number, added?: Operation<WireOrder>): Promise<void> {
    this.#assertOpen();
    const commit = this.#begun.get(hash);
    if (!commit) return; // the disk was full when it began
    if (this.#isJournalIncomplete && !isSafeToRepeat(commit.operations)) throw new Error('the push journal could not be written');
    await this.#withRoomFor(commit, () => this.#append({ sending: index, of: hash, added }));
  }

  noteResult(hash: string, index: number, result: OperationResult): void {
    if (this.#closed || !this.#begun.has(hash)) return;
    this.#appendSoon({ settled: index, of: hash, result });
  }

  /**
   * Calls share one ending. Once it has succeeded the file belongs to the next writer that opens it; after a failure it can be tried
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
    const lastLines = this.#linesForNextAppend.length > 0 ? this.#append() : undefined;
    this.#closed = true;
    this.#cancelReplacement?.();
    await lastLines?.catch(() => undefined); // what the journal lacks is then "unknown"
    await this.#writes.idle();
    if (this.#countInFile < this.#text.commitCount) {
      await this.#replaceFile().catch((error: unknown) => {
        if (this.#isJournalIncomplete || this.#journalledUpTo < this.#text.commitCount) throw error;
      });
    }
    await this.#journal.idle();
    // When the file is opened again, the journal tells what the file lacks, and what still waits for the owner or the broker.
    const isDone = this.#begun.size === 0 && this.#pendingLine === undefined && this.#countInFile === this.#text.commitCount;
    if (isDone) await rm(this.#journal.path, { force: true });
    this.#options.onEnd();
  }

  #replaceFileSoon(): void {
    if (this.#closed) return;
    this.#cancelReplacement ??= systemClock.after(this.#replacePauseMs, () => {
      this.#replaceFile().catch((error: unknown) => this.#options.warn(`the ledger file could not follow: ${errorMessage(error)}`));
    });
  }

  #replaceFile(): Promise<void> {
    return (this.#waitingWrite ??= this.#writes.run(async () => {
      await this.#journal.idle(); // first: after a crash it would else tell of a commit that waits, though another one has replaced it
      this.#waitingWrite = undefined;
      this.#cancelReplacement?.();
      this.#cancelReplacement = undefined;
      const { commitCount, size } = this.#text;
      const started = performance.now();
      try {
        const write = () => writeFileAtomic(this.#path, this.#text.parts(), { mode: 0o600, onlyIf: () => this.#isUntouched() });
        if (!(await write())) {
          await this.#leaveFileIfReplaced();
          await write();
        }
        this.#fileStamp = fileStamp(this.#path);
      } catch (error) {
        this.#replacePauseMs = Math.min(2 * this.#replacePauseMs, maxReplacePauseMs);
        this.#replaceFileSoon(); // there may be no further commit to write it with
        throw error;
      }
      // Long files are written for a small part of the time only: they share the disk with the journal.
      this.#replacePauseMs = Math.max(minReplacePauseMs, 10 * (performance.now() - started));
      this.#countInFile = commitCount;
      this.#sizeInFile = size;
      if (commitCount < this.#text.commitCount) return;
      this.#isJournalIncomplete = false;
      if (this.#begun.size === 0 && this.#journal.size > maxJournalSize) this.#emptyJournal();
    }));
  }

  #emptyJournal(): void {
    const lines = [this.#newestLine, this.#pendingLine].filter((line) => line !== undefined);
    this.#journal.replace(lines).catch(() => undefined); // old lines do no harm
  }

  /** Adds it to what the file will hold, and gives the line that tells the journal of it. */
  #addCommit(commit: GitCommit<WireOrder>): JournalLine {
    const line = { commit: toStoredCommit(commit), index: this.#text.commitCount };
    this.#text.addCommit(line.commit);
    this.#hashes.push(commit.hash);
    this.#newestLine = line;
    return line;
  }

  #isUntouched(): boolean {
    const stamp = fileStamp(this.#path);
    return stamp === undefined || stamp === this.#fileStamp;
  }

  /** Where another program has put its own ledger into the file, this one goes on in a new file. An older copy of this one is overwritten. */
  async #leaveFileIfReplaced(): Promise<void> {
    if (this.#isUntouched()) return;
    const stamp = fileStamp(this.#path);
    const inFile = await readLedger(this.#path).catch(() => undefined);
    if (this.#replacedReason !== undefined) return; // another write has met it, too
    if (inFile && (inFile.state?.commits ?? []).every(({ hash }, index) => hash === this.#hashes[index])) {
      this.#fileStamp = stamp;
      return;
    }
    this.#path = `${this.#options.path}.own-${systemClock.now()}`;
    this.#journal = journalAt(`${this.#path}.journal`);
    this.#countInFile = 0;
    const kept = this.#text.commitCount > 0 ? ` What this account has recorded itself is kept as ${this.#path}.` : '';
    this.#replacedReason = `Another program has put a ledger in the place of this account's own.${kept}`;
    this.#options.onReplaced(this.#replacedReason);
  }

  #appendSoon(line: SideLine): void {
    this.#linesForNextAppend.push(line);
    setImmediate(() => {
      if (this.#linesForNextAppend.length > 0) this.#append().catch(() => undefined); // the next step meets it
    });
  }

  async #append(...lines: JournalLine[]): Promise<void> {
    this.#assertOpen();
    const earlier = this.#linesForNextAppend;
    this.#linesForNextAppend = [];
    try {
      await Promise.all([...earlier, ...lines].map((line) => this.#journal.append(line)));
    } catch (error) {
      this.#linesForNextAppend = [...earlier.filter((line) => 'settled' in line), ...this.#linesForNextAppend];
      // What did not begin need not be told.
      if ([...earlier, ...lines].some((line) => 'settled' in line || 'commit' in line)) {
        this.#isJournalIncomplete = true;
        this.#replaceFileSoon();
      }
      throw error;
    }
  }

  #assertOpen(): void {
    if (this.#closed) throw new Error(`${this.#options.path} was handed over: this account may not write it any more`);
  }
}

const journalAt = (path: string): JsonLinesWriter => new JsonLinesWriter(path, { mode: 0o600, sync: true });
