import { createWriteStream, mkdirSync, type WriteStream } from 'node:fs';
import { dirname } from 'node:path';
import type { StructuredLogger } from '#src/core/logger.ts';

const OUTPUT_TAIL_BYTES = 16_384;
export const RAW_LOG_MAX_BYTES = 16 * 1024 * 1024;
const LOG_FULL_NOTICE = '\n… diagnostic log capped at 16MB; use structured output …\n';

/** One output stream of an agent: its end stays in memory, its beginning goes into a log that only the owner can read. */
export class StreamRecorder {
  readonly #log: WriteStream | undefined;
  #room = RAW_LOG_MAX_BYTES;
  #spareRoom = RAW_LOG_MAX_BYTES;
  #tail: Uint8Array[] = [];
  #tailBytes = 0;

  /** Without a path there is no log, and neither when it cannot be written. */
  constructor(path: string | undefined, logger: Pick<StructuredLogger, 'warn'>) {
    if (path === undefined) return;
    const logFailure = (err: unknown) => logger.warn('headless.log_write_failed', { path, err });
    try {
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
      this.#log = createWriteStream(path, { mode: 0o600 }).on('error', logFailure);
    } catch (error) {
      logFailure(error);
    }
  }

  write(bytes: Uint8Array): void {
    this.#tail.push(bytes);
    this.#tailBytes += bytes.length;
    if (this.#tailBytes > 2 * OUTPUT_TAIL_BYTES) this.#tail = [this.#end()];
    if (this.#room < 0 || !this.#log?.writable) return;
    if (this.#room > 0) this.#log.write(bytes.subarray(0, this.#room));
    this.#room -= bytes.length;
    if (this.#room < 0) this.#log.write(LOG_FULL_NOTICE);
  }

  /** How many more bytes the log takes of all that is printed. */
  get room(): number {
    return Math.max(0, this.#room);
  }

  /** Whether the log lacks some of the output. */
  get isFull(): boolean {
    return this.#room < 0;
  }

  /** Adds to the log what has to be kept although it is full. There is as much room for that again. */
  writeToFullLog(bytes: Uint8Array): void {
    this.#spareRoom -= bytes.length;
    if (this.#spareRoom >= 0 && this.#log?.writable) this.#log.write(bytes);
  }

  tail(): string {
    return Buffer.from(this.#end()).toString();
  }

  /** Settles once the log is written. */
  async close(): Promise<void> {
    const log = this.#log;
    if (log === undefined || log.closed) return;
    const closed = Promise.withResolvers<void>();
    log.once('close', closed.resolve).end();
    await closed.promise;
  }

  #end(): Uint8Array {
    const end = Buffer.concat(this.#tail).subarray(-OUTPUT_TAIL_BYTES);
    this.#tailBytes = end.length;
    return end;
  }
}
