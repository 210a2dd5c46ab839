// The owner's chat on a connector is an ordinary Issue, its desk: the schedule wakes its agent, its comments are the chat.
import type { IssueWhen } from '../../core/schedule.ts';
import { issueAssigneeResumeId, NEW_THEN_RESUME_ASSIGNEE } from './issue-assignee.ts';
import { createIssue, updateIssueFields, type CreatedIssue, type UpdatedIssue } from './issue-changes.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { connectorDeskIssueId, type IssueRecord } from './issue-document.ts';
import { readIssueComments } from './issue-comments.ts';
import { compareDesks, ISSUES_DIR_REL, readWorkspaceIssues, type WorkspaceIssues } from './workspace-issues.ts';

export const CONNECTOR_DESK_DEFAULT_WHEN = { kind: 'every', every: '4h' } as const satisfies IssueWhen;
/** How often the owner may have a desk woken. */
export const CONNECTOR_DESK_CADENCES = ['1h', '2h', '4h', '8h', '12h', '24h'] as const;
export const isConnectorDeskCadence = (value: unknown): boolean => (CONNECTOR_DESK_CADENCES as readonly unknown[]).includes(value);

export const connectorDeskDefaultWhat = (label: string): string => `You are the chat connected to the owner through ${label}.

On each scheduled wake, read this Issue's recent comments (the chat with the human).
Then look at \`nerith issue list\` and \`nerith-uta account list\`. Tell the human once of each run that has failed and each account that does not answer or refuses its key: silence reads as "all is well".
If the human needs a message, write that message as your reply.
If there is nothing to say, reply with [[no-reply]] and a brief reason.
To send a Workspace file, put [[relative/path.ext]] in your final reply. Images display inline; sticker/*.png or sticker/*.webp sends a sticker. Unresolved paths and code examples stay literal.`;

const COMMENT_PROMPT = '{comment}';
const deskWriteOptions = { allowConnectorDesk: true };

type Workspace = Pick<WorkspaceMeta, 'id' | 'dir' | 'chats'>;
/** A workspace, whose Issues were just read. */
interface ReadWorkspace {
  workspace: Workspace;
  read: WorkspaceIssues;
}

export interface ConnectorDesk {
  wsId: string;
  /** Of the workspace. */
  dir: string;
  connectorId: string;
  issue: IssueRecord;
}

/** The desk of each chat, or of this one. Any agent can write an Issue that looks like one: the workspace is the owner's choice. */
export async function findConnectorDesks(workspaces: readonly Workspace[], connectorId?: string): Promise<ConnectorDesk[]> {
  const read = await Promise.all(workspaces.map(async (workspace) => ({ workspace, read: await readWorkspaceIssues(workspace.dir) })));
  return connectorDesksOf(read).filter((desk) => connectorId === undefined || desk.connectorId === connectorId);
}

const connectorDesksOf = (workspaces: readonly ReadWorkspace[]): ConnectorDesk[] =>
  deskIssuesOf(workspaces)
    .filter(({ chats, connectorId }) => chats?.includes(connectorId) ?? true)
    .toSorted((a, b) => a.connectorId.localeCompare(b.connectorId, 'en') || Number(!a.chats) - Number(!b.chats) || compareDesks(a, b))
    .filter(({ connectorId }, index, sorted) => connectorId !== sorted[index - 1]?.connectorId);

const deskIssuesOf = (workspaces: readonly ReadWorkspace[]) =>
  workspaces.flatMap(({ workspace: { id: wsId, dir, chats }, read }) =>
    (read.ok ? read.issues : []).flatMap((issue) =>
      issue.connectorDesk ? [{ wsId, dir, chats, connectorId: issue.connectorDesk, issue }] : [],
    ),
  );

export const deskKey = (wsId: string, issueId: string): string => `${wsId}:${issueId}`;
const keyOf = ({ wsId, issue }: Pick<ConnectorDesk, 'wsId' | 'issue'>): string => deskKey(wsId, issue.id);

/** The keys of the Issues that look like a desk and are none. */
export const extraConnectorDeskKeys = (workspaces: readonly ReadWorkspace[]): Set<string> =>
  new Set(deskIssuesOf(workspaces).map(keyOf)).difference(new Set(connectorDesksOf(workspaces).map(keyOf)));

