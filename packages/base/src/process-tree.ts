import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { errorCode } from './error-code.ts';
import { readUnlessHidden, linuxPids, linuxProcess, pidExists, processAlive, processStartedAt } from './process-identity.ts';

const run = promisify(execFile);

interface TerminateOptions {
  /** How long the processes may take to end by themselves. */
  graceMs?: number;
  /** How long to wait for their end after killing them. */
  forceMs?: number;
  /**
   * Start times by process id. The call adds the processes that it finds: with the same map, a second try also ends those that have lost
   * their parent.
   */
  startTimes?: Map<number, number>;
  /**
   * A variable that the process was given and its children inherit, as "NAME=value". On Linux it also finds those that left its session.
   */
  mark?: string;
}

/**
 * Ends a process and all that it started: asks first, then kills. Children that outlived it count while they are in its
 * process group or session, so start it detached. Settles when all are gone, and throws when one cannot be ended.
 */
export async function terminateProcessTree(pid: number, options: TerminateOptions = {}): Promise<void> {
  const { graceMs = 5000, forceMs = 5000, startTimes = new Map<number, number>(), mark } = options;
  const end = process.platform === 'win32' ? endOnWindows : endBySignal;
  if (await end(pid, { startTimes, mark }, 'SIGTERM', graceMs)) return;
  if (await end(pid, { startTimes, mark }, 'SIGKILL', forceMs)) return;
  throw new Error(`Process ${pid} or one of its children is still running after it was killed`);
}

type Tree = Required<Pick<TerminateOptions, 'startTimes'>> & { mark: string | undefined };

/** Signals the tree, with what joins it meanwhile, and tells whether it is gone within `limitMs`. */
async function endBySignal(root: number, { startTimes, mark }: Tree, signal: NodeJS.Signals, limitMs: number): Promise<boolean> {
  const deadline = performance.now() + limitMs;
  const signalled = new Set<number>();
  for (let pause = 5; ; pause = Math.min(pause * 2, 100)) {
    await addDescendants(root, { startTimes, mark });
    const running = alive(startTimes);
    if (running.length === 0) return true;
    for (const pid of running) {
      if (signalled.has(pid)) continue;
      signalled.add(pid);
      try {
        process.kill(pid, signal);
      } catch (error) {
        if (errorCode(error) !== 'ESRCH') throw error;
      }
    }
    const left = deadline - performance.now();
    if (left <= 0) return false;
    await delay(Math.min(pause, left));
  }
}

async function endOnWindows(root: number, _tree: Tree, signal: NodeJS.Signals, limitMs: number): Promise<boolean> {
  if (!pidExists(root)) return true;
  const deadline = performance.now() + limitMs;
  const force = signal === 'SIGKILL' ? ['/F'] : [];
  // It fails for console programs, which can only be forced, and for a process that has just ended.
  await run('taskkill', ['/pid', String(root), '/T', ...force], { windowsHide: true }).catch(() => undefined);
  while (pidExists(root)) {
    if (performance.now() >= deadline) return false;
    await delay(50);
  }
  return true;
}

const alive = (startTimes: Map<number, number>): number[] =>
  [...startTimes].filter(([pid, startedAt]) => processAlive({ pid, startedAt })).map(([pid]) => pid);

interface ListedProcess {
  pid: number;
  parent: number;
  group: number;
  session?: number;
}

async function addDescendants(root: number, { startTimes, mark }: Tree): Promise<void> {
  const rootStartedAt = processStartedAt(root);
  const rootStartedBefore = startTimes.get(root);
  // The id may belong to another process by now; that one's group is none of ours.
  const ours = rootStartedBefore === undefined || rootStartedAt === undefined || rootStartedBefore === rootStartedAt;
  const tree = new Set(alive(startTimes));
  if (ours) tree.add(root);
  const belongs = ({ pid, parent, group, session }: ListedProcess) =>
    tree.has(parent) || (ours && (group === root || session === root)) || (mark !== undefined && hasVariable(pid, mark));

  const listed = await listProcesses();
  for (let grown = true; grown;) {
    grown = false;
    for (const entry of listed) {
      if (tree.has(entry.pid) || entry.pid === process.pid || !belongs(entry)) continue;
      tree.add(entry.pid);
      grown = true;
    }
  }
  for (const pid of tree) {
    const startedAt = startTimes.has(pid) ? undefined : processStartedAt(pid);
    if (startedAt !== undefined) startTimes.set(pid, startedAt);
  }
}

const hasVariable = (pid: number, variable: string): boolean =>
  readUnlessHidden(() => readFileSync(`/proc/${pid}/environ`, 'utf8'))
    ?.split('\0')
    .includes(variable) ?? false;

async function listProcesses(): Promise<ListedProcess[]> {
  if (process.platform !== 'linux') {
    const { stdout } = await run('ps', ['-axo', 'pid=,ppid=,pgid=']);
    return stdout
      .trim()
      .split('\n')
      .map((line) => {
        const [pid = 0, parent = 0, group = 0] = line.trim().split(/\s+/).map(Number);
        return { pid, parent, group };
      });
  }
  return linuxPids().flatMap((pid) => linuxProcess(pid) ?? []);
}
