/** A refusal that the owner reads in his terminal; the command ends with `exitCode`. */
export class LauncherError extends Error {
  override name = 'LauncherError';
  readonly code: string;
  readonly exitCode: number;
  constructor(code: string, message: string, { exitCode = 1, cause }: { exitCode?: number; cause?: unknown } = {}) {
    super(message, { cause });
    this.code = code;
    this.exitCode = exitCode;
  }
}
