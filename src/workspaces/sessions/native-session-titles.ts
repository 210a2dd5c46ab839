import type { Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { ConversationIds } from '../conversations/conversation-ids.ts';
import type { SessionRecord } from '../session-record.ts';
import { normalizeSessionTitle, type SessionRegistry } from '../session-registry.ts';

const DEFAULT_RETRY_MS = 30_000;
const RESOLVED_REFRESH_MS = 300_000;
/** What views show first: a Session gets its title while it is new. */
const NEWEST_SESSIONS = 100;
/** Each reads a file, and the system allows a process only so many open ones. */
const READS_AT_ONCE = 16;

export interface TitledWorkspace {
  id: string;
  dir: string;
}

export interface SessionTitleOptions {
  sessionRegistry: Pick<SessionRegistry, 'listFor' | 'update'>;
  conversationIds: Pick<ConversationIds, 'of'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  log: Pick<StructuredLogger, 'warn'>;
  clock: Clock;
}

/** Copies the titles that agents give their conversations into the roster. Views of Sessions start it and don't wait for it. */
export class NativeSessionTitleResolver {
  readonly #options: SessionTitleOptions;
  readonly #readAt = new Map<string, number>();
  readonly #reading = new Map<string, Promise<void>>();

  constructor(options: SessionTitleOptions) {
    this.#options = options;
  }

  async refreshWorkspace(workspace: TitledWorkspace): Promise<void> {
    const { sessionRegistry } = this.#options;
    const records = sessionRegistry.listFor(workspace.id, NEWEST_SESSIONS).values();
    const refreshNext = async () => {
      for (const record of records) await this.refreshRecord(workspace, record);
    };
    await Promise.all(Array.from({ length: READS_AT_ONCE }, refreshNext));
  }

  /** Never fails. Reads nothing when the last time was a moment ago, or when the Session has not run since. */
  refreshRecord(workspace: TitledWorkspace, record: SessionRecord): Promise<void> {
    const key = `${record.wsId}/${record.id}`;
    const now = this.#options.clock.now();
    const lastRead = this.#readAt.get(key) ?? 0;
    const reading = this.#reading.get(key);
    if (reading !== undefined) return reading;
    const pause = record.title?.trim() ? RESOLVED_REFRESH_MS : DEFAULT_RETRY_MS;
    const isOver = record.state === 'paused' && Date.parse(record.lastActiveAt) + RESOLVED_REFRESH_MS < lastRead;
    if (Math.abs(now - lastRead) < pause || isOver) return Promise.resolve();
    const refresh = this.#refresh(workspace, record, () => this.#readAt.set(key, now)).finally(() => this.#reading.delete(key));
    this.#reading.set(key, refresh);
    return refresh;
  }

  async #refresh({ dir }: TitledWorkspace, record: SessionRecord, onRead: () => void): Promise<void> {
    const { sessionRegistry, conversationIds, adapters, log } = this.#options;
    const { id, wsId, agent } = record;
    try {
      const agentSessionId = conversationIds.of(record);
      const adapter = adapters.get(agent);
      if (adapter?.readSessionTitle === undefined || !agentSessionId) return;
      onRead();
      const title = normalizeSessionTitle(await adapter.readSessionTitle(dir, agentSessionId));
      if (title && title !== normalizeSessionTitle(record.title)) await sessionRegistry.update(wsId, id, { title });
    } catch (err) {
      log.warn('session_title.refresh_failed', { wsId, recordId: id, agent, err });
    }
  }
}
