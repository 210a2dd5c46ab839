import { setImmediate } from 'node:timers/promises';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { jsonListText } from '@corvask/base/json-list.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';
import { generateResumeId } from './petname.ts';
import { sessionMetadataSchema, type SessionMetadata } from './session-birth.ts';
import { sameBinding, type DossierOwner, type SessionDossiers } from './session-dossiers.ts';

const optionalText = z.string().optional().catch(undefined);

const storedSchema = z.object({
  resumeId: z.string(),
  wsId: z.string(),
  agent: z.string(),
  createdAt: z.number(),
  updatedAt: z.number(),
  /** Retired while the workspace has departed. */
  lifecycle: z.enum(['active', 'retired']).catch('active'),
  /** Absent while the owner has put it neither away nor out. */
  presence: z.enum(['archived', 'deleted']).optional().catch(undefined),
  /** The agent's own id of the conversation. Nobody outside gets to know it. */
  agentSessionId: optionalText,
  /** Of the latest headless run. */
  latestTaskId: optionalText,
  retiredAt: z.number().optional().catch(undefined),
  retirementReason: optionalText,
  /** The Session that goes on with the work of a retired one. */
  successorResumeId: optionalText,
  metadata: sessionMetadataSchema.optional().catch(undefined),
});

/** What a Session is, whichever surface it runs on and whether it runs at all. A change makes a new record. */
export type ResumeIdentityRecord = Readonly<
  z.infer<typeof storedSchema> & {
    /** These two are kept in the Session's dossier. */
    runtimeBinding?: SessionRuntimeBinding | undefined;
    displayName?: string | undefined;
  }
>;

export const sessionPresenceSchema = z.enum(['active', 'archived', 'deleted']);
export type SessionPresence = z.infer<typeof sessionPresenceSchema>;

export const sessionPresence = ({ presence }: Pick<ResumeIdentityRecord, 'presence'>): SessionPresence => presence ?? 'active';

/** From what a Session may come to be what. To delete one takes two steps, and so does taking that back. */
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

