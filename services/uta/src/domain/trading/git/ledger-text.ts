import { closeSync, createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { openForeignFile } from '@corvask/base/read-text.ts';
import type { GitCommit, GitExportState, WireOrder } from '@corvask/uta-protocol/ledger.ts';

const blockLength = 1 << 16;
/** A damaged file may go on for ever without the end of one. */
const maxCommitLength = 1 << 25;
const fileStart = '{\n  "commits": [';
const commitEnd = '\n    }';

/** The text of a ledger file. That of a commit is made once, so writing a long ledger costs the disk and not the process. */
export class LedgerText {
  readonly #blocks: Buffer[] = [];
  #lastBlock = fileStart;
  #head: string | null = null;
  commitCount = 0;
  /** About as many bytes as the file has. */
  size = 0;

  addCommit(commit: GitCommit<WireOrder>): void {
    // Two lists around it give the commit the indentation that it has in the file.
    this.addCommitText(JSON.stringify([[commit]], null, 2).slice(5, -6), commit.hash);
  }

  /** Takes a commit in the words of the file that it was read from. */
  addCommitText(text: string, hash: string): void {
    this.#lastBlock += this.commitCount === 0 ? text : `,${text}`;
    this.#head = hash;
    this.commitCount += 1;
    this.size += text.length;
    if (this.#lastBlock.length < blockLength) return;
    this.#blocks.push(Buffer.from(this.#lastBlock));
    this.#lastBlock = '';
  }

  /** The file as it should be now, in pieces; later commits change none of them. */
  parts(): Uint8Array[] {
    const end = `${this.commitCount === 0 ? '' : '\n  '}],\n  "head": ${JSON.stringify(this.#head)}\n}`;
    return [...this.#blocks, Buffer.from(this.#lastBlock + end)];
  }
}

/** A file that can be read, but is something else. */
export class NoLedgerError extends Error {
  override name = 'NoLedgerError';
  constructor(path: string, cause?: unknown) {
    super(`${path} holds no ledger, or a damaged one. Put it back from a backup, and press Reconnect.`, { cause });
  }
}

export interface StoredLedger {
  /** Absent when the file holds "null". */
  state: GitExportState | undefined;
  text: LedgerText;
}

/** Reads a ledger commit by commit: a long one neither keeps the process from its other work nor has to fit into one text. */
export async function readLedger(path: string): Promise<StoredLedger> {
  closeSync(openForeignFile(path)); // a pipe would never end
  try {
    return await readInPieces(path);
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    return parseWholeLedger(await readFile(path, 'utf8'), path); // it only begins like one of ours
  }
}

async function readInPieces(path: string): Promise<StoredLedger> {
  const text = new LedgerText();
  const commits: GitCommit<WireOrder>[] = [];
  let rest = '';
  let inCommits = false;
  for await (const piece of createReadStream(path, { encoding: 'utf8', highWaterMark: 1 << 20 })) {
    rest += String(piece);
    if (!inCommits) {
      if (rest.length <= fileStart.length) continue;
      if (!rest.startsWith(`${fileStart}\n`)) return parseWholeLedger(await readFile(path, 'utf8'), path); // another program wrote it in another form
      inCommits = true;
      rest = rest.slice(fileStart.length);
    }
    // No text within a commit holds a line break, so its last brace is the only one with this indentation.
    const whole = rest.split(`${commitEnd},`);
    rest = whole.pop() ?? '';
    if (rest.length > maxCommitLength) throw new NoLedgerError(path);
    for (const start of whole) {
      const commit = JSON.parse(start + commitEnd) as GitCommit<WireOrder>;
      commits.push(commit);
      text.addCommitText(start + commitEnd, commit.hash);
    }
  }
  if (!inCommits) return parseWholeLedger(rest, path);
  const last = JSON.parse(`{"commits":[${rest}`) as GitExportState;
  for (const commit of last.commits) text.addCommit(commit);
  return { state: { ...last, commits: [...commits, ...last.commits] }, text };
}

function parseWholeLedger(json: string, path: string): StoredLedger {
  const state = (JSON.parse(json) as GitExportState | null) ?? undefined;
  if (state && !Array.isArray(state.commits)) throw new NoLedgerError(path);
  const text = new LedgerText();
  for (const commit of state?.commits ?? []) text.addCommit(commit);
  return { state, text };
}
