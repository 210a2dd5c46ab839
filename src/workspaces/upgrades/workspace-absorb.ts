// Takes the owner's files of one workspace over into another, as reviewed and in one commit, and sends the first one away.
import { join } from 'node:path';
import { commitPaths, commitUnsaved, createJournaledChanges, findCommit, unstagePaths } from '../git-commit.ts';
import type { WorkspaceCatalog } from '../lifecycle/workspace-catalog.ts';
import type { WorkspaceLifecycleManager } from '../lifecycle/workspace-lifecycle.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import {
  ABSORB_GIT_LIMITS,
  destinationOf,
  planAbsorb,
  readAnyPath,
  refuseUnlessReviewed,
  WorkspaceAbsorbError,
  type AbsorbEntry,
  type AbsorbResolution,
  type WorkspaceAbsorbPlan,
} from './absorb-plan.ts';
import {
  closeAbsorbTransaction,
  copyInto,
  prepareTransaction,
  readAbsorbJournal,
  undoAbsorb,
  type WorkspaceAbsorbJournal,
} from './absorb-transaction.ts';
import { untouchedCheck } from './managed-files.ts';
import type { UpgradeOptions } from './upgrade-engine.ts';

export interface WorkspaceAbsorbRequest {
  targetWorkspaceId: string;
  sourceWorkspaceId: string;
  planDigest: string;
  /** For each conflict. */
  resolutions?: Readonly<Record<string, AbsorbResolution>> | undefined;
}

export interface WorkspaceAbsorbResult {
  sourceWorkspaceId: string;
  targetWorkspaceId: string;
  commit: string;
  changedPaths: string[];
  skippedPaths: string[];
  /** Where the source lies now. */
  departedDir: string;
}

export interface WorkspaceAbsorbOptions extends UpgradeOptions {
  catalog: Pick<WorkspaceCatalog, 'get' | 'markAbsorbed'>;
  lifecycle: Pick<WorkspaceLifecycleManager, 'assess' | 'offboardWithinOperation' | 'restore' | 'restoreWithinOperation'>;
}

const TRAILER = 'Brivora-Absorb-Plan: ';
/** The catalogue's proof of an absorb. An agent can write the journal, which may then name any workspace. */
const notesOf = (planDigest: string): string => `User files were reviewed and copied by Workspace Absorb plan ${planDigest}.`;

export type WorkspaceAbsorbManager = ReturnType<typeof createWorkspaceAbsorb>;

