// What the owner does with a whole Session: put it aside, bring it back, name it; and the list of all of a workspace.
import type { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { issueAssigneeResumeId } from '../issues/issue-assignee.ts';
import { isConnectorDeskIssue } from '../issues/issue-document.ts';
import { readWorkspaceIssues } from '../issues/workspace-issues.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import type { SessionRegistry } from '../session-registry.ts';
import { ResumePresenceError, type ResumeIdentityRecord, type ResumeRegistry, type SessionPresence } from '../sessions/resume-registry.ts';
import { buildWorkspaceSessionDirectory, issueRosterAttachments, type SessionDirectory } from '../sessions/session-directory.ts';
import type { IssueTitles } from '../sessions/session-title.ts';
import { HeadlessResumeError, type ResumeClaims } from '../sessions/resume-claims.ts';

/**
 * `claims` is what keeps a change of presence and a running turn apart; the registries are
 * narrowed to the calls made below.
 */
interface SessionPresenceNeeds {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  sessionRegistry: Pick<SessionRegistry, 'findByResumeId' | 'running'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'list' | 'setPresence' | 'setDisplayName'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'latestForResumeId' | 'each' | 'hasWorkedOn'>;
  claims: ResumeClaims;
  refreshSessionTitles: (workspace: WorkspaceMeta) => Promise<unknown>;
  issueTitleFor?: IssueTitles;
}

interface OwnedSession {
  wsId: string;
  resumeId: string;
}

/**
 * Both marks are needed: an identity that is 'active' but carries the presence 'archived' or
 * 'deleted' is not present.
 */
const isPresent = ({ lifecycle, presence }: Pick<ResumeIdentityRecord, 'lifecycle' | 'presence'>): boolean =>
  lifecycle === 'active' && presence === undefined;

export type SessionPresenceService = ReturnType<typeof createSessionPresence>;

export function createSessionPresence(needs: SessionPresenceNeeds) {
  const { registry, sessionRegistry, resumeRegistry, headlessTasks, claims } = needs;

  // The registry finds an identity by `resumeId` alone, so the comparison of `wsId` is what keeps
  // one workspace from changing a Session of another. The two failures have separate codes.
  function ownedIdentity({ wsId, resumeId }: OwnedSession): ResumeIdentityRecord {
    const identity = resumeRegistry.get(resumeId);
    if (identity === undefined) throw new ResumePresenceError('not_found', 'resume conversation not found');
    if (identity.wsId !== wsId) throw new ResumePresenceError('wrong_workspace', 'resume conversation belongs to another workspace');
    return identity;
  }

  /** Nothing of the Session runs or starts while `change` does. */
  async function whileIdle<T>(session: OwnedSession, change: (identity: ResumeIdentityRecord) => Promise<T>): Promise<T> {
    const { resumeId } = session;
    const identity = ownedIdentity(session);
    // There is no await between the lookup and the claim, so the identity handed to `change` is
    // the one that was current when the claim was taken. A refused claim ends the call before
    // anything is deferred, so the claim of the other holder is not released.
    if (!claims.claimUnused(resumeId)) throw new HeadlessResumeError('busy', 'this conversation already has a running turn');
    using held = new DisposableStack();
    held.defer(() => claims.release(resumeId));
    // The `await` matters: with a bare `return change(identity)` the stack would be disposed, and
    // the claim released, while the change was still being written.
    return await change(identity);
  }

  const setSessionPresence = (change: OwnedSession & { presence: SessionPresence }): Promise<ResumeIdentityRecord> =>
    whileIdle(change, () => resumeRegistry.setPresence(change));

  /** Its history and its files stay. */
  const deleteSessionPresence = ({ wsId, resumeId }: OwnedSession): Promise<ResumeIdentityRecord> =>
    whileIdle({ wsId, resumeId }, async (identity) => {
      // A second delete gives back the same record and writes nothing.
      if (identity.presence === 'deleted') return identity;
      // A present Session takes two steps, 'archived' and then 'deleted'. If the second write
      // fails it stays archived, and the next delete skips this line and goes on from there.
      if (identity.presence === undefined) await resumeRegistry.setPresence({ wsId, resumeId, presence: 'archived' });
      return resumeRegistry.setPresence({ wsId, resumeId, presence: 'deleted' });
    });

  /** Also while the Session works. */
  const setSessionDisplayName = async (change: OwnedSession & { displayName: string | undefined }): Promise<ResumeIdentityRecord> => {
    // No claim is taken here, unlike in `whileIdle`, so a running turn does not stand in the way.
    // An undefined `displayName` is passed on as it is.
    if (ownedIdentity(change).presence === 'deleted') throw new ResumePresenceError('deleted', 'This Session is no longer available');
    return resumeRegistry.setDisplayName(change, change.displayName);
  };

  /** The Sessions of an active workspace, the one that changed last first; with `resumeId` only that one. */
  function sessionDirectory(wsId: string, limit: number, resumeId?: string): Promise<SessionDirectory | undefined> {
    if (resumeId === undefined) return directoryOf(wsId, () => resumeRegistry.list(wsId, limit));
    // Gives one identity or none. An unknown id and one of another workspace both end in an empty
    // list, not in an error, and `limit` plays no part.
    const requested = () => [resumeRegistry.get(resumeId)].filter((identity) => identity?.wsId === wsId) as ResumeIdentityRecord[];
    return directoryOf(wsId, requested, resumeId);
  }

  /** Those that are neither put aside nor deleted: all that are at work, and those that changed last. */
  const presentSessions = (wsId: string, limit: number): Promise<SessionDirectory | undefined> =>
    directoryOf(wsId, () => {
      const newest = resumeRegistry.list(wsId, limit, isPresent);
      // Sessions already among the newest are skipped below, so that none appears twice.
      const listed = new Set(newest.map(({ resumeId }) => resumeId));
      const running = sessionRegistry
        .running(wsId)
        .flatMap(({ resumeId }) => (listed.has(resumeId) ? [] : (resumeRegistry.get(resumeId) ?? [])));
      // `limit` bounds the newest, not the whole: with a limit of 20 and 3 running Sessions
      // outside those 20, there are 23. The running ones are filtered here because `get` does not
      // apply `isPresent`.
      return [...newest, ...running.filter(isPresent)];
    });

  // `identities` is a function, not a list, so that it is called after the issues have been read
  // and shows the registry as it is then. An unknown workspace gives undefined, which differs from
  // a directory without Sessions.
  async function directoryOf(
    wsId: string,
    identities: () => ResumeIdentityRecord[],
    requested?: string,
  ): Promise<SessionDirectory | undefined> {
    const workspace = registry.get(wsId);
    if (workspace === undefined) return undefined;
    // Not awaited, so the list does not wait for titles, and a failed refresh does not fail it.
    void needs.refreshSessionTitles(workspace).catch(() => undefined);
    const read = await readWorkspaceIssues(workspace.dir);
    // Issues that can't be read count as none, so the Sessions are still listed, but without what
    // the issues would add or hide.
    const issues = read.ok ? read.issues : [];
    const desks = issues.filter(isConnectorDeskIssue);
    // A Session belongs to a desk when it is assigned to it or has worked on it in a headless run;
    // either is enough to hide it from the roster.
    const worksForDesk = (resumeId: string) =>
      desks.some(
        ({ id, assignee }) =>
          issueAssigneeResumeId(assignee) === resumeId || headlessTasks.hasWorkedOn({ workspaceId: wsId, issueId: id }, resumeId),
      );
    const attached = issueRosterAttachments({ issues, runningExecutions: [...headlessTasks.each({ wsId, status: 'running' })] });
    // The other workspaces are searched for a single requested Session, not for a list, because
    // each search may read the issues of every one of them. The cheap test of `attached` comes
    // first.
    if (requested !== undefined && !attached.has(requested) && (await isAssignedElsewhere(workspace, requested))) attached.add(requested);
    return buildWorkspaceSessionDirectory({
      workspace,
      identities: identities(),
      latestExecutionFor: (id) => headlessTasks.latestForResumeId(id),
      interactiveFor: (id) => sessionRegistry.findByResumeId(wsId, id),
      isActive: (id) => claims.isInUse(id),
      rosterVisibilityFor: (id) => (worksForDesk(id) ? 'hidden' : undefined),
      issueAttachedFor: (id) => attached.has(id),
      issueTitleFor: needs.issueTitleFor,
    });
  }

  async function isAssignedElsewhere(workspace: WorkspaceMeta, resumeId: string): Promise<boolean> {
    // Reads one workspace after another and stops at the first match. The Session's own workspace
    // is passed over, since the caller has read its issues already.
    for (const other of registry.list()) {
      const read = other.id === workspace.id ? undefined : await readWorkspaceIssues(other.dir);
      if (read?.ok && read.issues.some(({ assignee }) => issueAssigneeResumeId(assignee) === resumeId)) return true;
    }
    return false;
  }

  return { setSessionPresence, deleteSessionPresence, setSessionDisplayName, sessionDirectory, presentSessions };
}
