import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';

const blockLength = 1 << 16;

/** The text of a ledger file. That of a commit is made once, so writing a long ledger costs the disk and not the process. */
export class LedgerText {
  readonly #blocks: Buffer[] = [];
  #open = '{\n  "commits": [';
  #head: string | null = null;
  count = 0;
  /** About as many bytes as the file has. */
  size = 0;

  add(commit: GitCommit<WireOrder>): void {
    // Two lists around it give the commit the indentation that it has in the file.
    const text = JSON.stringify([[commit]], null, 2).slice(5, -6);
    this.#open += this.count === 0 ? text : `,${text}`;
    this.#head = commit.hash;
    this.count += 1;
    this.size += text.length;
    if (this.#open.length < blockLength) return;
    this.#blocks.push(Buffer.from(this.#open));
    this.#open = '';
  }

  /** The file as it should be now, in pieces; later commits change none of them. */
  parts(): Uint8Array[] {
    const end = `${this.count === 0 ? '' : '\n  '}],\n  "head": ${JSON.stringify(this.#head)}\n}`;
    return [...this.#blocks, Buffer.from(this.#open + end)];
  }
}
