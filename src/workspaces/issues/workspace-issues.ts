import { existsSync, statSync, type BigIntStats } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode, errorMessage, ifPossible } from '@corvask/base/error-code.ts';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { followInside } from '@corvask/base/inside-directory.ts';
import { UnfitFileError } from '@corvask/base/read-text.ts';
import { turn } from '@corvask/base/turns.ts';
import { readWorkspaceFile } from '../workspace-files.ts';
import { isConflictCopy } from './conflict-copy.ts';
import {
  chatOf,
  connectorDeskIssueId,
  isConnectorDeskIssue,
  parseIssueContent,
  type IssueRecord,
  type ParsedIssue,
} from './issue-document.ts';

export const ISSUES_DIR_REL = '.nerith/issues';
const RETIRED_ISSUE_FILE = '.nerith/issue.json';
/** Larger Issues are not read. */
export const MAX_ISSUE_BYTES = 65_536;

export interface InvalidIssue {
  id: string;
  error: string;
}

export interface ReadIssues {
  issues: IssueRecord[];
  invalid: InvalidIssue[];
}

export type WorkspaceIssues =
  | (ReadIssues & { ok: true })
  /** "absent" is a workspace without Issues, "invalid" one whose Issues cannot be listed. */
  | { ok: false; reason: 'absent' }
  | { ok: false; reason: 'invalid'; error: string };

/** Every Issue of a workspace by file name, as the files are now. Never throws. */
export async function readWorkspaceIssues(workspace: string): Promise<WorkspaceIssues> {
  try {
    const directory = await followInside(workspace, ISSUES_DIR_REL);
    const names = await readdir(directory);
    const files = names.filter((name) => name.toLowerCase().endsWith('.md')).toSorted();
    const read = [];
    for (const name of files) {
      await turn();
      read.push({ id: name.slice(0, -3), read: await readCachedIssue(workspace, directory, name) });
    }
    const readable = read.flatMap((one) => (one.read?.ok ? [one.read.issue] : []));
    const titles = new Map(readable.map(({ id, title }) => [id, title]));
    const copies = new Set(readable.filter((issue) => isConflictCopy(issue, titles)));
    const valid = readable.filter((issue) => !copies.has(issue));
    const extra = extraConnectorDeskIssueIds(valid);
    return {
      ok: true,
      issues: valid.filter(({ id }) => !extra.has(id)),
      invalid: [
        ...read.flatMap((one) => (one.read?.ok === false ? [{ id: one.id, error: one.read.error }] : [])),
        ...[...copies].map(({ id }) => ({
          id,
          error: 'this is a copy of another Issue, such as sync programs make: take over what that lacks, then delete this file',
        })),
        ...valid
          .filter(({ id }) => extra.has(id))
          .map(({ id, connectorDesk }) => ({
            id,
            error: `connectorDesk: only one ${connectorDesk} phone-desk Issue is allowed in this Nerith Project`,
          })),
      ],
    };
  } catch (error) {
    // A workspace that is not there may be on a disk that is just not connected.
    if (errorCode(error) !== 'ENOENT' || !existsSync(workspace)) return { ok: false, reason: 'invalid', error: errorMessage(error) };
    const retired = await followInside(workspace, RETIRED_ISSUE_FILE).catch(() => undefined);
    if (retired === undefined) return { ok: false, reason: 'absent' };
    return {
      ok: false,
      reason: 'invalid',
      error: `\`${RETIRED_ISSUE_FILE}\` is retired — split each issue into its own \`${ISSUES_DIR_REL}/<id>.md\` (one markdown file per issue, see the self-scheduling skill)`,
    };
  }
}

type OneIssue = ParsedIssue & { text?: string };

const MAX_CACHED = 20_000;
/** Larger files are read each time: thousands of them would take too much memory. */
const MAX_CACHED_BYTES = 8192n;
/** Parsed files by path, since Issues stay for years and are read every minute. */
const issueCache = new Map<string, { stamp: string; read: OneIssue | undefined }>();

