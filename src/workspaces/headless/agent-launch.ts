// Finds the program that an unattended run of an agent starts, or the reason why there is none.
import { statSync } from 'node:fs';
import { CodedError, errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { assertShellSafe, resolveLaunchCommand, type LaunchCommandOptions, type ResolvedLaunchCommand } from '../launch/launch-command.ts';

export type LaunchErrorCode = 'executable_not_found' | 'spawn_failed' | 'unsupported_windows_batch_shim';

/** An agent could not be started. The message is a sentence for the owner. */
export class AgentLaunchError extends CodedError<LaunchErrorCode> {
  override name = 'AgentLaunchError';
}

export interface UnattendedLaunchOptions extends Pick<LaunchCommandOptions, 'env' | 'platform'> {
  cwd: string;
  /** For a command without a prompt, or with one that is always the same: the command interpreter may get it where there is no other way. */
  allowShellShim?: boolean | undefined;
}

/** The program as its user knows it, without its directory. */
export const commandName = (path: string): string => path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1) || path;

export function resolveUnattendedLaunch(command: readonly string[], options: UnattendedLaunchOptions): ResolvedLaunchCommand {
  const { allowShellShim, ...where } = options;
  const launch = resolveLaunchCommand(command, where);
  if (launch.viaShell && allowShellShim) assertShellSafe(launch);
  else if (launch.viaShell) {
    throw new AgentLaunchError(
      'unsupported_windows_batch_shim',
      `Windows Agent runtime "${commandName(command[0] ?? '')}" is a batch-only shim. Brivora could not find a verified JavaScript entrypoint or an extensionless sibling that can run through Workspace Bash, and will not route an unattended task prompt through cmd.exe.`,
    );
  }
  return launch;
}

/** Puts the error of a program that did not start into words. */
export function launchError(command: string, cwd: string, error: unknown): AgentLaunchError {
  const name = `"${commandName(command)}"`;
  const isDirectory = statSync(cwd, { throwIfNoEntry: false })?.isDirectory() ?? false;
  // The system says the same when the directory is missing.
  if (errorCode(error) === 'ENOENT' && isDirectory) {
    const advice = 'Check the selected runtime installation and Workspace PATH.';
    return new AgentLaunchError('executable_not_found', `Agent executable ${name} was not found. ${advice}`, { cause: error });
  }
  let reason = errorMessage(error);
  if (!isDirectory) reason = `its directory ${cwd} is missing`;
  else if (errorCode(error) === 'E2BIG') reason = 'its prompt is longer than this system hands to a program';
  return new AgentLaunchError('spawn_failed', `Agent process ${name} could not start: ${reason}`, { cause: error });
}
