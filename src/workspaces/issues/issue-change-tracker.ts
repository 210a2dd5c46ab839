import { type Clock, systemClock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { turn } from '@corvask/base/turns.ts';
import * as z from 'zod';
import type { StructuredLogger } from '../../core/logger.ts';
import { readStored, tellOfOthers } from '../../core/owner-notices.ts';
import { ACTIVITY_UPDATE_COALESCE_MS, type ArtifactProvenanceStore } from '../../core/provenance-store.ts';
import type { ProvenanceMutation, ProvenanceOrigin } from '../../core/provenance.ts';
import { issueAuditSnapshot, issueMutation, issueMutationFingerprint, type IssueAuditSnapshot } from './issue-audit.ts';
import type { IssueRecord } from './issue-document.ts';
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

export interface IssueObservation extends Partial<Pick<ReadIssues, 'invalid'>> {
  workspaceId: string;
  issues: readonly IssueRecord[];
  /** Who gets the credit for what has changed. */
  origin: ProvenanceOrigin;
  now?: number;
}

interface IssueAct {
  workspaceId: string;
  issueId: string;
  origin: ProvenanceOrigin;
  at: number;
}

type SeenIssues = Map<string, Map<string, IssueAuditSnapshot>>;

/** How long somebody may still hold an Issue as he read it before it was changed. */
const STALE_READ_MS = 10_000;

export interface IssueChangeTrackerOptions {
  path: string;
  provenance: Pick<ArtifactProvenanceStore, 'append' | 'latest'>;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  clock?: Clock;
}

/**
 * Notices what was changed in Issues, whoever did it and however, and records it as somebody's. For that it remembers every
 * Issue as it was last seen. The first sight of a workspace records nothing.
 */
export class IssueChangeTracker {
  readonly #options: Required<IssueChangeTrackerOptions>;
  readonly #seen: SeenIssues;
  readonly #file: SnapshotFile;
  readonly #queue = new WriteQueue();
  /** What `change` has replaced a moment ago. */
  readonly #replaced = new Map<string, { row: IssueAuditSnapshot; at: number }>();

  private constructor(options: Required<IssueChangeTrackerOptions>, seen: SeenIssues) {
    this.#options = options;
    this.#seen = seen;
    const workspaces = () => Object.fromEntries([...seen].map(([id, rows]) => [id, Object.fromEntries(rows)]));
    this.#file = new SnapshotFile(options.path, () => jsonText({ version: 1, workspaces: workspaces() }), {
      mode: 0o600,
      ...tellOfOthers(options.log),
    });
  }

  static async load({ clock = systemClock, ...options }: IssueChangeTrackerOptions): Promise<IssueChangeTracker> {
    const seen = await readRows(options.path, options.log).catch((err: unknown) => {
      options.log.warn('issue_change_tracker.read_failed', { err });
      return new Map<string, Map<string, IssueAuditSnapshot>>();
    });
    return new IssueChangeTracker({ ...options, clock }, seen);
  }

  /** Takes in the Issues of a workspace as they were just read; what changed since is recorded as the origin's. */
  async observeWorkspace(observation: IssueObservation): Promise<void> {
    const hasChanged = await this.#queue.run(() => this.#observe(observation));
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
      const act = { workspaceId, issueId: issue.id, origin, at: this.#options.clock.now() };
      const rows = this.#seen.get(workspaceId);
      rows?.set(issue.id, issueAuditSnapshot(issue));
      if (previous !== undefined) this.#replaced.set(keyOf(act), { row: issueAuditSnapshot(previous), at: this.#options.clock.elapsed() });
      try {
        if (previous === undefined) await this.#recordCreated(act);
        else await this.#recordUpdated(act, issueMutation(previous, issue), issueAuditSnapshot(issue));
        if (rows !== undefined) await this.#file.save();
      } catch (err) {
        this.#options.log.warn('issue_change_tracker.record_failed', { wsId: workspaceId, issueId: issue.id, err });
      }
      return result;
    });
  }

  /** Gives whether anything is to be written. */
  async #observe(observation: IssueObservation): Promise<boolean> {
    const { workspaceId, issues, invalid = [], origin, now: at = this.#options.clock.now() } = observation;
    const known = this.#seen.get(workspaceId);
    // A file that somebody is just saving, or has to repair, is no new Issue afterwards.
    const rows = new Map([...(known ?? [])].filter(([issueId]) => invalid.some(({ id }) => id === issueId)));
    let changed = known?.size !== issues.length + rows.size;
    for (const issue of issues) {
      await turn();
      const act = { workspaceId, issueId: issue.id, origin, at };
      const before = known?.get(issue.id);
      const read = issueAuditSnapshot(issue);
      const row = before !== undefined && this.#wasReplaced(act, read) ? before : read;
      rows.set(issue.id, row);
      if (known === undefined) continue;
      const mutation = before && issueMutation(before, row);
      if (before !== undefined && mutation === undefined) continue;
      changed = true;
      if (before === undefined) await this.#recordCreated(act);
      else await this.#recordUpdated(act, mutation, row);
    }
    if (changed) this.#seen.set(workspaceId, rows);
    return changed;
  }

  /** Whether the Issue was read before its last `change`, and is only told of now. */
  #wasReplaced(act: IssueAct, row: IssueAuditSnapshot): boolean {
    const replaced = this.#replaced.get(keyOf(act));
    if (replaced === undefined) return false;
    if (this.#options.clock.elapsed() - replaced.at < STALE_READ_MS) return issueMutation(replaced.row, row) === undefined;
    this.#replaced.delete(keyOf(act));
    return false;
  }

  async #recordCreated({ workspaceId, issueId, origin, at }: IssueAct): Promise<void> {
    const artifact = { kind: 'issue', workspaceId, issueId } as const;
    if (this.#options.provenance.latest({ artifact, action: 'created' }) !== null) return;
    await this.#options.provenance.append({
      artifact,
      action: 'created',
      origin,
      at,
      fingerprint: `issue:${workspaceId}:${issueId}:created`,
    });
  }

  async #recordUpdated(
    { workspaceId, issueId, origin, at }: IssueAct,
    mutation: ProvenanceMutation | undefined,
    state: IssueAuditSnapshot,
  ): Promise<void> {
    const reached = mutation && { mutation, fingerprint: issueMutationFingerprint(workspaceId, issueId, state) };
    await this.#options.provenance.append(
      { artifact: { kind: 'issue', workspaceId, issueId }, action: 'updated', origin, at, ...reached },
      { coalesceWithinMs: ACTIVITY_UPDATE_COALESCE_MS },
    );
  }
}

const keyOf = ({ workspaceId, issueId }: IssueAct): string => `${workspaceId} ${issueId}`;

async function readRows(path: string, log: Pick<StructuredLogger, 'tellOwner'>): Promise<SeenIssues> {
  const { workspaces = {} } = (await readStored(path, (content) => fileSchema.parse(content), log)) ?? {};
  return new Map(
    Object.entries(workspaces)
      .filter(([, rows]) => isRecord(rows))
      .map(([id, rows]) => [id, new Map(Object.entries(rows as object).flatMap(([issueId, row]) => (isRow(row) ? [[issueId, row]] : [])))]),
  );
}

const isRow = (row: unknown): row is IssueAuditSnapshot => rowSchema.safeParse(row).success;
