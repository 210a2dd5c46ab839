import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { SessionRecord } from '../session-record.ts';
import { normalizeSessionTitle, type SessionPatch, type SessionRegistry } from '../session-registry.ts';
import { generatePetnameId } from './petname.ts';
import type { IdentityRequest, ResumeIdentityRecord, ResumeRegistry } from './resume-registry.ts';

export interface LaunchedSession extends IdentityRequest {
  now?: number | undefined;
  surface?: SessionRecord['surface'];
  /** Shown until the agent has named the conversation. */
  fallbackTitle?: string | undefined;
  /** What a new Session begins with in its terminal. */
  firstPrompt?: string | undefined;
  /** The headless run that the Session goes on from. */
  sourceRunId?: string | undefined;
  /** Begins the Session's short name; by default the first letter of its agent. */
  namePrefix?: string | undefined;
  recordId?: string | undefined;
  recordCreatedAt?: number | undefined;
}

export interface EnsuredSession {
  identity: ResumeIdentityRecord;
  session: SessionRecord;
  /** The Session was born by this call. */
  created: boolean;
}

export interface SessionCoordinatorOptions {
  resumeRegistry: Pick<ResumeRegistry, 'hasAllRecords' | 'catchUp' | 'get' | 'each' | 'ensure' | 'bindAgentSessionId'>;
  sessionRegistry: SessionRegistry;
  log: Pick<StructuredLogger, 'info' | 'warn' | 'tellOwner'>;
  clock?: Clock;
}

export interface ReconcileOptions {
  namePrefixForAgent: (agent: string) => string | undefined;
  /** What the newest run of a Session tells of it. */
  fallbackForResume?: (resumeId: string) => Pick<LaunchedSession, 'fallbackTitle' | 'sourceRunId' | 'agentSessionId'>;
  /** False for what is left of a workspace that is being purged. */
  shouldRetain?: (identity: ResumeIdentityRecord) => boolean;
}

/** After so many whole Sessions in a row, no older one is looked at for what a crash or a restored file has left. */
const ENOUGH_WHOLE_SESSIONS = 200;

/**
 * Keeps the two halves of every Session together: its identity and its row in the roster. The identity is written first, so
 * that whatever a crash leaves can be completed.
 */
export class ProductSessionCoordinator {
  readonly #resumeRegistry: SessionCoordinatorOptions['resumeRegistry'];
  readonly #sessionRegistry: SessionRegistry;
  readonly #log: SessionCoordinatorOptions['log'];
  readonly #clock: Clock;

  constructor({ resumeRegistry, sessionRegistry, log, clock = systemClock }: SessionCoordinatorOptions) {
    this.#resumeRegistry = resumeRegistry;
    this.#sessionRegistry = sessionRegistry;
    this.#log = log;
    this.#clock = clock;
  }

