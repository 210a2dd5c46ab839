import type { writeFileAtomic, WriteOptions } from './atomic-file.ts';
import { OwnFile } from './own-file.ts';
import { WriteQueue } from './write-queue.ts';

type Content = Parameters<typeof writeFileAtomic>[1];

export interface SnapshotOptions extends WriteOptions {
  onForeignChange: (message: string) => void;
}

/** A file that memory is ahead of: it is written whole after each change, and changes that come during a write share the next one. */
export class SnapshotFile {
  readonly #file: OwnFile;
  readonly #getContent: () => Content | Promise<Content>;
  readonly #options: WriteOptions;
  readonly #writes = new WriteQueue();
  #next: Promise<void> | undefined;

  /**
   * `getContent` gives what the file is to hold; it is called when a write begins. `onForeignChange` gets a text for the owner when another
   * program has changed the file.
   */
  constructor(path: string, getContent: () => Content | Promise<Content>, { onForeignChange, ...options }: SnapshotOptions) {
    this.#file = new OwnFile(path, onForeignChange);
    this.#getContent = getContent;
    this.#options = options;
  }

  /** Settles like the write that holds every change made before this call. */
  save(): Promise<void> {
    this.#next ??= this.#writes.run(async () => {
      this.#next = undefined;
      await this.#file.replace(await this.#getContent(), this.#options);
    });
    return this.#next;
  }
}
