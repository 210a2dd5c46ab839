import { createWriteStream, mkdirSync, type WriteStream } from 'node:fs';
import { dirname, resolve } from 'node:path';

export const LEVELS = { debug: 10, info: 20, warn: 30, error: 40 } as const;
export type LogLevel = keyof typeof LEVELS;
export type LogFields = Record<string, unknown>;

type Write = (message: string, fields?: LogFields) => void;

/** Writes one JSON object a line; no failure of the log ever reaches the caller. */
export interface StructuredLogger extends Record<LogLevel, Write> {
  /** A trace that always reaches the file, and the console only while debugging. */
  event: Write;
  /** A warning with a sentence that the interface shows to the owner until he has closed it. */
  tellOwner: (event: string, message: string) => void;
  child(extra: LogFields): StructuredLogger;
}

export interface LogOutput {
  threshold: number;
  console(level: LogLevel, line: string): void;
  file(line: string): void;
  owner?: (message: string) => void;
}

export function createLogger(output: LogOutput, bindings: LogFields = {}): StructuredLogger {
  const write = (level: LogLevel, message: string, fields: LogFields | undefined, toConsole: boolean) => {
    const line = lineOf({ ts: new Date().toISOString(), level, msg: message }, { ...bindings, ...fields });
    if (toConsole) output.console(level, line);
    output.file(line);
  };
  const writerFor = (level: LogLevel): Write => {
    const shown = LEVELS[level] >= output.threshold;
    return (message, fields) => {
      if (shown) write(level, message, fields, true);
    };
  };
  return {
    debug: writerFor('debug'),
    info: writerFor('info'),
    warn: writerFor('warn'),
    error: writerFor('error'),
    tellOwner(event, message) {
      write('warn', event, { message }, true);
      output.owner?.(message);
    },
    event: (message, fields) => write('info', message, fields, output.threshold <= LEVELS.debug),
    child: (extra) => createLogger(output, { ...bindings, ...extra }),
  };
}

function lineOf(head: Record<'ts' | 'level' | 'msg', string>, fields: LogFields): string {
  try {
    return `${JSON.stringify({ ...head, ...fields }, asPlainData)}\n`;
  } catch (error) {
    // Circular data and the like: the event still counts, so it is written without them.
    return `${JSON.stringify({ ...head, unwritable: String(error) })}\n`;
  }
}

function asPlainData(_key: string, value: unknown): unknown {
  if (value instanceof Error) return { name: value.name, message: value.message, stack: value.stack };
  return typeof value === 'bigint' ? String(value) : value;
}

/** The threshold named by `WEB_TERMINAL_LOG_LEVEL`; "info" when it names none. */
export function logThreshold(name: string | undefined): number {
  const level = (name ?? '').toLowerCase();
  return Object.hasOwn(LEVELS, level) ? LEVELS[level as LogLevel] : LEVELS.info;
}

/** Appends to a log file that opens with its first line. After a failure it stays silent. */
export function logFile(path: string): (line: string) => void {
  let stream: WriteStream | undefined;
  let failed = false;
  return (line) => {
    if (failed) return;
    if (stream === undefined) {
      try {
        mkdirSync(dirname(path), { recursive: true });
      } catch {
        failed = true;
        return;
      }
      stream = createWriteStream(path, { flags: 'a' });
      stream.on('error', () => (failed = true));
    }
    stream.write(line);
  };
}

/** The root logger of a process on this home; components get a `child` of it. */
export const openLogger = (home: string, env: NodeJS.ProcessEnv, owner?: (message: string) => void): StructuredLogger =>
  createLogger({
    ...(owner && { owner }),
    threshold: logThreshold(env['WEB_TERMINAL_LOG_LEVEL']),
    console: (level, line) => {
      const stream = LEVELS[level] >= LEVELS.warn ? process.stderr : process.stdout;
      // Without a listener the process would end once the reader of its output is gone.
      if (stream.listenerCount('error') === 0) stream.on('error', () => undefined);
      stream.write(line);
    },
    file: logFile(resolve(home, 'logs/workspace-sessions.log')),
  });
