import { StringDecoder } from 'node:string_decoder';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { commandName, resolveUnattendedLaunch, type UnattendedLaunchOptions } from './agent-launch.ts';
import type { AgentProcessOptions } from './agent-process.ts';
import { supervise, type RunInterruption } from './supervision.ts';
import { collectJsonlDelta, snapshotJsonlSizes, type TranscriptDelta } from './transcript-growth.ts';

const OUTPUT_TAIL_CHARS = 8192;

/** A program in a terminal, as far as a probe needs one. */
export interface ProbeTerminal {
  readonly pid: number;
  onData(handler: (chunk: Buffer) => void): void;
  onExit(handler: (exit: { code: number; signal: number | undefined }) => void): void;
  terminateTree(): Promise<void>;
}

export interface HeadlessProbeOptions extends AgentProcessOptions, Omit<UnattendedLaunchOptions, 'allowShellShim'> {
  /** As the adapter composed it for a terminal; the prompt becomes its last argument. */
  command: readonly string[];
  prompt: string;
  /** Where the agent records its conversations of this workspace. */
  transcriptDir: string | null;
  transcriptFileRe?: RegExp | undefined;
  pty: {
    spawn(
      program: string,
      args: readonly string[],
      options: { cols: number; rows: number; cwd: string; env: NodeJS.ProcessEnv },
    ): ProbeTerminal;
  };
  clock?: Clock;
  log: Pick<StructuredLogger, 'info'>;
}

export interface HeadlessProbeResult extends RunInterruption {
  /** As it was started, with the prompt. */
  command: string[];
  cwd: string;
  envPWD: string | null;
  promptSent: string;
  exitCode: number | null;
  signal: number | null;
  durationMs: number;
  transcriptDir: string | null;
  /** What the agent added to its own records. */
  jsonlDelta: TranscriptDelta[];
  ptyOutputTail: string;
}

/**
 * Starts an agent in a terminal as for its user, but unattended and with a prompt, and reports the result. Throws an
 * `AgentLaunchError` for a prompt that could be run as a command, and a `SessionTerminationError` when the agent cannot be ended.
 */
export async function runHeadlessProbe(options: HeadlessProbeOptions): Promise<HeadlessProbeResult> {
  const { cwd, env, prompt, transcriptDir, transcriptFileRe, pty, ready, timeoutMs, signal, clock = systemClock, log } = options;
  if (!options.command[0]) throw new Error('probe: empty command');
  const [program, ...args] = [...resolveUnattendedLaunch(options.command, options).argv, prompt];
  const sizesBefore = await snapshotJsonlSizes(transcriptDir, transcriptFileRe);
  signal?.throwIfAborted();
  const startedAt = clock.elapsed();
  const terminal = pty.spawn(program, args, { cols: 80, rows: 24, cwd, env });

  const decoder = new StringDecoder();
  let output = '';
  terminal.onData((chunk) => {
    output += decoder.write(chunk);
    if (output.length > 2 * OUTPUT_TAIL_CHARS) output = output.slice(-OUTPUT_TAIL_CHARS);
  });
  const exit = Promise.withResolvers<Pick<HeadlessProbeResult, 'exitCode' | 'signal'>>();
  terminal.onExit(({ code, signal: endedBy = null }) => exit.resolve({ exitCode: code, signal: endedBy }));
  const stop = () => terminal.terminateTree();
  const announce = () => ready?.(terminal.pid);
  const end = await supervise({ exited: exit.promise, ended: exit.promise, stop, announce }, { timeoutMs, signal, clock });

  const durationMs = Math.round(clock.elapsed() - startedAt);
  const jsonlDelta = await collectJsonlDelta(transcriptDir, transcriptFileRe, sizesBefore);
  log.info('probe.complete', { command: commandName(program), durationMs, ...end, jsonlFilesGrown: jsonlDelta.length });
  return {
    command: [program, ...args],
    cwd,
    envPWD: env['PWD'] ?? null,
    promptSent: prompt,
    ...end,
    durationMs,
    transcriptDir,
    jsonlDelta,
    ptyOutputTail: output.slice(-OUTPUT_TAIL_CHARS),
  };
}