export class ResumeIdentityError extends Error {
  override name = 'ResumeIdentityError';
  readonly code: ResumeIdentityErrorCode;
  constructor(code: ResumeIdentityErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export interface ResumeRegistryOptions {
  path: string;
  dossiers: Pick<SessionDossiers, 'read' | 'ensure' | 'replace' | 'setDisplayName'>;
  log: Pick<StructuredLogger, 'warn' | 'error'>;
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

/**
 * The identities of all Sessions there ever were. Memory is ahead of the file: a write that fails is told to whoever asked for
 * the change, and the next one carries it.
 */
export class ResumeRegistry {
  readonly #records: Map<string, ResumeIdentityRecord>;
  readonly #dossiers: ResumeRegistryOptions['dossiers'];
  readonly #log: ResumeRegistryOptions['log'];
  readonly #clock: Pick<Clock, 'now'>;
  readonly #file: SnapshotFile;
  /** Around reading or writing a dossier's access and taking it over. */
  readonly #bindings = new WriteQueue();

  private constructor({ path, dossiers, log, clock = systemClock }: ResumeRegistryOptions, records: Map<string, ResumeIdentityRecord>) {
    this.#records = records;
    this.#dossiers = dossiers;
    this.#log = log;
    this.#clock = clock;
    const textOf = jsonListText({ stored: (record: ResumeIdentityRecord) => storedSchema.parse(record) });
    this.#file = new SnapshotFile(path, () => textOf(records.values()), { mode: 0o600 });
  }

  /** A file that cannot be used stops the start, and stays as it is; a dossier that cannot be used stops only its Session. */
  static async load(options: ResumeRegistryOptions): Promise<ResumeRegistry> {
    const { path, dossiers, log } = options;
    const records = new Map<string, ResumeIdentityRecord>();
    try {
      for await (const stored of unhurried(parseRegistry(await loadJsonFile(path)))) {
        const { ai, displayName } = (await dossiers.read(stored).catch((err: unknown) => tellUnread(log, stored, err))) ?? {};
        records.set(stored.resumeId, { ...stored, runtimeBinding: ai, displayName });
      }
    } catch (err) {
      log.error('resume_registry.read_failed', { path, err });
      throw err;
    }
    return new ResumeRegistry(options, records);
  }

  get(resumeId: string): ResumeIdentityRecord | undefined {
    return this.#records.get(resumeId);
  }

  /** Of one workspace or of all, the last changed first; without a limit or with 0, all of them. */
  list(wsId?: string, limit = 0): ResumeIdentityRecord[] {
    const records = [...this.#records.values()].filter((record) => wsId === undefined || record.wsId === wsId);
    const sorted = records.toSorted((a, b) => b.updatedAt - a.updatedAt);
    return limit > 0 ? sorted.slice(0, limit) : sorted;
  }

  /** The identity of a Session that is to run, made when there is none. A Session never changes its access this way. */
  async ensure(request: IdentityRequest): Promise<ResumeIdentityRecord> {
    const { wsId, agent, agentSessionId, latestTaskId, runtimeBinding, metadata } = request;
    const resumeId = request.resumeId ?? generateResumeId({ isTaken: (id) => this.#records.has(id) });
    const known = this.get(resumeId);
    if (known !== undefined) {
      checkOwner(known, request);
      if (sessionPresence(known) === 'deleted') throw new ResumeIdentityError('deleted', `resume identity ${resumeId} is deleted`);
      if (runtimeBinding && known.runtimeBinding && !sameBinding(known.runtimeBinding, runtimeBinding)) {
        throw new ResumeIdentityError('binding_conflict', `resume identity ${resumeId} already owns a different runtime binding`);
      }
    }
    if (runtimeBinding && !known?.runtimeBinding) await this.#dossiers.ensure({ wsId, resumeId, agent }, runtimeBinding);
    const createdAt = this.#clock.now();
    const current = this.get(resumeId) ?? { resumeId, wsId, agent, createdAt, updatedAt: createdAt, lifecycle: 'active', metadata };
    return this.#change(current, {
      ...(agentSessionId !== undefined && { agentSessionId }),
      ...(latestTaskId !== undefined && { latestTaskId }),
      ...(runtimeBinding && { runtimeBinding }),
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
    const record = this.#found(resumeId, { wsId });
    const current = sessionPresence(record);
    if (!transitions[current].includes(presence)) {
      throw new ResumeIdentityError('invalid_transition', `cannot move resume identity ${resumeId} from ${current} to ${presence}`);
    }
    return this.#change(record, { presence: presence === 'active' ? undefined : presence });
  }

  /** To be called whenever the agent's own id of the conversation becomes known. */
  async bindAgentSessionId(resumeId: string, agentSessionId: string): Promise<void> {
    const record = this.get(resumeId);
    if (record !== undefined && record.agentSessionId !== agentSessionId) await this.#change(record, { agentSessionId });
  }

  /** Takes over what others have changed in the dossiers; gives the number of Sessions whose access changed. */
  async reconcileRuntimeBindings(): Promise<number> {
    let changed = 0;
    for await (const owner of unhurried(this.#records.values())) {
      await this.#bindings.run(async () => {
        const { ai } = (await this.#dossiers.read(owner).catch((err: unknown) => tellUnread(this.#log, owner, err))) ?? {};
        const record = this.get(owner.resumeId);
        // A dossier that says nothing of it takes no access away.
        if (record === undefined || ai === undefined || sameBinding(ai, record.runtimeBinding)) return;
        this.#put(record, { runtimeBinding: ai });
        changed += 1;
      });
    }
    if (changed > 0) await this.flush();
    return changed;
  }

  /** The one way to change the access of a Session; it must not run. */
  replaceRuntimeBinding(owner: DossierOwner, runtimeBinding: SessionRuntimeBinding): Promise<ResumeIdentityRecord> {
    return this.#bindings.run(async () => {
      this.#found(owner.resumeId, owner);
      await this.#dossiers.replace(owner, runtimeBinding);
      return this.#change(this.#found(owner.resumeId, owner), { runtimeBinding });
    });
  }

  /** Without a name, the Session goes by its other ones. */
  async setDisplayName({ resumeId, wsId }: { resumeId: string; wsId: string }, name?: string): Promise<ResumeIdentityRecord> {
    const displayName = await this.#dossiers.setDisplayName(this.#found(resumeId, { wsId }), name);
    const record = { ...this.#found(resumeId, { wsId }), displayName };
    this.#records.set(resumeId, record);
    return record;
  }

  /** For a workspace that departs. `successors` leads from its Sessions to those that go on with their work. */
  retireWorkspace(
    wsId: string,
    { reason, successors = {} }: { reason: string; successors?: Readonly<Record<string, string>> | undefined },
  ) {
    const retiredAt = this.#clock.now();
    return this.#changeAll(
      this.list(wsId).map((record) => {
        const { resumeId } = record;
        const successorResumeId = Object.hasOwn(successors, resumeId) ? successors[resumeId] : record.successorResumeId;
        return [record, { lifecycle: 'retired', retiredAt, retirementReason: reason, successorResumeId }];
      }),
    );
  }

  /** For a workspace that comes back. */
  recallWorkspace(wsId: string) {
    const retired = this.list(wsId).filter(({ lifecycle }) => lifecycle === 'retired');
    const active = { lifecycle: 'active', retiredAt: undefined, retirementReason: undefined, successorResumeId: undefined } as const;
    return this.#changeAll(retired.map((record) => [record, active]));
  }

  /** Settles once the file holds every change made before. */
  async flush(): Promise<void> {
    try {
      await this.#file.save();
    } catch (err) {
      this.#log.warn('resume_registry.flush_failed', { err });
      throw err;
    }
  }

  #found(resumeId: string, owner: { wsId: string; agent?: string }): ResumeIdentityRecord {
    const record = this.get(resumeId);
    if (record === undefined) throw new ResumeIdentityError('not_found', `resume identity ${resumeId} was not found`);
    checkOwner(record, owner);
    return record;
  }

  #put(record: ResumeIdentityRecord, changes: Partial<ResumeIdentityRecord>): ResumeIdentityRecord {
    const changed = { ...record, ...changes, updatedAt: this.#clock.now() };
    this.#records.set(changed.resumeId, changed);
    return changed;
  }

  async #change(record: ResumeIdentityRecord, changes: Partial<ResumeIdentityRecord>): Promise<ResumeIdentityRecord> {
    const changed = this.#put(record, changes);
    await this.flush();
    return changed;
  }

  async #changeAll(changes: readonly [ResumeIdentityRecord, Partial<ResumeIdentityRecord>][]): Promise<ResumeIdentityRecord[]> {
    const changed = changes.map(([record, change]) => this.#put(record, change));
    if (changed.length > 0) await this.flush();
    return changed;
  }
}

function checkOwner({ resumeId, wsId, agent, lifecycle }: ResumeIdentityRecord, asked: { wsId: string; agent?: string }): void {
  if (asked.agent !== undefined && (asked.agent !== agent || asked.wsId !== wsId)) {
    throw new ResumeIdentityError('wrong_owner', `resume identity ${resumeId} belongs to ${wsId}/${agent}`);
  }
  if (asked.wsId !== wsId) throw new ResumeIdentityError('wrong_workspace', `resume identity ${resumeId} belongs to ${wsId}`);
  if (lifecycle === 'retired') throw new ResumeIdentityError('retired', `resume identity ${resumeId} is retired`);
}

/** Its launches are refused until the dossier is repaired, since they read it first: a Session never goes on with another access. */
function tellUnread(log: Pick<StructuredLogger, 'warn'>, { wsId, resumeId, agent }: DossierOwner, err: unknown): undefined {
  log.warn('resume_registry.dossier_unusable', { wsId, resumeId, agent, err });
}

function parseRegistry(content: unknown): z.infer<typeof storedSchema>[] {
  if (content === undefined) return [];
  if (!isRecord(content) || content['version'] !== 1 || !Array.isArray(content['records'])) {
    throw new Error('resume-identities.json has an unsupported shape');
  }
  return content['records'].map((record: unknown) => {
    const { data } = storedSchema.safeParse(record);
    if (data === undefined) throw new Error('resume-identities.json contains an invalid record');
    return data;
  });
}

/** Reading thousands of dossiers takes a while, in which others get their turns. */
async function* unhurried<T>(items: Iterable<T>): AsyncGenerator<T> {
  let given = 0;
  for (const item of items) {
    given += 1;
    if (given % 50 === 0) await setImmediate();
    yield item;
  }
}
