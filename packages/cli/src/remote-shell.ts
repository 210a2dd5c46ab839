// The shell of another machine: questions, which must not take long, and actions, which may.
import { runSshCommand, type PrintText, type SshConnectionOptions } from './ssh-connect.ts';

export interface RemoteShell {
  /** Gives what the command has printed. */
  query: (command: string) => Promise<string>;
  /** Has no time limit. A command that must not run twice is not `repeatable`: the connection may break after it has taken effect. */
  change: (command: string, options?: { repeatable?: boolean }) => Promise<string>;
}

/** For one question, so that a machine that hangs is noticed. */
const questionLimitMs = 30_000;
/** The same where `ssh` may first ask the owner for a password, or to compare the key of a new machine. */
const interactiveLimitMs = 180_000;

export function sshShell(
  connection: SshConnectionOptions,
  { print, warn, signal }: { print: PrintText; warn: PrintText; signal?: AbortSignal | undefined },
): RemoteShell {
  const timeoutMs = connection.batchMode === true ? questionLimitMs : interactiveLimitMs;
  const commandOptions = { progress: print, error: (text: string) => warn(plainLines(text)), ...(signal && { signal }) };
  return {
    query: (command) => runSshCommand(connection, command, { ...commandOptions, timeoutMs }),
    change: (command, { repeatable = true } = {}) =>
      runSshCommand(connection, command, { ...commandOptions, retryTransientSsh: repeatable }),
  };
}

// Whatever another machine says may be shown in a terminal, where control characters could rewrite what the owner approves.

// oxlint-disable-next-line no-control-regex
const controls = /[\u0000-\u0009\u000b-\u001f\u007f-\u009f]/g;

export const plainLines = (text: string): string => text.replaceAll(/\r\n?/g, '\n').replaceAll('\t', '  ').replaceAll(controls, '').trim();
export const onePlainLine = (text: string): string => plainLines(text).replaceAll('\n', ' ');
