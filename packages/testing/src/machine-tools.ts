// What the tests use of the machine, which a small one may lack.
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { linuxProcess } from '@corvask/base/process-identity.ts';

export const browserPath: string = process.env['CHROMIUM_PATH'] ?? '/usr/bin/chromium';
export const hasBrowser: boolean = existsSync(browserPath);
const runs = (command: string, ...args: string[]): boolean => spawnSync(command, args, { stdio: 'ignore' }).status === 0;
export const hasCurl = runs('curl', '--version');
export const hasPs = runs('ps', '-p', String(process.pid));

interface RunningProcess {
  pid: number;
  parent: number;
  /** Its arguments, with blanks between them. */
  command: string;
}

/** All that runs here. Linux is asked itself, since `ps` may be missing. */
export function runningProcesses(): RunningProcess[] {
  if (process.platform !== 'linux') {
    const rows = execFileSync('ps', ['-axww', '-o', 'pid=,ppid=,args='], { encoding: 'utf8' }).matchAll(/^\s*(\d+)\s+(\d+)\s+(.*)$/gm);
    return Array.from(rows, ([, pid, parent, command = '']) => ({ pid: Number(pid), parent: Number(parent), command }));
  }
  return readdirSync('/proc').flatMap((name) => {
    const found = /^\d+$/.test(name) ? linuxProcess(Number(name)) : undefined;
    return found === undefined || found.ended ? [] : [{ pid: found.pid, parent: found.parent, command: commandOf(name) }];
  });
}

function commandOf(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
  } catch {
    return ''; // it has just ended
  }
}
