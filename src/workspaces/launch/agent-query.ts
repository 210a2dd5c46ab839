// Asks an installed agent CLI something that it answers by itself, without a turn of its model.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { CodedError } from '@corvask/base/error-code.ts';
import { asRecord } from '@corvask/base/is-record.ts';
import { startEndingFirst } from '@corvask/base/memory-order.ts';
import { pidExists } from '@corvask/base/process-identity.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { resolveLaunchCommand } from './launch-command.ts';

type Frame = Record<string, unknown>;

/** Takes one line of the answer; gives the result once it is complete. Throwing ends the query. */
export type FrameHandler<T> = (frame: Frame, send: (frame: Frame) => void) => T | undefined;

export interface AgentQuery<T> {
  argv: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** Sent at once. Without it and without `onFrame` the program gets no input at all. */
  initial?: Frame;
  onFrame?: FrameHandler<T>;
  /** Reads the whole output of a program that ends by itself. */
  parse?: (output: string) => T;
  timeoutMs?: number;
}

const OUTPUT_LIMIT = 8 * 1024 * 1024;

/** Runs one query, and fails when there is no answer. Settles once the program and all that it started have ended. */
export async function queryAgent<T>(query: AgentQuery<T>): Promise<T> {
  const { cwd, env, timeoutMs = 30_000 } = query;
  const [command = '', ...args] = resolveLaunchCommand(query.argv, { env, cwd }).argv;
  // In a process group of its own, so that its children are found after it ended.
  const options = { cwd, env, stdio: 'pipe', detached: process.platform !== 'win32' } as const;
  const child = startEndingFirst(() => spawnChild(command, args, options));
  const failure = Promise.withResolvers<never>();
  const timer = setTimeout(() => failure.reject(new CodedError('timeout', 'no answer in time')), timeoutMs);
  child.on('error', failure.reject);
  child.stdin.on('error', failure.reject);
  child.stderr.resume();
  try {
    return await Promise.race([readAnswer(child, query), failure.promise]);
  } finally {
    clearTimeout(timer);
    const ended = child.exitCode !== null || child.signalCode !== null;
    // What it started may still run. As long as that is so, no other process can get its id.
    if (child.pid !== undefined && !(ended && pidExists(child.pid))) {
      // One that takes longer to end was killed all the same, and takes nothing from the answer.
      await terminateProcessTree(child.pid, { graceMs: 500, forceMs: 500 }).catch(() => undefined);
    }
  }
}

async function readAnswer<T>(child: ChildProcessWithoutNullStreams, { initial, onFrame, parse }: AgentQuery<T>): Promise<T> {
  const exitCode = new Promise<number | null>((resolve) => child.once('close', resolve));
  const send = (frame: Frame) => void child.stdin.write(`${JSON.stringify(frame)}\n`);
  if (initial !== undefined) send(initial);
  else if (onFrame === undefined) child.stdin.end();

  let received = 0;
  let rest = '';
  for await (const chunk of child.stdout.setEncoding('utf8') as AsyncIterable<string>) {
    received += Buffer.byteLength(chunk);
    if (received > OUTPUT_LIMIT) throw new Error('too much output');
    rest += chunk;
    if (onFrame === undefined || !chunk.includes('\n')) continue;
    const lines = rest.split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines.filter((text) => text.trim() !== '')) {
      const frame = asRecord(JSON.parse(line));
      if (frame === undefined) throw new Error('no frame');
      const answer = onFrame(frame, send);
      if (answer !== undefined) return answer;
    }
  }
  const code = await exitCode;
  if (child.signalCode !== null) throw new CodedError('killed', `${child.signalCode} has ended it`);
  if (code !== 0 || parse === undefined) throw new Error('no answer');
  return parse(rest);
}
