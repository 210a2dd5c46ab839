// Compares three versions of a file: the one that the workspace got, the present one there, and the one that it would get now.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Git } from '../git.ts';
import { GIT_LIMITS, managedFile, sameFile, type ManagedFileSnapshot } from './managed-files.ts';

const MAX_PREVIEW_CHARS = 24_000;

/** What an upgrade means for one file. Previews are null where there is no text to show. */
export interface TemplateUpgradeFile {
  path: string;
  /** "preserved" is changed in the workspace alone, and stays as it is. */
  status: 'unchanged' | 'ready' | 'preserved' | 'conflict';
  operation: 'none' | 'keep' | 'add' | 'update' | 'remove';
  currentPreview: string | null;
  currentTruncated: boolean;
  templatePreview: string | null;
  templateTruncated: boolean;
  /** Of conflicts alone. */
  basePreview: string | null;
  baseTruncated: boolean;
  /** Of files in which both sides have changed something else. */
  mergedPreview: string | null;
  mergedTruncated: boolean;
  /** Whether the new version may take the place of the workspace's. */
  canUseTemplate: boolean;
  /** A sentence for the owner. */
  note?: string;
}

export interface ComparedFile {
  file: TemplateUpgradeFile;
  local: ManagedFileSnapshot;
  incoming: ManagedFileSnapshot;
  /** What to write in place of the incoming version. */
  merged?: ManagedFileSnapshot;
}

/** The text to show of an entry, cut where it gets too long. */
export function previewOf(file: ManagedFileSnapshot | undefined): { text: string | null; truncated: boolean } {
  if (file === undefined || file.kind === 'missing') return { text: null, truncated: false };
  if (file.kind === 'other') return { text: `[${file.detail}]`, truncated: false };
  if (file.encoding !== undefined) return { text: '[binary file]', truncated: false };
  return { text: file.content.slice(0, MAX_PREVIEW_CHARS), truncated: file.content.length > MAX_PREVIEW_CHARS };
}

export const operationFor = (local: ManagedFileSnapshot, incoming: ManagedFileSnapshot): 'add' | 'update' | 'remove' =>
  incoming.kind === 'missing' ? 'remove' : local.kind === 'missing' ? 'add' : 'update';

export const areFilesOrMissing = (local: ManagedFileSnapshot, incoming: ManagedFileSnapshot): boolean =>
  local.kind !== 'other' && incoming.kind !== 'other';

export async function classifyFile(
  git: Git,
  path: string,
  base: ManagedFileSnapshot,
  local: ManagedFileSnapshot,
  incoming: ManagedFileSnapshot,
): Promise<ComparedFile> {
  const current = previewOf(local);
  const template = previewOf(incoming);
  const comparison = (
    verdict: Pick<TemplateUpgradeFile, 'status' | 'operation'> & Partial<TemplateUpgradeFile>,
    more: { shownBase?: ManagedFileSnapshot; merged?: ManagedFileSnapshot } = {},
  ): ComparedFile => {
    const shownBase = previewOf(more.shownBase);
    const shownMerged = previewOf(more.merged);
    const file: TemplateUpgradeFile = {
      path,
      currentPreview: current.text,
      currentTruncated: current.truncated,
      templatePreview: template.text,
      templateTruncated: template.truncated,
      basePreview: shownBase.text,
      baseTruncated: shownBase.truncated,
      mergedPreview: shownMerged.text,
      mergedTruncated: shownMerged.truncated,
      canUseTemplate: true,
      ...verdict,
    };
    return { file, local, incoming, ...(more.merged && { merged: more.merged }) };
  };

  if (sameFile(local, incoming)) return comparison({ status: 'unchanged', operation: 'none' });
  const operation = operationFor(local, incoming);
  // A link or a directory could not be restored after a failed upgrade.
  if (sameFile(local, base) && areFilesOrMissing(local, incoming)) return comparison({ status: 'ready', operation });
  if (sameFile(incoming, base)) {
    return comparison({ status: 'preserved', operation: 'keep', note: 'Changed only in this Workspace; it will stay as-is.' });
  }
  const merged = await mergeText(git, base, local, incoming);
  if (merged !== undefined) {
    const note = 'Git merged non-overlapping changes; Workspace edits are retained.';
    return comparison({ status: 'ready', operation, note }, { merged });
  }
  const canUseTemplate = areFilesOrMissing(local, incoming);
  const detail = local.kind === 'other' ? local.detail : 'not a regular file';
  const note = canUseTemplate
    ? 'Git could not merge this file automatically. Review Base, Workspace and template to resolve the conflict.'
    : `Workspace entry is ${detail}; repair it manually or keep it.`;
  return comparison({ status: 'conflict', operation, canUseTemplate, note }, { shownBase: base });
}

/** The file with the changes of both sides, undefined when they touch the same lines or when there is no text to merge. */
async function mergeText(
  git: Git,
  ...versions: [base: ManagedFileSnapshot, local: ManagedFileSnapshot, incoming: ManagedFileSnapshot]
): Promise<ManagedFileSnapshot | undefined> {
  const texts = versions.flatMap((version) => (version.kind === 'file' && version.encoding === undefined ? [version.content] : []));
  if (texts.length < 3 || texts.some((text) => text.includes('\0'))) return undefined;
  const directory = await mkdtemp(join(tmpdir(), 'brivora-merge-'));
  try {
    const names = ['base', 'local', 'incoming'];
    await Promise.all(names.map((name, index) => writeFile(join(directory, name), texts[index] ?? '')));
    const result = await git.exec(['merge-file', '-p', '--diff3', 'local', 'base', 'incoming'], directory, GIT_LIMITS);
    if (result.exitCode > 127) throw new Error(`Git merge-file failed: ${result.stderr}`);
    return result.exitCode === 0 ? managedFile(result.bytes) : undefined;
  } finally {
    await rm(directory, { recursive: true, force: true });
  }
}
