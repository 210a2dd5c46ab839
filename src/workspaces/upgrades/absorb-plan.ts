// What one workspace would take over from another, and why that may be refused.
import { createHash } from 'node:crypto';
import { join, posix } from 'node:path';
import { foreignFileChunks } from '@corvask/base/read-text.ts';
import { turn } from '@corvask/base/turns.ts';
import { gitStatus } from '../git-views.ts';
import type { Git } from '../git.ts';
import type { OffboardingAssessment, WorkspaceRuntimeActivity } from '../lifecycle/offboarding-assessment.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { entryAt, parentPathIssue } from './managed-files.ts';
import { PlanError } from './reviewed-plan.ts';

/** What to do with a file that the target has too, but not the same. */
export type AbsorbResolution = 'source' | 'target' | 'both';

export interface WorkspaceAbsorbFile {
  path: string;
  status: 'ready' | 'duplicate' | 'conflict';
  /**
   * Follows from `status` through `FILE_VERDICTS`; only `choose` needs a resolution from the
   * caller.
   */
  operation: 'add' | 'skip' | 'choose';
  /** Null where there is no text to show. */
  sourcePreview: string | null;
  /**
   * Also null when the target has nothing at the path or something other than a plain file.
   */
  targetPreview: string | null;
  /**
   * Also true when the preview was dropped for lack of room. So null with true means text that was
   * left out, and null with false means no text.
   */
  sourceTruncated: boolean;
  targetTruncated: boolean;
  sourceSize: number;
  /**
   * Null both for an absent target and for one that is no plain file; `canUseSource` is false only
   * for the latter.
   */
  targetSize: number | null;
  /** Whether the source's file may take the place of the target's. */
  canUseSource: boolean;
  /** Where it goes when both are kept. */
  keepBothPath: string;
}

export interface WorkspaceAbsorbPlan {
  source: { id: string; tag: string };
  target: { id: string; tag: string };
  /** The directory of the target that takes what both have. */
  importRoot: string;
  /**
   * Covers both ids, the import root and the path, status and fingerprints of each compared file.
   * Activity and blockers are not part of it.
   */
  planDigest: string;
  blocked: boolean;
  blockers: ('source_active_sessions' | 'target_active_sessions' | 'target_staged_changes')[];
  activity: { source: WorkspaceRuntimeActivity; target: WorkspaceRuntimeActivity };
  sourceInventory: { sessions: number; resumeIds: number; openIssues: string[]; scheduledIssues: string[]; dirtyFiles: number };
  files: WorkspaceAbsorbFile[];
  /**
   * `excluded` counts listed paths without an entry in `files`, and `bytes` adds up the source
   * sizes of duplicates and conflicts too.
   */
  summary: Record<'ready' | 'duplicates' | 'conflicts' | 'excluded' | 'bytes', number>;
}

export type WorkspaceAbsorbErrorCode =
  | 'same_workspace'
  | 'not_found'
  | 'busy'
  | 'staged_changes'
  | 'stale_plan'
  | 'unresolved_conflict'
  | 'invalid_resolution'
  | 'offboard_failed'
  | 'file_too_large'
  | 'unreadable_name';

export class WorkspaceAbsorbError extends PlanError<WorkspaceAbsorbErrorCode, WorkspaceAbsorbPlan> {
  override name = 'WorkspaceAbsorbError';
}

export const ABSORB_GIT_LIMITS = { timeoutMs: 20_000, maxOutputBytes: 32 * 1024 * 1024 };
/** Each is read to its end and committed. */
const MAX_FILE_BYTES = 1e9;
const PREVIEW_LIMIT = 8000;
/** The limit for all previews of new files together, and likewise of duplicates and of conflicts: they must fit an answer. */
const ALL_PREVIEWS_CHARS = 8_000_000;

/** Directories that every workspace has itself, or that can be made again. */
const ROOT_FILES = new Set(['README.md', 'AGENTS.md', 'CLAUDE.md', '.gitignore', '.gitattributes', 'opencode.json', '.env']);
/**
 * The directory names count only at the root and only with a slash after them: `dist/a.js` stays
 * behind, while `packages/x/dist/a.js` and a plain file named `dist` may go. `.env.local` matches,
 * `.envrc` does not.
 */
const OWN_DIRECTORIES =
  /^(\.git|\.nerith|\.agents|\.claude|\.pi|\.codex|\.pi-agent|node_modules|dist|build|\.next|\.turbo|coverage)\/|^\.env\./;

