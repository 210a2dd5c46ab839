import type { LogFields, StructuredLogger } from '#src/core/logger.ts';

const MAX_ENTRIES = 200;

/** For what an agent brings about: one that prints without end must not fill the disk. */
export function agentLog(log: StructuredLogger): StructuredLogger {
  let remaining = MAX_ENTRIES;
  const limited = (level: 'warn' | 'error') => (message: string, fields?: LogFields) => {
    if (remaining > 0) log[level](message, fields);
    if (remaining === 1) log.warn('web_session.further_faults_not_logged');
    remaining -= 1;
  };
  return { ...log, warn: limited('warn'), error: limited('error') };
}
