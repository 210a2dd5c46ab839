import { type Clock, systemClock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { turn } from '@corvask/base/turns.ts';
import * as z from 'zod';
import type { StructuredLogger } from '../../core/logger.ts';
import { readStored, foreignChangeListener } from '../../core/stored-file.ts';
import { ACTIVITY_UPDATE_COALESCE_MS, type ArtifactProvenanceStore } from '../../core/provenance-store.ts';
import type { ProvenanceMutation, ProvenanceOrigin, ProvenanceRecord } from '../../core/provenance.ts';
import { issueAuditSnapshot, issueMutation, issueMutationFingerprint, type IssueAuditSnapshot } from './issue-audit.ts';
import type { IssueTitles } from '../sessions/session-title.ts';
import { issueKey, type IssueName } from './issue-key.ts';
import type { IssueRecord } from './issue-document.ts';
import { titleFromId } from './issue-title.ts';
import type { ReadIssues } from './workspace-issues.ts';

const text = z.string();
const rowSchema = z.looseObject({
  title: text,
  status: text,
  priority: text,
  assignee: text,
  schedule: text.optional(),
  agent: text.optional(),
  whatHash: text,
});
const fileSchema = z.object({ version: z.literal(1), workspaces: z.record(text, z.unknown()) });

export interface WorkspaceObservation extends Partial<Pick<ReadIssues, 'invalid'>> {
  workspaceId: string;
  issues: readonly IssueRecord[];
  /** The author of the changes. */
  origin: ProvenanceOrigin;
}

interface IssueAct {
  workspaceId: string;
  issueId: string;
  origin: ProvenanceOrigin;
  at: number;
}

type SnapshotsByWorkspace = Map<string, Map<string, IssueAuditSnapshot>>;

/** The changes of a field of an Issue, such as "what", the newest first. */
export const taskChanges = (
  provenance: Pick<ArtifactProvenanceStore, 'list'>,
  { workspaceId, issueId }: IssueName,
  field: string,
): ProvenanceRecord[] =>
  provenance
    .list({ artifact: { kind: 'issue', workspaceId, issueId }, action: 'updated', limit: 1000 })
    .filter(({ mutation }) => mutation?.fields.some((change) => change.field === field));

const changeNames = { what: 'the task was written anew', status: 'the status was changed', schedule: 'the schedule was changed' };

/** What of an Issue was changed last after a time, for an agent that was told otherwise. Agents note by its status what they are doing. */
export const changesSince = (provenance: Pick<ArtifactProvenanceStore, 'list'>, issue: IssueName, since: number) =>
  Object.entries(changeNames).flatMap(([field, name]) => {
    const { at } = taskChanges(provenance, issue, field).find(({ origin }) => field === 'what' || origin.kind !== 'session') ?? { at: 0 };
    return at > since ? [{ at, name }] : [];
  });

/** How long after a change a reader may still report the Issue as it was before. */
const STALE_READ_MS = 10_000;

export interface IssueChangeTrackerOptions {
  path: string;
  provenance: Pick<ArtifactProvenanceStore, 'append' | 'latest'>;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  clock?: Clock;
  /** When the owner has last talked to an agent. What he changes before and after that is told apart. */
  lastTalkAt?: () => number;
  /** Called for each Issue that is made by `change`. */
  onCreated?: (workspaceId: string, issueId: string) => void;
}

/**
 * Records every change of an Issue with its author, also those that are made in the file itself. For that it keeps a snapshot of each
 * Issue. The first snapshots of a workspace record nothing.
 */
export class IssueChangeTracker {
  readonly #options: Required<IssueChangeTrackerOptions>;
  readonly #snapshots: SnapshotsByWorkspace;
  readonly #file: SnapshotFile;
  readonly #queue = new WriteQueue();
  /** The latest version that `change` has replaced, by Issue. */
  readonly #replacedVersions = new Map<string, { row: IssueAuditSnapshot; at: number }>();

  private constructor(options: Required<IssueChangeTrackerOptions>, snapshots: SnapshotsByWorkspace) {
    this.#options = options;
    this.#snapshots = snapshots;
    const workspaces = () => Object.fromEntries([...snapshots].map(([id, rows]) => [id, Object.fromEntries(rows)]));
    this.#file = new SnapshotFile(options.path, () => jsonText({ version: 1, workspaces: workspaces() }), {
      mode: 0o600,
      onForeignChange: foreignChangeListener(options.log),
    });
  }

  static async load({
    clock = systemClock,
    lastTalkAt = () => -Infinity,
    onCreated = () => undefined,
    ...options
  }: IssueChangeTrackerOptions): Promise<IssueChangeTracker> {
    const snapshots = await readRows(options.path, options.log).catch((err: unknown) => {
      options.log.warn('issue_change_tracker.read_failed', { err });
      return new Map<string, Map<string, IssueAuditSnapshot>>();
    });
    return new IssueChangeTracker({ ...options, clock, lastTalkAt, onCreated }, snapshots);
  }

  /** As the Issue was last read. One that isn't there any more is called by its id. */
  readonly titleOf: IssueTitles = (workspaceId, issueId) =>
    this.#snapshots.get(workspaceId)?.get(issueId)?.title.trim() || titleFromId(issueId);

  /** Takes in the Issues of a workspace as they were just read; what changed since is recorded as the origin's. */
  async observeWorkspace(observation: WorkspaceObservation): Promise<void> {
    const hasChanged = await this.#queue.run(() => this.#observeNow(observation));
    if (hasChanged) await this.#file.save(); // one write for all workspaces that are seen at once
  }

  /**
   * Runs a change of an Issue and records it as the origin's, before a reader of the new file can take it for an edit by
   * hand. What was changed stays changed when it cannot be recorded. The task must not use the tracker itself.
   */
  change<T extends { ok: false } | { ok: true; issue: IssueRecord; previous?: IssueRecord }>(
    { workspaceId, origin }: { workspaceId: string; origin: ProvenanceOrigin },
    task: () => Promise<T>,
  ): Promise<T> {
    return this.#queue.run(async () => {
      const result = await task();
      if (!result.ok) return result;
      const { issue, previous } = result;
      if (previous === undefined) this.#options.onCreated(workspaceId, issue.id);
      const act = { workspaceId, issueId: issue.id, origin, at: this.#options.clock.now() };
      const rows = this.#snapshots.get(workspaceId);
      rows?.set(issue.id, issueAuditSnapshot(issue));
      if (previous !== undefined)
        this.#replacedVersions.set(issueKey(act), { row: issueAuditSnapshot(previous), at: this.#options.clock.elapsed() });
      try {
        if (previous === undefined) await this.#recordCreated(act, `:${act.at}`);
        else await this.#recordUpdated(act, issueMutation(previous, issue), issueAuditSnapshot(issue));
        if (rows !== undefined) await this.#file.save();
      } catch (err) {
        this.#options.log.warn('issue_change_tracker.record_failed', { wsId: workspaceId, issueId: issue.id, err });
      }
      return result;
    });
  }

  /** Gives whether anything is to be written. */
  async #observeNow(observation: WorkspaceObservation): Promise<boolean> {
    const { workspaceId, issues, invalid = [], origin } = observation;
    const at = this.#options.clock.now();
    const previousRows = this.#snapshots.get(workspaceId);
    // An unreadable file is half saved or damaged. Its Issue keeps its snapshot, so that it doesn't count as new afterwards.
    const rows = new Map([...(previousRows ?? [])].filter(([issueId]) => invalid.some(({ id }) => id === issueId)));
    let changed = previousRows?.size !== issues.length + rows.size;
    for (const issue of issues) {
      await turn();
      const act = { workspaceId, issueId: issue.id, origin, at };
      const before = previousRows?.get(issue.id);
      const current = issueAuditSnapshot(issue);
      const row = before !== undefined && this.#wasReplaced(act, current) ? before : current;
      rows.set(issue.id, row);
      if (previousRows === undefined) continue;
      const mutation = before && issueMutation(before, row);
      if (before !== undefined && mutation === undefined) continue;
      changed = true;
      if (before === undefined) await this.#recordCreated(act);
      else await this.#recordUpdated(act, mutation, row);
    }
    if (changed) this.#snapshots.set(workspaceId, rows);
    return changed;
  }

  /** Whether the Issue was read before its last `change`, and is only reported now. */
  #wasReplaced(act: IssueAct, row: IssueAuditSnapshot): boolean {
    const replaced = this.#replacedVersions.get(issueKey(act));
    if (replaced === undefined) return false;
    if (this.#options.clock.elapsed() - replaced.at < STALE_READ_MS) return issueMutation(replaced.row, row) === undefined;
    this.#replacedVersions.delete(issueKey(act));
    return false;
  }

  /** An Issue whose file was only away is recorded once. One that is made again, as `occasion` tells, has a new creator. */
  async #recordCreated({ workspaceId, issueId, origin, at }: IssueAct, occasion = ''): Promise<void> {
    const artifact = { kind: 'issue', workspaceId, issueId } as const;
    if (occasion === '' && this.#options.provenance.latest({ artifact, action: 'created' }) !== null) return;
    await this.#options.provenance.append({
      artifact,
      action: 'created',
      origin,
      at,
      fingerprint: `issue:${workspaceId}:${issueId}:created${occasion}`,
    });
  }

  async #recordUpdated(
    { workspaceId, issueId, origin, at }: IssueAct,
    mutation: ProvenanceMutation | undefined,
    state: IssueAuditSnapshot,
  ): Promise<void> {
    const { provenance, lastTalkAt } = this.#options;
    const artifact = { kind: 'issue', workspaceId, issueId } as const;
    const update = { artifact, action: 'updated', origin, at, ...(mutation && { mutation }) } as const;
    const fingerprint = mutation && issueMutationFingerprint(workspaceId, issueId, state);
    const coalescing = { coalesceWithinMs: Math.min(ACTIVITY_UPDATE_COALESCE_MS, at - lastTalkAt()) };
    const { id } = await provenance.append({ ...update, fingerprint }, coalescing);
    // What is put back to an earlier state is changed once more, though that state has a record.
    if (id !== provenance.latest({ artifact, action: 'updated' })?.id) await provenance.append(update, coalescing);
  }
}

async function readRows(path: string, log: Pick<StructuredLogger, 'tellOwner'>): Promise<SnapshotsByWorkspace> {
  const { workspaces = {} } = (await readStored(path, (content) => fileSchema.parse(content), log)) ?? {};
  return new Map(
    Object.entries(workspaces)
      .filter(([, rows]) => isRecord(rows))
      .map(([id, rows]) => [
        id,
        new Map(Object.entries(rows as object).flatMap(([issueId, row]) => (validSnapshot(row) ? [[issueId, row]] : []))),
      ]),
  );
}

const validSnapshot = (row: unknown): row is IssueAuditSnapshot => rowSchema.safeParse(row).success;
