import { closeSync, openSync, statSync } from 'node:fs';
import { setAside, writeFileAtomic, type WriteOptions } from './atomic-file.ts';

/**
 * A file that only this process replaces. When another program has changed it since it was last read or written, such as one that
 * keeps two computers alike, that content is kept under another name and never overwritten.
 */
export class OwnFile {
  readonly path: string;
  readonly #onForeignChange: (message: string) => void;
  #stamp: string | undefined;

  /**
   * To be made right after the file was read. A file that could not be read is set aside as well, not overwritten. `onForeignChange` gets a
   * text for the owner once the other program's content has been set aside.
   */
  constructor(path: string, onForeignChange: (message: string) => void) {
    this.path = path;
    this.#onForeignChange = onForeignChange;
    this.#stamp = isReadable(path) ? fileStamp(path) : undefined;
  }

  async replace(content: Parameters<typeof writeFileAtomic>[1], options?: WriteOptions): Promise<void> {
    const stamp = fileStamp(this.path);
    if (stamp !== undefined && stamp !== this.#stamp) {
      const keptAs = await setAside(this.path, 'from-elsewhere');
      this.#onForeignChange(
        `Another program has changed ${this.path}, or it could not be read, so Brivora has written it anew. What it held is kept as ${keptAs}. If you miss something, stop Brivora, put that file in its place, and start again.`,
      );
    }
    await writeFileAtomic(this.path, content, options);
    this.#stamp = fileStamp(this.path);
  }
}

function isReadable(path: string): boolean {
  try {
    closeSync(openSync(path, 'r')); // `access` tells of the user who started the process
    return true;
  } catch {
    return false;
  }
}

/**
 * Changes with every content that another program gives the file. The file's number in the system is no part of it: disks such as exFAT give
 * one file another number from time to time.
 */
export function fileStamp(path: string): string | undefined {
  const found = statSync(path, { bigint: true, throwIfNoEntry: false });
  return found?.isFile() ? `${found.size} ${found.mtimeNs}` : undefined;
}