/**
 * Takes only normalized relative paths, so `./a`, `a/../b` and `/a` are out. The trailing slash
 * matters because Git lists an untracked nested repository as `sub/`, which is no single file.
 */
const isTransferablePath = (path: string): boolean =>
  !posix.isAbsolute(path) &&
  !/^\\|\0|(^|\/)\.\.(\/|$)|\/$/.test(path) &&
  posix.normalize(path) === path &&
  !ROOT_FILES.has(path) &&
  !OWN_DIRECTORIES.test(path);

export interface AbsorbEntry {
  /**
   * SHA-256 of the content alone, so two files that differ only in their mode count as duplicates.
   */
  fingerprint: string;
  size: number;
  preview: string | null;
  truncated: boolean;
  mode: number;
}

/** A file of any size as it is now; undefined when there is nothing, "other" for anything that is no plain file in plain directories. */
export async function readAnyPath(workspace: string, path: string, signal?: AbortSignal): Promise<AbsorbEntry | 'other' | undefined> {
  if (parentPathIssue(workspace, path) !== undefined) return 'other';
  const file = join(workspace, path);
  const stats = entryAt(file);
  // Gives undefined when there is no entry at all, and `other` for a link, a directory or the
  // like.
  if (!stats?.isFile()) return stats && 'other';
  // Checked before reading starts; a file of exactly 1e9 bytes still passes.
  if (stats.size > MAX_FILE_BYTES) {
    const message = `${path} has ${Math.round(stats.size / 1e9)} GB, and files above ${MAX_FILE_BYTES / 1e9} GB are not taken over. Move it out of the Workspace first.`;
    throw new WorkspaceAbsorbError('file_too_large', message);
  }
  const hash = createHash('sha256');
  // `fatal` makes invalid UTF-8 throw, which is how a binary file is noticed. `ignoreBOM` keeps a
  // byte order mark in the text.
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  let text: string | null = '';
  let size = 0;
  // Streaming holds back a character that is split between two chunks. The call without a chunk
  // flushes the decoder, so a file that ends within a character becomes null as well. Null is
  // final.
  const read = (chunk?: Buffer) => {
    if (text === null) return;
    try {
      const more = decoder.decode(chunk, { stream: chunk !== undefined });
      // Each chunk is tested even when the preview is full, since a NUL near the end still means
      // no text. Text grows until it is longer than the limit, not just equal to it: 8000
      // characters plus a chunk of 5 give 8005, from which `truncated` is told.
      text = /[\0\uFFFD]/.test(more) ? null : text.length > PREVIEW_LIMIT ? text : text + more;
    } catch {
      text = null;
    }
  };
  for (const chunk of foreignFileChunks(file)) {
    await turn();
    // Between chunks, so that a caller who leaves does not have to wait for the end of a large
    // file.
    signal?.throwIfAborted();
    // Counts the bytes that were read, not `stats.size`, so size and fingerprint describe the same
    // content even if the file changes meanwhile.
    size += chunk.length;
    hash.update(chunk);
    read(chunk);
  }
  read();
  // The cast is needed because TypeScript does not see the assignments inside `read` and takes
  // `text` for a string.
  const preview = text as string | null;
  return {
    fingerprint: hash.digest('hex'),
    size,
    preview: preview?.slice(0, PREVIEW_LIMIT) ?? null,
    truncated: (preview?.length ?? 0) > PREVIEW_LIMIT,
    mode: stats.mode & 0o777,
  };
}

/** A name that is no UTF-8 opens nothing once it was read as text, so its file would stay behind unsaid. */
async function assertReadableNames(workspace: string, paths: readonly string[], git: Git): Promise<void> {
  // A file whose name really contains U+FFFD is found under it and passes; only names that lead to
  // nothing are suspect.
  const unreadable = paths.filter((path) => path.includes('\uFFFD') && isTransferablePath(path) && !entryAt(join(workspace, path)));
  if (unreadable.length === 0) return;
  // A tracked file that was deleted has no entry either, yet nothing of it could be left behind,
  // so it is no reason to refuse.
  const deleted = (await git.run(['ls-files', '--deleted', '-z'], workspace, ABSORB_GIT_LIMITS)).split('\0');
  const path = unreadable.find((one) => !deleted.includes(one));
  if (path === undefined) return;
  const message = `The name of ${path} has letters in an old encoding, so it can't be taken over. Rename it in the source Workspace first.`;
  throw new WorkspaceAbsorbError('unreadable_name', message);
}

