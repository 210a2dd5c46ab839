import { refusal } from '../../core/http-error.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import { validIds } from './session-request.ts';
import type { SessionService } from './session-service.ts';

export interface SessionRoutesNeeds {
  service: SessionService;
  home: string;
  /** Holds what ships with the system. */
  appHome: string;
  log: Pick<StructuredLogger, 'info' | 'warn' | 'error'>;
}

/** What every router of Sessions gets. */
export interface SessionRouteOptions extends SessionRoutesNeeds {
  view: SessionView;
}

export type SessionView = ReturnType<typeof createSessionView>;

/** Finds the Session that a request names, and shows it as the pages see it. */
export function createSessionView({ sessionRegistry, publicSession }: SessionService) {
  /** The row of a Session that has just been started. */
  function startedRecord(wsId: string, recordId: string, missing: string): SessionRecord {
    const record = sessionRegistry.get(wsId, recordId);
    if (record === undefined) throw refusal(500, 'registry_failed', missing);
    return record;
  }

  /** The Session that a path names. */
  function recordOf(path: Record<'id' | 'sid', string>): SessionRecord {
    const { id, sid: recordId } = validIds(path);
    const record = sessionRegistry.get(id, recordId);
    if (record === undefined) throw refusal(404, 'not_found');
    return record;
  }

  return { recordOf, publicSession, startedRecord };
}
