// What the tests use of the machine, which a small one may lack.
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { linuxPids, linuxProcess } from '@corvask/base/process-identity.ts';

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
  return linuxPids().flatMap((pid) => {
    const found = linuxProcess(pid);
    return found === undefined || found.ended ? [] : [{ pid, parent: found.parent, command: commandOf(pid) }];
  });
}

function commandOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
  } catch {
    return ''; // it has just ended
  }
}
