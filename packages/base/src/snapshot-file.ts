import { writeFileAtomic, type WriteOptions } from './atomic-file.ts';
import { WriteQueue } from './write-queue.ts';

type Content = Parameters<typeof writeFileAtomic>[1];

/** A file that memory is ahead of: it is written whole after each change, and changes that come during a write share the next one. */
export class SnapshotFile {
  readonly path: string;
  readonly #content: () => Content;
  readonly #options: WriteOptions;
  readonly #writes = new WriteQueue();
  #next: Promise<void> | undefined;

  /** `content` gives what the file is to hold; it is asked when a write begins. */
  constructor(path: string, content: () => Content, options: WriteOptions = {}) {
    this.path = path;
    this.#content = content;
    this.#options = options;
  }

  /** Settles like the write that holds every change made before this call. */
  save(): Promise<void> {
    this.#next ??= this.#writes.run(async () => {
      this.#next = undefined;
      await writeFileAtomic(this.path, this.#content(), this.#options);
    });
    return this.#next;
  }
}
