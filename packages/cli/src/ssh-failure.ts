// What a failure of `ssh` means. Its status tells whether the other machine was reached; only its words tell why it was not.
import { errorMessage } from '@corvask/base/error-code.ts';

export class SshCommandError extends Error {
  override name = 'SshCommandError';
  readonly stdout: string;
  readonly stderr: string;
  /** That of the command on the other machine, or `NOT_CONNECTED`. Null when it was ended from here. */
  readonly status: number | null;
  constructor(message: string, { stdout = '', stderr = '', status = null as number | null } = {}) {
    super(message);
    this.stdout = stdout;
    this.stderr = stderr;
    this.status = status;
  }
}

/** `ssh` ends so when there is no connection. */
const NOT_CONNECTED = 255;

const TRANSIENT_SSH_PATTERNS = [
  /can't verify your ssh key right now/i,
  /temporary service issue/i,
  /connection (?:reset|timed out|closed)/i,
  /kex_exchange_identification/i,
  /ssh_exchange_identification/i,
  /operation timed out/i,
];

export function isTransientSshError(error: unknown): boolean {
  const text = `${errorMessage(error)}\n${error instanceof SshCommandError ? error.stderr : ''}`;
  return TRANSIENT_SSH_PATTERNS.some((pattern) => pattern.test(text));
}

interface ConnectionProblem {
  code: 'ESSHAUTH' | 'ESSHHOSTKEY' | 'ESSHUNAVAILABLE';
  message: string;
}

/** Why another machine was not reached. Undefined when it was, and something has failed there. */
export function connectionProblem({ status, stderr }: SshCommandError, destination: string): ConnectionProblem | undefined {
  if (status !== null && status !== NOT_CONNECTED) return undefined;
  if (/host key verification failed/i.test(stderr)) {
    const message = `SSH does not trust the key that this machine shows. Run "ssh ${destination}" in a terminal: it says why.`;
    return { code: 'ESSHHOSTKEY', message };
  }
  if (/permission denied|authentication failed|publickey/i.test(stderr)) {
    return { code: 'ESSHAUTH', message: 'SSH authentication was rejected.' };
  }
  return { code: 'ESSHUNAVAILABLE', message: 'The machine could not be reached over SSH.' };
}
