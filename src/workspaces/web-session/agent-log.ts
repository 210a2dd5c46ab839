import type { LogFields, StructuredLogger } from '#src/core/logger.ts';

const MOST = 200;

/** For what an agent brings about: one that prints without end must not fill the disk. */
export function agentLog(log: StructuredLogger): StructuredLogger {
  let left = MOST;
  const limited = (level: 'warn' | 'error') => (message: string, fields?: LogFields) => {
    if (left > 0) log[level](message, fields);
    if (left === 1) log.warn('web_session.further_faults_not_logged');
    left -= 1;
  };
  return { ...log, warn: limited('warn'), error: limited('error') };
}
