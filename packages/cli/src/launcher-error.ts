import { CodedError } from '@corvask/base/error-code.ts';

/** A refusal that the owner reads in his terminal; the command ends with `exitCode`. */
export class LauncherError extends CodedError {
  override name = 'LauncherError';
  readonly exitCode: number;
  constructor(code: string, message: string, { exitCode = 1, cause }: { exitCode?: number; cause?: unknown } = {}) {
    super(code, message, { cause });
    this.exitCode = exitCode;
  }
}
