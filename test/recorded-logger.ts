import { createLogger, LEVELS, type LogFields } from '#src/core/logger.ts';

/** A logger for tests whose lines `taken` gives, each line once. */
export function recordedLogger() {
  const lines: string[] = [];
  const logger = createLogger({ threshold: LEVELS.info, console: () => undefined, file: (line) => lines.push(line) });
  return { logger, taken: () => lines.splice(0).map((line) => JSON.parse(line) as LogFields) };
}