/**
 * A tag `My Notes!` with an id ending in `a1b2c3` gives `imports/My-Notes-a1b2c3`. A tag without
 * one usable character becomes `workspace`.
 */
function chooseImportRoot(source: WorkspaceMeta, target: string): string {
  const entryOf = (path: string) => entryAt(join(target, path));
  const name = `${source.tag.replace(/[^A-Za-z0-9._-]+/g, '-').replace(/^-+|-+$/g, '') || 'workspace'}-${source.id.slice(-6)}`;
  const imports = entryOf('imports');
  // When `imports` is taken by something that is no directory, nothing can be put below it, so the
  // root moves to the top level.
  const base = imports === undefined || imports.isDirectory() ? `imports/${name}` : `imported-${name}`;
  // Tries the base, then `-2`, `-3` and so on until nothing has that name, so files kept beside
  // the target's meet no existing ones.
  for (let number = 1; ; number += 1) {
    const root = number === 1 ? base : `${base}-${number}`;
    if (entryOf(root) === undefined) return root;
  }
}

/**
 * Keeps the fingerprints and modes that `file` does not carry.
 */
export interface ComparedEntry {
  file: WorkspaceAbsorbFile;
  source: AbsorbEntry;
  target: AbsorbEntry | 'other' | undefined;
}

const FILE_VERDICTS = { ready: 'add', duplicate: 'skip', conflict: 'choose' } as const;

/**
 * Only reads, and leaves refusing a blocked plan to `refuseUnlessReviewed`. The same contents give
 * the same digest, so a reviewed plan can be computed anew and compared.
 */
export async function planAbsorb(options: {
  source: WorkspaceMeta;
  target: WorkspaceMeta;
  git: Git;
  assessment: OffboardingAssessment;
  activity: WorkspaceAbsorbPlan['activity'];
  /** Fires when the caller has disconnected. */
  signal?: AbortSignal | undefined;
}): Promise<{ plan: WorkspaceAbsorbPlan; compared: ComparedEntry[] }> {
  const { source, target, git, assessment, activity, signal } = options;
  // Tracked and untracked files without the ignored ones; `-z` keeps Git from quoting unusual
  // names.
  const listed = await git.run(['ls-files', '-co', '--exclude-standard', '-z'], source.dir, ABSORB_GIT_LIMITS);
  // Git lists a path once for each stage during an unresolved merge, hence the set. Sorting keeps
  // the digest independent of the listing's order.
  const paths = [...new Set(listed.split('\0').filter((path) => path !== ''))].toSorted();
  await assertReadableNames(source.dir, paths, git);
  const importRoot = chooseImportRoot(source, target.dir);
  const compared: ComparedEntry[] = [];
  // Separate budgets, so that a flood of new files can't take the previews away from conflicts.
  const room = { ready: ALL_PREVIEWS_CHARS, duplicate: ALL_PREVIEWS_CHARS, conflict: ALL_PREVIEWS_CHARS };
  for (const path of paths.filter(isTransferablePath)) {
    const sourceEntry = await readAnyPath(source.dir, path, signal);
    // Tracked files that were deleted, links and submodule directories end here and count as
    // excluded.
    if (sourceEntry === undefined || sourceEntry === 'other') continue;
    const targetEntry = await readAnyPath(target.dir, path, signal);
    const ownFile = targetEntry === 'other' ? undefined : targetEntry;
    // A target that is `other` has no fingerprint to match, so it becomes a conflict.
    const status = targetEntry === undefined ? 'ready' : ownFile?.fingerprint === sourceEntry.fingerprint ? 'duplicate' : 'conflict';
    for (const entry of [sourceEntry, ownFile]) {
      if (!entry?.preview) continue;
      // The amount stays subtracted even when the preview is dropped. With 5000 left, a preview of
      // 8000 leaves -3000, and every later non-empty one of that status is dropped too, however
      // short.
      room[status] -= entry.preview.length;
      if (room[status] >= 0) continue;
      // Changes the entry itself, so this has to happen before `file` copies the previews below.
      entry.preview = null;
      entry.truncated = true;
    }
    const file: WorkspaceAbsorbFile = {
      path,
      status,
      operation: FILE_VERDICTS[status],
      sourcePreview: sourceEntry.preview,
      targetPreview: ownFile?.preview ?? null,
      sourceTruncated: sourceEntry.truncated,
      targetTruncated: ownFile?.truncated ?? false,
      sourceSize: sourceEntry.size,
      targetSize: ownFile?.size ?? null,
      canUseSource: targetEntry !== 'other',
      keepBothPath: `${importRoot}/${path}`,
    };
    compared.push({ file, source: sourceEntry, target: targetEntry });
  }

  const { files: changes } = await gitStatus(git, target.dir);
  // A status that begins with a blank or `?` has nothing staged: ` M` and `??` pass, `M ` blocks.
  const blockers: WorkspaceAbsorbPlan['blockers'] = [
    ...(activity.source.busy ? ['source_active_sessions' as const] : []),
    ...(activity.target.busy ? ['target_active_sessions' as const] : []),
    ...(changes.some(({ status }) => !/^[ ?]/.test(status)) ? ['target_staged_changes' as const] : []),
  ];
  // An absent target is null and a special one `other`, so a change from one to the other alters
  // the digest.
  const digested = compared.map(({ file: { path, status }, source: { fingerprint }, target: targetEntry }) => ({
    path,
    status,
    source: fingerprint,
    target: targetEntry === 'other' ? targetEntry : (targetEntry?.fingerprint ?? null),
  }));
  const files = compared.map(({ file }) => file);
  const count = (status: WorkspaceAbsorbFile['status']) => files.filter((file) => file.status === status).length;
  const plan: WorkspaceAbsorbPlan = {
    source: { id: source.id, tag: source.tag },
    target: { id: target.id, tag: target.tag },
    importRoot,
    planDigest: createHash('sha256')
      .update(JSON.stringify({ source: source.id, target: target.id, importRoot, files: digested }))
      .digest('hex'),
    blocked: blockers.length > 0,
    blockers,
    activity,
    sourceInventory: {
      sessions: assessment.sessionRecords,
      resumeIds: assessment.sessionRecords,
      openIssues: assessment.openIssueIds,
      scheduledIssues: assessment.scheduledIssueIds,
      dirtyFiles: assessment.git?.files.length ?? 0,
    },
    files,
    summary: {
      ready: count('ready'),
      duplicates: count('duplicate'),
      conflicts: count('conflict'),
      excluded: paths.length - files.length,
      bytes: files.reduce((total, { sourceSize }) => total + sourceSize, 0),
    },
  };
  return { plan, compared };
}

