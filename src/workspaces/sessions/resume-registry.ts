import { CodedError } from '@corvask/base/error-code.ts';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import * as z from 'zod';
import { importOlderList } from '#src/core/older-list.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { RecordLog } from '#src/core/record-log.ts';
import type { SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';
import { generateResumeId } from './petname.ts';
import { sessionMetadataSchema, type SessionMetadata } from './session-birth.ts';
import { sameBinding, type DossierOwner, type WorkspaceSessionRuntimeStore } from './session-dossiers.ts';

const optionalText = z.string().optional().catch(undefined);

const storedSchema = z.object({
  resumeId: z.string(),
  wsId: z.string(),
  agent: z.string(),
  createdAt: z.number(),
  updatedAt: z.number(),
  /** Retired while the workspace has departed. */
  lifecycle: z.enum(['active', 'retired']).catch('active'),
  /** Absent while the Session is neither archived nor deleted. */
  presence: z.enum(['archived', 'deleted']).optional().catch(undefined),
  /** The agent's own id of the conversation. The web API and the tools never show it. */
  agentSessionId: optionalText,
  /** Of the latest headless run. */
  latestTaskId: optionalText,
  retiredAt: z.number().optional().catch(undefined),
  retirementReason: optionalText,
  /** The Session that goes on with the work of a retired one. */
  successorResumeId: optionalText,
  metadata: sessionMetadataSchema.optional().catch(undefined),
});

type StoredIdentity = Readonly<z.infer<typeof storedSchema>>;

/** What a Session is, whichever surface it runs on and whether it runs at all. A change makes a new record. */
export type ResumeIdentityRecord = StoredIdentity & {
  /** These two are kept in the Session's dossier. */
  readonly runtimeBinding?: SessionRuntimeBinding | undefined;
  readonly displayName?: string | undefined;
};

type ResumeFacts = Pick<ResumeIdentityRecord, 'lifecycle' | 'presence' | 'agentSessionId'>;

/** "not_ready" until the agent's own conversation is known. */
export type ResumeObstacle = 'not_found' | 'retired' | 'deleted' | 'not_ready';

/** Why a Session can't go on; undefined when it can. Each caller has its own code and words for the reasons. */
export function resumeObstacle(identity: ResumeFacts | undefined): ResumeObstacle | undefined {
  if (identity === undefined) return 'not_found';
  if (identity.lifecycle === 'retired') return 'retired';
  if (identity.presence === 'deleted') return 'deleted';
  return identity.agentSessionId ? undefined : 'not_ready';
}

/** Whether the owner still has the Session, even if it can't go on yet. */
export function isAvailable<Identity extends ResumeFacts>(identity: Identity | undefined): identity is Identity {
  const obstacle = resumeObstacle(identity);
  return obstacle === undefined || obstacle === 'not_ready';
}

export const sessionPresenceSchema = z.enum(['active', 'archived', 'deleted']);
export type SessionPresence = z.infer<typeof sessionPresenceSchema>;

export const sessionPresence = ({ presence }: Pick<ResumeIdentityRecord, 'presence'>): SessionPresence => presence ?? 'active';

/** The allowed changes of presence. A Session is archived before it can be deleted, and archived again when it is restored. */
const transitions: Readonly<Record<SessionPresence, readonly SessionPresence[]>> = {
  active: ['active', 'archived'],
  archived: ['active', 'archived', 'deleted'],
  deleted: ['archived', 'deleted'],
};

export type ResumeIdentityErrorCode =
  | 'not_found'
  | 'wrong_workspace'
  | 'wrong_owner'
  | 'retired'
  | 'deleted'
  | 'invalid_transition'
  | 'binding_conflict';

export class ResumePresenceError extends CodedError<ResumeIdentityErrorCode> {
  override name = 'ResumePresenceError';
}

export interface ResumeRegistryOptions {
  /** Where older releases had all identities in one file. */
  path: string;
  dossiers: Pick<WorkspaceSessionRuntimeStore, 'readDossier' | 'ensure' | 'replace' | 'setDisplayName'>;
  log: Pick<StructuredLogger, 'warn' | 'info' | 'tellOwner'>;
  onProgress?: ((done: number) => void) | undefined;
  clock?: Pick<Clock, 'now'>;
}

export interface IdentityRequest {
  /** Without it, a new identity is made. */
  resumeId?: string | undefined;
  wsId: string;
  agent: string;
  agentSessionId?: string | undefined;
  latestTaskId?: string | undefined;
  runtimeBinding?: SessionRuntimeBinding | undefined;
  /** Counts for a new identity alone. */
  metadata?: SessionMetadata | undefined;
}

/** What a dossier said when it was last read. When it names no AI access, the Session keeps the last one known. */
interface CachedDossier {
  at: number;
  ai: SessionRuntimeBinding | undefined;
  displayName: string | undefined;
  isUnusable: boolean;
}

/** Agents may change dossiers. Lists ask for hundreds of them every few seconds. */
const DOSSIER_CACHE_MS = 60_000;

/**
 * The identities of all Sessions there ever were. A change holds in memory at once. When writing it fails, the call that made it
 * throws, and the next write includes it.
 */
export class ResumeRegistry {
  readonly #records: RecordLog<StoredIdentity>;
  readonly #dossiers: ResumeRegistryOptions['dossiers'];
  readonly #log: ResumeRegistryOptions['log'];
  readonly #clock: Pick<Clock, 'now'>;
  readonly #dossierCache = new Map<string, CachedDossier>();

  private constructor({ dossiers, log, clock = systemClock }: ResumeRegistryOptions, records: RecordLog<StoredIdentity>) {
    this.#records = records;
    this.#dossiers = dossiers;
    this.#log = log;
    this.#clock = clock;
  }

  static async load(options: ResumeRegistryOptions): Promise<ResumeRegistry> {
    const { path, log, onProgress } = options;
    const records = await RecordLog.open<StoredIdentity>({
      path: `${path}l`,
      parse: storedIdentity,
      id: ({ resumeId }) => resumeId,
      at: ({ updatedAt }) => updatedAt,
      lists: ({ wsId, agentSessionId }) => [
        listNames.workspace(wsId),
        ...(agentSessionId === undefined ? [] : [listNames.conversation(agentSessionId)]),
      ],
      mode: 0o600,
      sync: true,
      log,
      onProgress,
    });
    // Counting finds most damage of an index, which is made anew then. The first question for a conversation is too late: it would seem lost.
    records.count();
    await records.catchUp();
    await importOlderList({ path, key: 'records', convert: storedIdentity, into: records, log, onProgress });
    return new ResumeRegistry(options, records);
  }

  get hasAllRecords(): boolean {
    return this.#records.hasAllRecords;
  }

  /** To be awaited before what seems missing is made. */
  catchUp(): Promise<void> {
    return this.#records.catchUp();
  }

  get(resumeId: string): ResumeIdentityRecord | undefined {
    const stored = this.#records.get(resumeId);
    return stored && this.#withDossier(stored);
  }

  findByAgentSessionId(agentSessionId: string): ResumeIdentityRecord | undefined {
    const [stored] = this.#records.newest({ list: listNames.conversation(agentSessionId), limit: 1 });
    return stored && this.#withDossier(stored);
  }

  /** The last changed ones that are wanted, of one workspace or of all. */
  list(wsId: string | undefined, limit: number, isWanted?: (identity: StoredIdentity) => boolean): ResumeIdentityRecord[] {
    const list = wsId === undefined ? undefined : listNames.workspace(wsId);
    return this.#records.pageOf({ list, limit, isWanted }).items.map((stored) => this.#withDossier(stored));
  }

  /** Whether its workspace has had no other Session of its agent. */
  isOnlySessionOfAgent(resumeId: string): boolean {
    const { wsId = '', agent } = this.#records.get(resumeId) ?? {};
    for (const other of this.#records.each(listNames.workspace(wsId)))
      if (other.agent === agent && other.resumeId !== resumeId) return false;
    return true;
  }

  /** All of them, the last changed first; none may change meanwhile. */
  each(): Iterable<StoredIdentity> {
    return this.#records.each();
  }

  /** Those of a workspace, the last changed first. */
  idsOf(wsId: string): string[] {
    return this.#records.ids(listNames.workspace(wsId));
  }

  count(): number {
    return this.#records.count();
  }

  /** The identity of a Session that is to run, made when there is none. A Session never changes its access this way. */
  async ensure(request: IdentityRequest): Promise<ResumeIdentityRecord> {
    const { wsId, agent, agentSessionId, latestTaskId, runtimeBinding, metadata } = request;
    const resumeId = request.resumeId ?? generateResumeId({ isTaken: (id) => this.#records.get(id) !== undefined });
    if (request.resumeId !== undefined && this.#records.get(resumeId) === undefined) await this.catchUp();
    const existing = this.get(resumeId);
    if (existing !== undefined) {
      checkOwner(existing, request);
      if (sessionPresence(existing) === 'deleted') throw new ResumePresenceError('deleted', `resume identity ${resumeId} is deleted`);
      if (runtimeBinding && existing.runtimeBinding && !sameBinding(existing.runtimeBinding, runtimeBinding)) {
        throw new ResumePresenceError('binding_conflict', `resume identity ${resumeId} already owns a different runtime binding`);
      }
    }
    if (runtimeBinding && !existing?.runtimeBinding) await this.#dossiers.ensure({ wsId, resumeId, agent }, runtimeBinding);
    if (runtimeBinding) this.#expireDossier(resumeId, runtimeBinding);
    const createdAt = this.#clock.now();
    const current = this.#records.get(resumeId) ?? {
      resumeId,
      wsId,
      agent,
      createdAt,
      updatedAt: createdAt,
      lifecycle: 'active',
      metadata,
    };
    return this.#change(current, {
      ...(agentSessionId !== undefined && { agentSessionId }),
      ...(latestTaskId !== undefined && { latestTaskId }),
    });
  }

  async setPresence({
    resumeId,
    wsId,
    presence,
  }: {
    resumeId: string;
    wsId: string;
    presence: SessionPresence;
  }): Promise<ResumeIdentityRecord> {
    const record = this.#ownedIdentity(resumeId, { wsId });
    const current = sessionPresence(record);
    if (!transitions[current].includes(presence)) {
      throw new ResumePresenceError('invalid_transition', `cannot move resume identity ${resumeId} from ${current} to ${presence}`);
    }
    return this.#change(record, { presence: presence === 'active' ? undefined : presence });
  }

  /** To be called whenever the agent's own id of the conversation becomes known. */
  async bindAgentSessionId(resumeId: string, agentSessionId: string): Promise<void> {
    const record = this.get(resumeId);
    if (record !== undefined && record.agentSessionId !== agentSessionId) await this.#change(record, { agentSessionId });
  }

  /** The one way to change the access of a Session; it must not run. */
  async replaceRuntimeBinding(owner: DossierOwner, runtimeBinding: SessionRuntimeBinding): Promise<ResumeIdentityRecord> {
    this.#ownedIdentity(owner.resumeId, owner);
    await this.#dossiers.replace(owner, runtimeBinding);
    this.#expireDossier(owner.resumeId, runtimeBinding);
    return this.#change(this.#ownedIdentity(owner.resumeId, owner), {});
  }

  /** Without a name, the Session shows its title or short name again. */
  async setDisplayName({ resumeId, wsId }: { resumeId: string; wsId: string }, name?: string): Promise<ResumeIdentityRecord> {
    await this.#dossiers.setDisplayName(this.#ownedIdentity(resumeId, { wsId }), name);
    this.#expireDossier(resumeId);
    return this.#ownedIdentity(resumeId, { wsId });
  }

  /** For a workspace that departs. `successors` leads from its Sessions to those that go on with their work. */
  retireWorkspace(
    wsId: string,
    { reason, successors = {} }: { reason: string; successors?: Readonly<Record<string, string>> | undefined },
  ): Promise<void> {
    const retiredAt = this.#clock.now();
    return this.#changeWorkspaceIdentities(wsId, ({ resumeId, successorResumeId: known }) => {
      const successorResumeId = Object.hasOwn(successors, resumeId) ? successors[resumeId] : known;
      return { lifecycle: 'retired', retiredAt, retirementReason: reason, successorResumeId };
    });
  }

  /** For a workspace that comes back. */
  recallWorkspace(wsId: string): Promise<void> {
    const active = { lifecycle: 'active', retiredAt: undefined, retirementReason: undefined, successorResumeId: undefined } as const;
    return this.#changeWorkspaceIdentities(wsId, ({ lifecycle }) => (lifecycle === 'retired' ? active : undefined));
  }

  /** Settles once the file holds every change made before. */
  async flush(): Promise<void> {
    await this.#records.flush();
  }

  close(): Promise<void> {
    return this.#records.close();
  }

  /** The identity with what its dossier says now. */
  #withDossier(stored: StoredIdentity): ResumeIdentityRecord {
    const { ai: runtimeBinding, displayName } = this.#dossierOf(stored);
    return { ...stored, runtimeBinding, displayName };
  }

  #dossierOf(owner: StoredIdentity): CachedDossier {
    const { resumeId } = owner;
    const cached = this.#dossierCache.get(resumeId);
    const now = this.#clock.now();
    if (cached !== undefined && now - cached.at < DOSSIER_CACHE_MS) return cached;
    const next: CachedDossier = { at: now, ai: cached?.ai, displayName: undefined, isUnusable: false };
    try {
      const dossier = this.#dossiers.readDossier(owner);
      next.displayName = dossier?.displayName;
      next.ai = dossier?.ai ?? next.ai;
    } catch (err) {
      // Launches read it too, and are refused until it is repaired: a Session never goes on with another access.
      if (!cached?.isUnusable) this.#log.warn('resume_registry.dossier_unusable', { wsId: owner.wsId, resumeId, err });
      next.isUnusable = true;
    }
    this.#dossierCache.set(resumeId, next);
    return next;
  }

  /** To be called after each change of a dossier. */
  #expireDossier(resumeId: string, ai?: SessionRuntimeBinding): void {
    this.#dossierCache.set(resumeId, {
      at: -Infinity,
      ai: ai ?? this.#dossierCache.get(resumeId)?.ai,
      displayName: undefined,
      isUnusable: false,
    });
  }

  #ownedIdentity(resumeId: string, owner: { wsId: string; agent?: string }): ResumeIdentityRecord {
    const record = this.get(resumeId);
    if (record === undefined) throw new ResumePresenceError('not_found', `resume identity ${resumeId} was not found`);
    checkOwner(record, owner);
    return record;
  }

  async #change(record: StoredIdentity, changes: Partial<StoredIdentity>): Promise<ResumeIdentityRecord> {
    const changed = { ...storedSchema.parse(record), ...changes, updatedAt: this.#clock.now() };
    await this.#records.put(changed);
    return this.#withDossier(this.#records.get(changed.resumeId) ?? changed);
  }

  async #changeWorkspaceIdentities(
    wsId: string,
    changesOf: (record: StoredIdentity) => Partial<StoredIdentity> | undefined,
  ): Promise<void> {
    const updatedAt = this.#clock.now();
    const changed = [...this.#records.each(listNames.workspace(wsId))].flatMap((record) => {
      const changes = changesOf(record);
      return changes === undefined ? [] : { ...record, ...changes, updatedAt };
    });
    await Promise.all(changed.map((record) => this.#records.put(record)));
  }
}

const storedIdentity = (value: unknown): StoredIdentity | undefined => storedSchema.safeParse(value).data;
const listNames = {
  workspace: (wsId: string) => `in ${wsId}`,
  conversation: (agentSessionId: string) => `conversation ${agentSessionId}`,
};

function checkOwner({ resumeId, wsId, agent, lifecycle }: ResumeIdentityRecord, expected: { wsId: string; agent?: string }): void {
  if (expected.agent !== undefined && (expected.agent !== agent || expected.wsId !== wsId)) {
    throw new ResumePresenceError('wrong_owner', `resume identity ${resumeId} belongs to ${wsId}/${agent}`);
  }
  if (expected.wsId !== wsId) throw new ResumePresenceError('wrong_workspace', `resume identity ${resumeId} belongs to ${wsId}`);
  if (lifecycle === 'retired') throw new ResumePresenceError('retired', `resume identity ${resumeId} is retired`);
}