  /** To be called for every launch, on whichever surface. */
  async ensure(launch: LaunchedSession): Promise<EnsuredSession> {
    const { now = this.#clock.now() } = launch;
    const identity = await this.#resumeRegistry.ensure(launch);
    return { identity, ...(await this.#ensureRow(identity, launch, now)) };
  }

  /**
   * Completes at start what crashes have left half done; gives the number of rows that were missing. That is always something
   * new, unless one of the two stores is lost or an older copy. Where one cannot be read now, its half of a Session comes back with it.
   */
  async reconcile({ namePrefixForAgent, fallbackForResume, shouldRetain = () => true }: ReconcileOptions): Promise<number> {
    if (!this.#sessionRegistry.hasAllRecords || !this.#resumeRegistry.hasAllRecords) return 0;
    /** Those that the first half has dealt with. */
    const settled = new Set<string>();
    let wholeInARow = 0;
    for (const session of this.#sessionRegistry.each()) {
      const isWhole = await this.#checkIdentity(session, fallbackForResume);
      if (!isWhole) settled.add(session.resumeId);
      wholeInARow = isWhole ? wholeInARow + 1 : 0;
      if (wholeInARow === ENOUGH_WHOLE_SESSIONS) break;
    }
    let repaired = 0;
    wholeInARow = 0;
    for (const identity of this.#resumeRegistry.each()) {
      const { resumeId, wsId, agent, agentSessionId, latestTaskId, createdAt } = identity;
      if (!shouldRetain(identity) || settled.has(resumeId)) continue;
      const isWhole = this.#sessionRegistry.findByResumeId(wsId, resumeId) !== undefined;
      wholeInARow = isWhole ? wholeInARow + 1 : 0;
      if (wholeInARow === ENOUGH_WHOLE_SESSIONS) break;
      if (isWhole) continue;
      const row = {
        surface: latestTaskId === undefined ? 'terminal' : 'headless',
        namePrefix: namePrefixForAgent(agent),
        recordCreatedAt: createdAt,
        ...fallbackForResume?.(resumeId),
        ...(agentSessionId !== undefined && { agentSessionId }),
      } as const;
      await this.#ensureRow(identity, row, this.#clock.now());
      repaired += 1;
    }
    if (repaired > 0) this.#log.info('product_session.reconciled', { repaired });
    return repaired;
  }

  /**
   * False when the identity was missing, and is made now, or when the two halves of a Session contradict each other. Then both stay as
   * they are, and the other Sessions go on.
   */
  async #checkIdentity(session: SessionRecord, fallbackForResume: ReconcileOptions['fallbackForResume']): Promise<boolean> {
    const { id: recordId, resumeId, wsId, agent, resumeHint } = session;
    if (this.#resumeRegistry.get(resumeId) === undefined) await this.#resumeRegistry.catchUp();
    const identity = this.#resumeRegistry.get(resumeId);
    const agentSessionId = identity?.agentSessionId ?? resumeHint?.value ?? fallbackForResume?.(resumeId).agentSessionId;
    if (identity === undefined) {
      // The file of identities may be older than the rosters, such as after a restore.
      this.#log.warn('product_session.identity_rebuilt', { wsId, recordId, resumeId, agent });
      await this.#resumeRegistry.ensure({ resumeId, wsId, agent, agentSessionId }).catch((err: unknown) => {
        this.#log.warn('product_session.identity_missing', { wsId, recordId, resumeId, err });
      });
      return false;
    } else if (identity.wsId !== wsId || identity.agent !== agent) {
      const message = `The Session ${session.title ?? session.fallbackTitle ?? session.name} (${recordId}) was left out: session-records.jsonl has it in ${wsId} with ${agent}, resume-identities.jsonl in ${identity.wsId} with ${identity.agent}. Both are in workspaces/state. Put back the one that is wrong from a backup.`;
      this.#log.tellOwner('product_session.conflict', message);
      return false;
    }
    // The change that told of the conversation was lost.
    if (agentSessionId !== undefined) await this.#resumeRegistry.bindAgentSessionId(resumeId, agentSessionId);
    return true;
  }

  async #ensureRow(
    { resumeId, wsId, agent }: ResumeIdentityRecord,
    row: Omit<LaunchedSession, keyof IdentityRequest | 'now'> & Pick<IdentityRequest, 'agentSessionId'>,
    now: number,
  ): Promise<{ session: SessionRecord; created: boolean }> {
    const { surface, firstPrompt, sourceRunId, agentSessionId, namePrefix = agent.slice(0, 1) || 's' } = row;
    const fallbackTitle = normalizeSessionTitle(row.fallbackTitle);
    const resumeHint = agentSessionId ? ({ kind: 'agent-session-id', value: agentSessionId } as const) : undefined;
    if (this.#sessionRegistry.findByResumeId(wsId, resumeId) === undefined) await this.#sessionRegistry.catchUp();
    // From here to the change of the roster nothing else gets a turn: two launches at once find or make one row.
    const existingRow = this.#sessionRegistry.findByResumeId(wsId, resumeId);
    if (existingRow !== undefined) {
      if (existingRow.agent !== agent) {
        throw new Error(
          `session record ${existingRow.id} belongs to ${existingRow.wsId}/${existingRow.agent}, but resume identity ${resumeId} belongs to ${wsId}/${agent}`,
        );
      }
      const patch: SessionPatch = {
        ...(surface && surface !== existingRow.surface && { surface }),
        ...(fallbackTitle && !existingRow.fallbackTitle && { fallbackTitle }),
        ...(sourceRunId && !existingRow.sourceRunId && { sourceRunId }),
        ...(resumeHint && !existingRow.resumeHint && { resumeHint }),
      };
      if (Object.keys(patch).length === 0) return { session: existingRow, created: false };
      const updated = await this.#sessionRegistry.update(wsId, existingRow.id, { ...patch, lastActiveAt: new Date(now).toISOString() });
      if (updated === undefined) throw new Error(`SessionRecord disappeared during ensure: ${existingRow.id}`);
      return { session: updated, created: false };
    }
    const isTaken = (id: string) => this.#sessionRegistry.findById(id) !== undefined;
    const createdAt = new Date(row.recordCreatedAt ?? now).toISOString();
    const session: SessionRecord = {
      id: row.recordId ?? generatePetnameId(agent, { fallbackPrefix: 'session', isTaken }),
      resumeId,
      wsId,
      agent,
      name: this.#sessionRegistry.nextName(wsId, agent, namePrefix),
      createdAt,
      lastActiveAt: createdAt,
      state: 'paused',
      surface: surface ?? 'headless',
      ...filledMembers({ fallbackTitle, firstPrompt, sourceRunId, resumeHint }),
    };
    await this.#sessionRegistry.create(session);
    this.#log.info('product_session.created', { wsId, recordId: session.id, resumeId, agent, surface: session.surface });
    return { session, created: true };
  }
}
