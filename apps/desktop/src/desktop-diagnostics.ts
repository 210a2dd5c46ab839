// The log that shows why the window did not open. Without a terminal there is no other trace.
import { appendFileSync, chmodSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { redact } from '@corvask/base/redact.ts';

const DEFAULT_MAX_LOG_BYTES = 512 * 1024;

/** The log of the shell. A line that cannot be written is lost: it must not take the shell along. */
export class DesktopDiagnostics {
  readonly path: string;

  /** The log of earlier starts stays until it has grown too large; then it is kept once, beside the new one. */
  constructor(path: string, maxLogBytes: number = DEFAULT_MAX_LOG_BYTES) {
    this.path = path;
    try {
      mkdirSync(dirname(path), { recursive: true });
      const { size } = statSync(path);
      chmodSync(path, 0o600);
      if (size <= maxLogBytes) return;
      rmSync(`${path}.previous`, { force: true });
      renameSync(path, `${path}.previous`);
    } catch {
      // there was none, or another shell has just put it aside
    }
  }

  /** Callers pass whole lines, since half a key would not be recognised and redacted. */
  write(source: string, text: string): void {
    const line = `[${new Date().toISOString()}] [${source}] ${redact(text)}`;
    try {
      appendFileSync(this.path, line.endsWith('\n') ? line : `${line}\n`, { mode: 0o600 });
    } catch {
      // see above
    }
  }
}
