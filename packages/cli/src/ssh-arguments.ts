// What may be given to `ssh` and to a shell on another machine.
import { isPort } from '@corvask/base/web-port.ts';
import { LauncherError } from './launcher-error.ts';

// oxlint-disable-next-line no-control-regex
const control = /[\u0000-\u001f\u007f]/;

/** One word for a POSIX shell, whatever the value holds. */
export const shellQuote = (value: unknown): string => `'${String(value).replaceAll("'", String.raw`'\''`)}'`;

/** `ssh` gets it as an argument, and would take one that begins with "-" for an option. */
export const isSshDestination = (text: string): boolean => text !== '' && !/\s/.test(text) && !control.test(text) && !text.startsWith('-');

export function validateSshDestination(text: string): void {
  if (isSshDestination(text)) return;
  throw new LauncherError('ESSHTARGET', 'SSH destination contains unsupported characters');
}

export function requireAbsoluteRemotePath(text: string, flag: string): string {
  if (text.startsWith('/') && !control.test(text)) return text;
  throw new LauncherError('EREMOTEPATH', `${flag} must be an absolute path on the remote Linux or macOS host`);
}

export function requireValue(args: readonly string[], index: number, flag: string): string {
  const value = args[index];
  if (value === undefined || value === '' || value.startsWith('--')) throw new LauncherError('EUSAGE', `${flag} requires a value`);
  return value;
}

/** 0 for "auto". */
export function parsePort(text: string, flag: string, allowAuto = false): number {
  if (allowAuto && text === 'auto') return 0;
  const port = /^\d{1,5}$/.test(text) ? Number(text) : 0;
  if (isPort(port)) return port;
  throw new LauncherError('EPORT', `${flag} must be an integer between 1 and 65535${allowAuto ? ', or auto' : ''}`);
}
