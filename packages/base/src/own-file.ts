import { closeSync, openSync, statSync } from 'node:fs';
import { setAside, writeFileAtomic, type WriteOptions } from './atomic-file.ts';

/**
 * A file that only this process replaces. What somebody else has put there since it was last read or written, such as a program
 * that keeps two computers alike, is kept under another name and never overwritten.
 */
export class OwnFile {
  readonly path: string;
  readonly #onOther: (message: string) => void;
  #stamp: string | undefined;

  /** To be made right after the file was read. One that could not be read is nobody's to overwrite either. */
  constructor(path: string, onOther: (message: string) => void) {
    this.path = path;
    this.#onOther = onOther;
    this.#stamp = isReadable(path) ? fileStamp(path) : undefined;
  }

  async replace(content: Parameters<typeof writeFileAtomic>[1], options?: WriteOptions): Promise<void> {
    const found = fileStamp(this.path);
    if (found !== undefined && found !== this.#stamp) {
      const kept = await setAside(this.path, 'from-elsewhere');
      this.#onOther(
        `${this.path} is not as Brivora had read it: another program has changed it, or it could not be read. It was kept as ${kept}.`,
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

/** Changes with every file that takes this name. */
export function fileStamp(path: string): string | undefined {
  const found = statSync(path, { bigint: true, throwIfNoEntry: false });
  return found?.isFile() ? `${found.ino} ${found.size} ${found.mtimeNs}` : undefined;
}