export function createWorkspaceAbsorb({ registry, catalog, lifecycle, guard, git, activity, log }: WorkspaceAbsorbOptions) {
  const journaled = createJournaledChanges(git);

  function requireActive(id: string): WorkspaceMeta {
    const workspace = registry.get(id);
    if (workspace === undefined) throw new WorkspaceAbsorbError('not_found', `Workspace is not active: ${id}`);
    return workspace;
  }

  async function buildPlan(targetId: string, sourceId: string, signal?: AbortSignal) {
    const [target, source] = [requireActive(targetId), requireActive(sourceId)];
    // What an earlier absorb has left would be overwritten by the next one, or go away with the source.
    for (const workspace of [target, source]) await recoverTarget(workspace, [targetId, sourceId]);
    const assessment = await lifecycle.assess(sourceId);
    if (assessment === undefined) throw new WorkspaceAbsorbError('not_found', 'Source Workspace is not active.');
    const activities = { source: activity(sourceId), target: activity(targetId) };
    return { target, source, ...(await planAbsorb({ source, target, git, assessment, activity: activities, signal })) };
  }

  async function applyLocked(request: WorkspaceAbsorbRequest): Promise<WorkspaceAbsorbResult> {
    const { targetWorkspaceId, sourceWorkspaceId, planDigest } = request;
    const { target, source, plan, compared } = await buildPlan(targetWorkspaceId, sourceWorkspaceId);
    refuseUnlessReviewed(plan, planDigest);
    const resolutions = new Map(Object.entries(request.resolutions ?? {}));
    const skippedPaths: string[] = [];
    const copies = new Map<string, { from: string; file: AbsorbEntry }>();
    const replaced = new Map<string, AbsorbEntry>();
    for (const { file, source: sourceEntry, target: targetEntry } of compared) {
      const path = destinationOf(file, resolutions.get(file.path), plan);
      if (path === undefined) {
        skippedPaths.push(file.path);
        continue;
      }
      copies.set(path, { from: file.path, file: sourceEntry });
      if (path === file.path && targetEntry !== undefined && targetEntry !== 'other') replaced.set(path, targetEntry);
    }
    const changedPaths = [...copies.keys()].toSorted();
    const { dir } = target;
    const limits = { timeoutMs: commitTimeout([...replaced.values(), ...[...copies.values()].map(({ file }) => file)]) };

    const targetHead = (await git.run(['rev-parse', 'HEAD'], dir, ABSORB_GIT_LIMITS)).trim();
    const touchedPaths = changedPaths.map((path) => ({ path, existed: replaced.has(path), written: copies.get(path)?.file.fingerprint }));
    let departedDir = '';
    const absorb = async () => {
      await prepareTransaction(dir, { sourceWorkspaceId, targetWorkspaceId, targetHead, planDigest, touchedPaths }, replaced);
      await commitUnsaved(git, dir, [...replaced.keys()], { message: 'workspace: keep edits before an absorb', ...limits });
      const offboarded = await lifecycle.offboardWithinOperation({
        id: sourceWorkspaceId,
        reason: `Absorbed into ${target.tag}`,
        notes: notesOf(planDigest),
      });
      departedDir = (offboarded.ok && offboarded.workspace.departedDir) || '';
      if (departedDir === '') {
        throw new WorkspaceAbsorbError('offboard_failed', offboarded.ok ? 'Source Workspace archive path is missing.' : offboarded.message);
      }
      for (const [path, { from, file }] of copies) {
        const onlyIf = untouchedCheck(join(dir, path));
        const isReviewed = (await isUnchanged(departedDir, from, file)) && (await isUnchanged(dir, path, replaced.get(path)));
        // Not synced, since there may be thousands of files, and the source keeps its own.
        const copy = { from: join(departedDir, from), mode: file.mode, sync: false, onlyIf };
        if (!isReviewed || !(await copyInto(dir, path, copy))) {
          const message = `${from} was changed during the absorb. Review the refreshed plan before absorbing.`;
          throw new WorkspaceAbsorbError('stale_plan', message);
        }
      }
      const subject = `workspace: absorb ${source.tag} into ${target.tag}`;
      const message = `${subject}\n\nBrivora-Absorb-Source: ${sourceWorkspaceId}\n${TRAILER}${planDigest}`;
      return commitPaths(git, dir, changedPaths, { message, ...limits });
    };
    const commit = await journaled.run(dir, absorb, () => settle(target, [targetWorkspaceId, sourceWorkspaceId]));
    log.info('workspace_absorb.applied', { sourceWorkspaceId, targetWorkspaceId, commit, changedPaths, skippedPaths });
    return { sourceWorkspaceId, targetWorkspaceId, commit, changedPaths, skippedPaths, departedDir };
  }

  const settle = (target: WorkspaceMeta, leasedIds?: readonly string[]): Promise<string | undefined> =>
    recoverTarget(target, leasedIds).catch((err: unknown): undefined => {
      log.error('workspace_absorb.recovery_failed', { targetWorkspaceId: target.id, err });
    });

  /**
   * Finishes an absorb that has its commit, which it gives, and undoes one that has none. `leasedIds` are the workspaces that the
   * caller has leased.
   */
  async function recoverTarget(target: WorkspaceMeta, leasedIds: readonly string[] = []): Promise<string | undefined> {
    const { id: targetWorkspaceId, dir } = target;
    const journal = await readAbsorbJournal(dir);
    if (journal === undefined) {
      await closeAbsorbTransaction(dir); // what is left of one that is over
      return undefined;
    }
    const { sourceWorkspaceId, planDigest, targetHead } = journal;
    const source = catalog.get(sourceWorkspaceId);
    const hasLeft = source?.lifecycle !== 'active' && source?.handoff?.notes === notesOf(planDigest);
    await journaled.clearStaleLocks(dir);
    const commit = await findCommit(git, dir, TRAILER + planDigest, ABSORB_GIT_LIMITS, `${targetHead}..HEAD`);
    if (commit !== undefined) {
      if (hasLeft && source.lifecycle === 'departed') await catalog.markAbsorbed({ id: sourceWorkspaceId, targetWorkspaceId, commit });
    } else {
      const [undone, back] = await Promise.allSettled([
        restoreTargetTransaction(dir, journal),
        hasLeft ? restoreSource(journal, leasedIds) : undefined,
      ]);
      if (undone.status === 'rejected') throw undone.reason;
      if (back.status === 'rejected') throw back.reason;
      log.warn('workspace_absorb.rolled_back', { sourceWorkspaceId, targetWorkspaceId, edited: undone.value });
    }
    await closeAbsorbTransaction(dir);
    return commit;
  }

  async function restoreTargetTransaction(dir: string, journal: WorkspaceAbsorbJournal): Promise<string[]> {
    const edited = await undoAbsorb(dir, journal);
    const paths = journal.touchedPaths.map(({ path }) => path);
    await unstagePaths(git, dir, paths, ABSORB_GIT_LIMITS);
    return edited;
  }

  async function restoreSource(
    { sourceWorkspaceId: id, targetWorkspaceId }: WorkspaceAbsorbJournal,
    leasedIds: readonly string[],
  ): Promise<void> {
    if (registry.get(id) !== undefined) return;
    const restored = await (leasedIds.includes(id) ? lifecycle.restoreWithinOperation(id) : lifecycle.restore(id));
    if (restored.ok) return;
    if (restored.code === 'blocked') throw new Error(restored.message);
    // The owner finds it among those that have departed.
    log.error('workspace_absorb.source_restore_failed', { sourceWorkspaceId: id, targetWorkspaceId, err: restored.message });
  }

  return {
    /** What the target would take over, unless `signal` calls it off. Waits until no other operation holds one of the two. */
    async plan(targetWorkspaceId: string, sourceWorkspaceId: string, signal?: AbortSignal): Promise<WorkspaceAbsorbPlan> {
      assertDirection(targetWorkspaceId, sourceWorkspaceId);
      using _ = await guard.acquireManyWhenAvailable([targetWorkspaceId, sourceWorkspaceId], 'workspace-absorb-preview');
      return (await buildPlan(targetWorkspaceId, sourceWorkspaceId, signal)).plan;
    },

    /** Does what was reviewed, and nothing else. */
    async apply(request: WorkspaceAbsorbRequest): Promise<WorkspaceAbsorbResult> {
      const { targetWorkspaceId, sourceWorkspaceId } = request;
      assertDirection(targetWorkspaceId, sourceWorkspaceId);
      using lease = guard.acquireMany([targetWorkspaceId, sourceWorkspaceId], 'workspace-absorb');
      if (lease === null) {
        throw new WorkspaceAbsorbError('busy', 'One of these Workspaces is busy with another directory operation.');
      }
      return await applyLocked(request);
    },

    /**
     * Finishes or undoes what an earlier run of the system has left, once the other recoveries are over. To be called before an
     * agent works in a workspace; the targets concerned are leased until they are recovered.
     */
    async recover(others: Promise<void> = Promise.resolve()): Promise<void> {
      const concerned: WorkspaceMeta[] = [];
      for (const target of registry.list()) {
        const isOpen = await readAbsorbJournal(target.dir).then(Boolean, () => true);
        if (isOpen) concerned.push(target);
        else await closeAbsorbTransaction(target.dir).catch((err: unknown) => log.warn('workspace_absorb.left_over', { err }));
      }
      const leases = concerned.map(({ id }) => guard.acquire(id, 'workspace-absorb'));
      await others;
      for (const [index, target] of concerned.entries()) {
        await settle(target);
        leases[index]?.release();
      }
    },
  };
}

/** Git takes in some hundred files and some megabytes in a second, and fewer on a busy machine. */
const commitTimeout = (files: readonly AbsorbEntry[]): number =>
  ABSORB_GIT_LIMITS.timeoutMs + files.reduce((total, { size }) => total + 20 + size / 1000, 0);

function assertDirection(targetId: string, sourceId: string): void {
  if (targetId === sourceId) throw new WorkspaceAbsorbError('same_workspace', 'A Workspace cannot absorb itself.');
}

async function isUnchanged(workspace: string, path: string, expected: AbsorbEntry | undefined): Promise<boolean> {
  const entry = await readAnyPath(workspace, path);
  return entry !== 'other' && entry?.fingerprint === expected?.fingerprint;
}