const BLOCKER_TEXTS = {
  source_active_sessions: 'The source Workspace still has live work.',
  target_active_sessions: 'The target Workspace still has live work.',
  target_staged_changes: 'The target Workspace has staged Git changes.',
};

/** Throws unless the plan is the reviewed one and nothing stands in its way. */
export function refuseUnlessReviewed(plan: WorkspaceAbsorbPlan, planDigest: string): void {
  // Blockers come before the digest. With staged changes and live work together the code is
  // `staged_changes`, while the message names both.
  if (plan.blocked) {
    const code = plan.blockers.includes('target_staged_changes') ? 'staged_changes' : 'busy';
    throw new WorkspaceAbsorbError(code, plan.blockers.map((blocker) => BLOCKER_TEXTS[blocker]).join(' '), plan);
  }
  // The fresh plan goes along with the error, so that it can be reviewed next.
  if (plan.planDigest !== planDigest) {
    const message = 'One of the Workspaces changed after preview. Review the refreshed plan before absorbing.';
    throw new WorkspaceAbsorbError('stale_plan', message, plan);
  }
}

/** Where a file of the source goes in the target, undefined for one that stays behind. Throws for a conflict without a resolution. */
export function destinationOf(
  { path, status, canUseSource, keepBothPath }: WorkspaceAbsorbFile,
  resolution: AbsorbResolution | undefined,
  plan: WorkspaceAbsorbPlan,
): string | undefined {
  // A resolution given for a file without a conflict has no effect.
  if (status !== 'conflict') return status === 'ready' ? path : undefined;
  if (resolution === undefined) {
    throw new WorkspaceAbsorbError('unresolved_conflict', `Choose what to do with ${path} before absorbing.`, plan);
  }
  // Possible even where `canUseSource` is false, since the target's entry is left alone.
  if (resolution === 'both') return keepBothPath;
  if (resolution === 'target') return undefined;
  // Only `source` is left here, and it needs a target that is a plain file.
  if (canUseSource) return path;
  const message = `${path} cannot safely replace the target path. Keep the target or keep both.`;
  throw new WorkspaceAbsorbError('invalid_resolution', message, plan);
}
