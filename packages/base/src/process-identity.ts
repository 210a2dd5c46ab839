// A process id alone does not name a process: ids are given out again, in a container at once. With the start time it does.
import { execFileSync, spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { errorCode, ifPossible } from './error-code.ts';

/**
 * When a running process started, as a positive whole number that only the same process has; undefined when it is gone, and on Windows
 * also when that can't be told. Elsewhere it throws then.
 */
export function processStartedAt(pid: number): number | undefined {
  if (process.platform === 'linux') {
    const found = linuxProcess(pid);
    // Ticks since boot; never 0, so that the value can travel as a positive number.
    return found === undefined || found.ended ? undefined : found.startTicks + 1;
  }
  return process.platform === 'win32' ? startedAtOnWindows(pid) : startedAtByList(pid);
}

function startedAtOnWindows(pid: number): number | undefined {
  const script = `(Get-Process -Id ${pid}).StartTime.ToString('o')`;
  const text = ifPossible(() =>
    execFileSync('powershell', ['-NoProfile', '-Command', script], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }),
  );
  return Date.parse(text?.trim() ?? '') || undefined;
}

/** `ps` writes a time in its own zone and without naming it, and processes on a journey have several: so it is told one. */
function startedAtByList(pid: number): number | undefined {
  const { status, stdout, stderr, error } = spawnSync('ps', ['-o', 'stat=,lstart=', '-p', String(pid)], {
    encoding: 'utf8',
    env: { LC_ALL: 'C', TZ: 'UTC0' },
  });
  const [, state, time = ''] = /^(\S+)\s+(.+)$/.exec(stdout?.trim() ?? '') ?? [];
  const startedAt = Date.parse(`${time} UTC`);
  if (startedAt > 0) return state?.startsWith('Z') ? undefined : startedAt; // ended, and its parent has not asked for its status
  if (status === 1 && stderr === '') return undefined;
  throw error ?? new Error(`ps does not tell when process ${pid} started: ${stderr}`);
}

/** Whether a file below /proc is missing: its process has ended, or belongs to another user, or the system hides such files. */
export const isHiddenProcessError = (error: unknown): boolean => ['ENOENT', 'ESRCH', 'EACCES', 'EPERM'].includes(errorCode(error) ?? '');

/** Reads below /proc, and gives undefined for what is not shown. Any other failure, such as too many open files, says nothing, and throws. */
export function readUnlessHidden<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch (error) {
    if (isHiddenProcessError(error)) return undefined;
    throw error;
  }
}

/**
 * What Linux tells of a process; undefined when there is none, or only another user's, which is hidden. Throws when it can't be read.
 * One that has ended stays until its parent has asked for its status.
 */
export function linuxProcess(pid: number) {
  const stat = readUnlessHidden(() => readFileSync(`/proc/${pid}/stat`, 'utf8'));
  if (stat === undefined) return undefined;
  // The command name stands in parentheses and may hold anything; the fixed fields follow the last one.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  const number = (index: number) => Number(fields[index]);
  const ended = /^[ZX]$/.test(fields[0] ?? '');
  return {
    pid,
    ended,
    /** It shows neither its files nor its environment any more, while other threads of it may still hold them open. */
    isEnding: (number(6) & PF_EXITING) !== 0 && !(ended && number(17) <= 1),
    parent: number(1),
    group: number(2),
    session: number(3),
    startTicks: number(19),
  };
}

const PF_EXITING = 4;

/** The ids of all processes that Linux shows. */
export const linuxPids = (): number[] =>
  readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0);

let ownStartedAt: number | undefined;

export function currentProcessStartedAt(): number {
  ownStartedAt ??= ifPossible(() => processStartedAt(process.pid)) ?? Math.round(performance.timeOrigin);
  return ownStartedAt;
}

/** Changes with every boot, so that a start time counted from the boot cannot match one of an earlier boot. Empty where it is not shown. */
export const bootId = (): string => readUnlessHidden(() => readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()) ?? '';

export function pidExists(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

/**
 * Whether the process that recorded this identity still runs. A record without a start time goes by its id alone. A process whose state
 * can't be read counts as running, and keeps what belongs to it.
 */
export function processAlive(identity: { pid: number; startedAt?: number | undefined; bootId?: string | undefined }): boolean {
  if (!pidExists(identity.pid)) return false;
  try {
    const boots = [identity.bootId, bootId()];
    if (boots.every(Boolean) && boots[0] !== boots[1]) return false;
    const startedAt = identity.pid === process.pid ? currentProcessStartedAt() : processStartedAt(identity.pid);
    if (startedAt === undefined) return process.platform === 'win32';
    return identity.startedAt === undefined || identity.startedAt === startedAt;
  } catch {
    return true;
  }
}

/** When a running process started, by the clock of today: if the clock was set since, it is off by as much. Undefined when it is gone. */
export function processStartTime(pid: number): number | undefined {
  const startedAt = processStartedAt(pid);
  if (startedAt === undefined || process.platform !== 'linux') return startedAt;
  // Linux counts hundredths of a second from the boot; this process knows both its count and its time.
  return performance.timeOrigin + (startedAt - currentProcessStartedAt()) * 10;
}
