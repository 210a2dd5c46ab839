// How an Issue's file is written. Agents and people save these files too, at any moment and in place, so a change is made
// to what the file says now, and only if it still says so when its new content is ready.
import { isUtf8 } from 'node:buffer';
import { existsSync, lstatSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { resolveInside } from '@corvask/base/inside-directory.ts';
import { readForeignFile } from '@corvask/base/read-text.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import { errorCode, errorMessage, ifPossible } from '@corvask/base/error-code.ts';
import { writeWorkspaceFile } from '../workspace-files.ts';
import type { IssueRecord } from './issue-document.ts';
import { ISSUES_DIR_REL, MAX_ISSUE_BYTES, readOneIssue } from './workspace-issues.ts';

/** Whether the system may make an Issue of this id. */
export const isIssueId = (id: string): boolean => /^[a-zA-Z0-9][a-zA-Z0-9_-]*$/.test(id);

/** Whether an existing Issue can have this name. People use blanks and dots, and such Issues must be stoppable as well. */
export const isIssueName = (id: string): boolean => !/[/\\\0]/.test(id);

const pathOf = (id: string): string => `${ISSUES_DIR_REL}/${id}.md`;
const inIssueQueue = <T>(workspace: string, id: string, task: () => Promise<T>): Promise<T> =>
  inQueue(resolveInside(workspace, pathOf(id)), task);

export type StoredIssue = { ok: true; issue: IssueRecord; text: string } | IssueRefusal;
export type IssueRefusal =
  | { ok: false; reason: 'not_found' }
  /** "changed" is only possible for callers that expect a certain state. */
  | { ok: false; reason: 'invalid' | 'changed'; error: string };

export const invalidIssue = (error: string) => ({ ok: false, reason: 'invalid', error }) as const;

/** One Issue that may be changed. A file that does not read well may be half saved, so it is looked at again for a moment. */
export async function readStoredIssue(workspace: string, id: string): Promise<StoredIssue> {
  for (let attempt = 1; ; attempt += 1) {
    // A disk that ignores case would also open "report.md" as "Report".
    const names: string[] | string = await readdir(resolveInside(workspace, ISSUES_DIR_REL)).catch((error: unknown) =>
      // A workspace that is not there may be on a disk that is just not connected.
      errorCode(error) === 'ENOENT' && existsSync(workspace) ? [] : errorMessage(error),
    );
    if (typeof names === 'string') return invalidIssue(names);
    const parsed = names.includes(`${id}.md`) ? await readOneIssue(workspace, `${id}.md`) : undefined;
    if (parsed === undefined) return { ok: false, reason: 'not_found' };
    if (parsed.ok) return { ok: true, issue: parsed.issue, text: parsed.text ?? '' };
    if (attempt === 4) return invalidIssue(parsed.error);
    await delay(attempt * 20);
  }
}

/** What a change makes of an Issue: its new text, or why there is none. */
export type IssueRewrite = { ok: true; issue: IssueRecord; text: string } | Extract<IssueRefusal, { error: string }>;

/** The one way to change an Issue's file; changes of one Issue run one after another. `rewrite` may be asked again. */
export function changeIssueFile(
  workspace: string,
  id: string,
  rewrite: (issue: IssueRecord, text: string) => IssueRewrite,
): Promise<{ ok: true; issue: IssueRecord; previous: IssueRecord } | IssueRefusal> {
  if (!isIssueName(id)) return Promise.resolve({ ok: false, reason: 'not_found' });
  return inIssueQueue(workspace, id, async () => {
    for (let attempt = 0; attempt < 50; attempt += 1) {
      const stored = await readStoredIssue(workspace, id);
      if (!stored.ok) return stored;
      if (stored.text.includes('\uFFFD') && !isUtf8(currentBytes(workspace, id) ?? Buffer.of())) {
        return invalidIssue('the file is not saved as UTF-8, and a change would lose some of its letters');
      }
      const next = rewrite(stored.issue, stored.text);
      if (!next.ok) return next;
      const before = Buffer.from(stored.text);
      const onlyIf = () => currentBytes(workspace, id)?.equals(before) === true;
      if (next.text === stored.text || (await writeWorkspaceFile(workspace, pathOf(id), next.text, { onlyIf }))) {
        return { ok: true, issue: next.issue, previous: stored.issue };
      }
      await delay(10); // the file may be half saved
    }
    return invalidIssue('another program keeps saving this Issue; try again once it has finished');
  });
}

/** Whether the name of an Issue is taken, by whatever it is. */
export const hasIssueFile = (workspace: string, id: string): boolean =>
  lstatSync(resolveInside(workspace, pathOf(id)), { throwIfNoEntry: false }) !== undefined;

/** Also for a file that was copied with the time of its original. 0 for none. */
export const issueWrittenAt = (workspace: string, id: string): number =>
  lstatSync(resolveInside(workspace, pathOf(id)), { throwIfNoEntry: false })?.ctimeMs ?? 0;

/** False when the name is taken. */
export const createIssueFile = (workspace: string, id: string, text: string): Promise<boolean> =>
  inIssueQueue(workspace, id, () => writeWorkspaceFile(workspace, pathOf(id), text, { onlyIfFree: true }));

const currentBytes = (workspace: string, id: string): Buffer | undefined =>
  ifPossible(() => readForeignFile(resolveInside(workspace, pathOf(id)), MAX_ISSUE_BYTES));
