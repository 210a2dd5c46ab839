// The newest output of a terminal, every byte under its position in the whole. It lies in shared memory, where the thread
// that keeps the terminal's screen reads it too.

export interface ReplaySlice {
  bytes: Buffer;
  /** The position of the first byte: the one asked for, or later when that is no longer held. */
  effectiveSeq: number;
  /** The position after the last one. */
  tailSeq: number;
}

/** The mirror may be this far behind, however few bytes are kept for clients. */
const minMemoryBytes = 512 << 10;

export class ReplayBuffer {
  readonly maxBytes: number;
  readonly memory: SharedArrayBuffer;
  readonly #ring: Uint8Array;
  #tailSeq = 0;

  constructor(maxBytes: number) {
    if (!(maxBytes > 0)) throw new RangeError('ReplayBuffer maxBytes must be > 0');
    this.maxBytes = maxBytes;
    this.memory = new SharedArrayBuffer(Math.max(maxBytes, minMemoryBytes));
    this.#ring = new Uint8Array(this.memory);
  }

  get tailSeq(): number {
    return this.#tailSeq;
  }

  get headSeq(): number {
    return Math.max(0, this.#tailSeq - this.maxBytes);
  }

  append(chunk: Uint8Array): void {
    const size = this.#ring.length;
    const newestBytes = chunk.length > size ? chunk.subarray(-size) : chunk;
    this.#tailSeq += chunk.length;
    const start = (this.#tailSeq - newestBytes.length) % size;
    const first = newestBytes.subarray(0, size - start);
    this.#ring.set(first, start);
    if (first.length < newestBytes.length) this.#ring.set(newestBytes.subarray(first.length), 0);
  }

  /** Gives what is held from a position on. */
  since(position: number): ReplaySlice {
    const effectiveSeq = Math.max(position, this.headSeq);
    const bytes = Buffer.allocUnsafeSlow(Math.max(0, this.#tailSeq - effectiveSeq));
    const start = effectiveSeq % this.#ring.length;
    const first = this.#ring.subarray(start, start + bytes.length);
    bytes.set(first);
    bytes.set(this.#ring.subarray(0, bytes.length - first.length), first.length);
    return { bytes, effectiveSeq, tailSeq: this.#tailSeq };
  }
}