async function readCachedIssue(workspace: string, directory: string, name: string): Promise<OneIssue | undefined> {
  const path = join(directory, name);
  const stats = statOrNone(path);
  const stamp = [stats?.ino, stats?.size, stats?.mtimeNs, stats?.ctimeNs].join(' ');
  const cached = issueCache.get(path);
  if (cached?.stamp === stamp) return cached.read;
  const read = await readOneIssue(workspace, name);
  // A file that was changed just now may be changed again within the same tick of the disk's clock.
  const isSettled = stats !== undefined && Date.now() - Number(stats.ctimeMs) > 1000;
  if (isSettled && stats.size <= MAX_CACHED_BYTES) issueCache.set(path, { stamp, read });
  forgetOldest(issueCache, MAX_CACHED);
  return read;
}

/** Undefined also for a link that leads nowhere or to itself; reading it tells what is wrong. */
const statOrNone = (path: string): BigIntStats | undefined => ifPossible(() => statSync(path, { bigint: true }));

/** One file of the Issues directory, undefined when there is none. Never throws. */
export async function readOneIssue(workspace: string, name: string): Promise<OneIssue | undefined> {
  const id = name.slice(0, -3);
  if (id === '') return { ok: false, error: 'the file needs a name before its ending' };
  try {
    const text = await readWorkspaceFile(workspace, `${ISSUES_DIR_REL}/${name}`, { maxBytes: MAX_ISSUE_BYTES });
    return text === undefined ? undefined : { ...parseIssueContent(id, text), text };
  } catch (error) {
    const tooLarge = error instanceof UnfitFileError && error.code === 'file_too_large';
    return { ok: false, error: tooLarge ? `issue file too large (${error.bytes} bytes)` : errorMessage(error) };
  }
}

/** The Issue as it is at this moment, or a moment later when its file is half saved. Undefined when it is missing or unreadable. */
export async function readIssue(workspace: string, issueId: string): Promise<IssueRecord | undefined> {
  for (let attempt = 1; ; attempt += 1) {
    const read = await readWorkspaceIssues(workspace);
    const issue = read.ok ? read.issues.find(({ id }) => id === issueId) : undefined;
    const isUnread = read.ok ? read.invalid.some(({ id }) => id === issueId) : read.reason === 'invalid';
    if (issue !== undefined || !isUnread || attempt === 4) return issue;
    await delay(attempt * 20);
  }
}

/** An agent that copies the desk for an Issue of its own, with its settings, doesn't get the owner's chat with it. */
const isCopiedDesk = ({ id, connectorDesk = '' }: IssueRecord): boolean => id !== connectorDeskIssueId(connectorDesk);

/** The one order of the desks of a connector, of which the first counts: one in which no agent answers is the last. */
export const compareDesks = (a: { wsId?: string; issue: IssueRecord }, b: { wsId?: string; issue: IssueRecord }): number =>
  Number(chatOf(a.issue) === undefined) - Number(chatOf(b.issue) === undefined) ||
  Number(isCopiedDesk(a.issue)) - Number(isCopiedDesk(b.issue)) ||
  (a.wsId ?? '').localeCompare(b.wsId ?? '', 'en') ||
  a.issue.id.localeCompare(b.issue.id, 'en');

/** The desks that do not count, since the workspace has an earlier one for the same connector. */
export function extraConnectorDeskIssueIds(issues: readonly IssueRecord[]): Set<string> {
  const connectors = new Set<string | undefined>();
  const extra = new Set<string>();
  const desks = issues.filter(isConnectorDeskIssue).toSorted((a, b) => compareDesks({ issue: a }, { issue: b }));
  for (const { id, connectorDesk } of desks) {
    if (connectors.has(connectorDesk)) extra.add(id);
    connectors.add(connectorDesk);
  }
  return extra;
}
