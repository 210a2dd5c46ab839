// The room for work that costs as much as a stranger likes: patterns, scans, unpacking, plans over many files. It is done in
// threads with a limit of time and memory. A job that exceeds it is refused, while all other work goes on.
import { extname } from 'node:path';
import { Worker } from 'node:worker_threads';
import { setTimeout as pause } from 'node:timers/promises';
import { CodedError } from '@corvask/base/error-code.ts';
import type { ForeignJobs } from '../foreign-worker.ts';
import { currentWorkName } from './tracked-work.ts';

const MAX_THREADS = 4;
/**
 * A thread that exceeds this within one call of the platform, such as `JSON.parse`, ends the whole process: each job limits the
 * size of its input.
 */
const MEMORY_MB = 512;
/** Of work. A busy computer keeps a thread waiting for many times as long, which is no fault of the job. */
const DEFAULT_LIMIT_MS = 5000;
const MAX_WAIT_FACTOR = 20;
const MIN_LOOK_MS = 20;
/** A thread without work ends. */
const IDLE_MS = 30_000;

export class TooCostlyError extends CodedError<'too_costly'> {
  override name = 'TooCostlyError';
  constructor(message: string, options?: ErrorOptions) {
    super('too_costly', message, options);
  }
}

export interface ForeignTask {
  job: keyof ForeignJobs;
  input: unknown;
}

/** An error arrives without what its class adds, so its `code` comes beside it. */
export type ForeignResult = { value: unknown } | { error: unknown; code?: string | undefined };

interface Call {
  task: ForeignTask;
  caller: string;
  limitMs: number;
  settle: (result: ForeignResult) => void;
}

const threads = new Set<ForeignThread>();
const waitingCalls: Call[] = [];

/**
 * Does a job of `foreign-worker.ts` and gives what it gives. Throws what it throws, as an `Error` with the same `code`, and a
 * `TooCostlyError` when it takes too long or too much memory. Input and result are copied, so both should be small.
 */
export async function foreignWork<Name extends keyof ForeignJobs>(
  job: Name,
  input: Parameters<ForeignJobs[Name]>[0],
  { limitMs = DEFAULT_LIMIT_MS, signal }: { limitMs?: number; signal?: AbortSignal | undefined } = {},
): Promise<Awaited<ReturnType<ForeignJobs[Name]>>> {
  signal?.throwIfAborted();
  const { promise, resolve } = Promise.withResolvers<ForeignResult>();
  const call: Call = { task: { job, input }, caller: currentWorkName(), limitMs, settle: resolve };
  const cancelCall = () => {
    resolve({ error: signal?.reason });
    const place = waitingCalls.indexOf(call);
    if (place >= 0) waitingCalls.splice(place, 1);
    for (const thread of threads) if (thread.call === call) thread.end();
  };
  signal?.addEventListener('abort', cancelCall);
  waitingCalls.push(call);
  startNextCall();
  const result = await promise;
  signal?.removeEventListener('abort', cancelCall);
  if ('value' in result) return result.value as Awaited<ReturnType<ForeignJobs[Name]>>;
  throw result.code === undefined ? result.error : Object.assign(result.error as Error, { code: result.code });
}

/** Each caller has one job done at a time, so that no caller takes all threads. */
function startNextCall(): void {
  const busy = new Set(Array.from(threads, ({ call }) => call?.caller));
  const place = waitingCalls.findIndex(({ caller }) => !busy.has(caller));
  if (place < 0) return;
  let thread = Array.from(threads).find(({ call }) => call === undefined);
  if (thread === undefined && threads.size < MAX_THREADS) threads.add((thread = new ForeignThread()));
  const [call] = thread === undefined ? [] : waitingCalls.splice(place, 1);
  if (call !== undefined) thread?.start(call);
}

class ForeignThread {
  call: Call | undefined;
  readonly #worker: Worker;
  #timer: NodeJS.Timeout | undefined;

  constructor() {
    // The bundled programs have a compiled copy beside them.
    const file = extname(import.meta.filename) === '.ts' ? '../foreign-worker.ts' : './foreign-worker.mjs';
    this.#worker = new Worker(new URL(file, import.meta.url), {
      env: {},
      name: 'foreign work',
      resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
    });
    this.#worker.on('message', (result: ForeignResult) => this.#settle(result));
    this.#worker.on('error', (error) => this.end(new TooCostlyError(`This takes too much to work out: ${error.message}`)));
  }

  start(call: Call): void {
    this.call = call;
    this.#worker.ref();
    const workedBefore = this.#workedMs();
    this.#worker.postMessage(call.task, []);
    this.#endAfter(MAX_WAIT_FACTOR * call.limitMs, 'This computer is too busy for it at the moment. Try it again later');
    void this.#endOnceWorked(call, workedBefore);
  }

  async #endOnceWorked(call: Call, workedBefore: Promise<number>): Promise<void> {
    const began = await workedBefore;
    for (let leftMs = call.limitMs; leftMs > 0; leftMs = began + call.limitMs - (await this.#workedMs())) {
      await pause(Math.max(leftMs, MIN_LOOK_MS), undefined, { ref: false });
      if (this.call !== call) return;
    }
    if (this.call === call) this.end(new TooCostlyError(`This takes longer than the ${call.limitMs / 1000} s that it may take`));
  }

  /** How long the thread has been at work. One that has not begun has not worked, one that has ended no longer matters. */
  async #workedMs(): Promise<number> {
    if (!('cpuUsage' in this.#worker)) return performance.now(); // Node before 24.6 doesn't tell: there, waiting counts as work
    const { user, system } = await this.#worker.cpuUsage().catch(() => ({ user: 0, system: 0 }));
    return (user + system) / 1000;
  }

  end(error?: Error): void {
    threads.delete(this);
    void this.#worker.terminate();
    this.#settle({ error });
  }

  #settle(result: ForeignResult): void {
    this.call?.settle(result);
    this.call = undefined;
    this.#worker.unref();
    this.#endAfter(IDLE_MS, '');
    startNextCall();
  }

  #endAfter(ms: number, why: string): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.end(new TooCostlyError(why)), ms).unref();
  }
}