/** Why an agent cannot read what the owner writes in a connector's chat; undefined while it can, and where there is no chat. */
export async function connectorDeskTrouble(workspaces: readonly Workspace[], connectorId: string): Promise<string | undefined> {
  const [desk] = await findConnectorDesks(workspaces, connectorId);
  if (desk !== undefined) {
    const thread = await readIssueComments(desk.dir, desk.issue.id);
    return thread.ok ? undefined : `${desk.dir}/${ISSUES_DIR_REL}/${desk.issue.id}.comments.json cannot be read: ${thread.error}`;
  }
  const id = connectorDeskIssueId(connectorId);
  const troubles = workspaces.map(async ({ dir }) => {
    const read = await readWorkspaceIssues(dir);
    const broken = read.ok ? read.invalid.find((file) => file.id === id) : undefined;
    return broken && `${dir}/${ISSUES_DIR_REL}/${id}.md cannot be read: ${broken.error}`;
  });
  return (await Promise.all(troubles)).find((trouble) => trouble !== undefined);
}

/** Makes a connector's desk, or turns the one back on that was turned off in this workspace. Its callers take turns. */
export async function createConnectorDesk({
  connectorId,
  label,
  workspace,
  workspaces,
  canGoOn,
}: {
  connectorId: string;
  label: string;
  workspace: Workspace;
  /** All workspaces, since a connector has only one desk. */
  workspaces: readonly Workspace[];
  /** Whether a Session can answer again. A desk that was turned off gets a new one in place of one that can't. */
  canGoOn: (resumeId: string) => boolean;
}): Promise<Exclude<CreatedIssue, { reason: 'conflict' }> | { ok: false; reason: 'conflict'; id: string; wsId: string }> {
  const [existing] = await findConnectorDesks(workspaces, connectorId);
  if (existing !== undefined) return { ok: false, reason: 'conflict', id: existing.issue.id, wsId: existing.wsId };
  const id = connectorDeskIssueId(connectorId);
  const read = await readWorkspaceIssues(workspace.dir);
  const disabledDesk = read.ok ? read.issues.find((issue) => issue.id === id) : undefined;
  if (disabledDesk !== undefined) {
    const resumeId = issueAssigneeResumeId(disabledDesk.assignee);
    const revived = await updateIssueFields(
      workspace.dir,
      id,
      {
        status: disabledDesk.status === 'canceled' ? 'todo' : undefined,
        when: disabledDesk.when === undefined ? CONNECTOR_DESK_DEFAULT_WHEN : undefined,
        assignee: resumeId === undefined || canGoOn(resumeId) ? undefined : NEW_THEN_RESUME_ASSIGNEE,
        connectorDesk: connectorId,
        commentPrompt: disabledDesk.commentPrompt === undefined ? COMMENT_PROMPT : undefined,
      },
      deskWriteOptions,
    );
    if (revived.ok) return { ok: true, issue: revived.issue };
    const error = revived.reason === 'not_found' ? `Chat on ${label} could not be turned back on` : revived.error;
    return { ok: false, reason: 'invalid', error };
  }
  const created = await createIssue(
    workspace.dir,
    {
      id,
      title: `Chat on ${label}`,
      assignee: NEW_THEN_RESUME_ASSIGNEE,
      when: CONNECTOR_DESK_DEFAULT_WHEN,
      commentPrompt: COMMENT_PROMPT,
      connectorDesk: connectorId,
      what: connectorDeskDefaultWhat(label),
    },
    deskWriteOptions,
  );
  if (created.ok || created.reason === 'invalid') return created;
  const trouble = await connectorDeskTrouble([workspace], connectorId);
  return { ok: false, reason: 'invalid', error: [`issue ${id} already exists`, trouble].filter(Boolean).join(': ') };
}

export async function updateConnectorDesk(
  workspaceDir: string,
  issueId: string,
  { what, when }: { what?: string | undefined; when?: IssueWhen | undefined },
): Promise<UpdatedIssue> {
  const every = when?.kind === 'every' ? when.every : undefined;
  if (when !== undefined && !isConnectorDeskCadence(every))
    return { ok: false, reason: 'invalid', error: `Unsupported heartbeat: ${every}` };
  return updateIssueFields(workspaceDir, issueId, { what, when });
}

/** Leaves the Issue with its history, for the day when the desk is turned on again. */
export const disableConnectorDesk = (workspaceDir: string, issueId: string): Promise<UpdatedIssue> =>
  updateIssueFields(workspaceDir, issueId, { status: 'canceled', connectorDesk: null }, deskWriteOptions);
