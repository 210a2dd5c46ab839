// Finds the Session or workspace that answers a question to a Session, to a workspace or to the author of an artifact.
import type { ArtifactProvenanceStore } from '../core/provenance-store.ts';
import type { ArtifactRef, ProvenanceAction, SessionOrigin } from '../core/provenance.ts';
import type { ConversationResolution, ConversationTarget, unavailableReasons } from './conversation.ts';
import type { WorkspaceCatalog } from './lifecycle/workspace-catalog.ts';
import type { WorkspaceRegistry } from './lifecycle/workspace-registry.ts';
import { resumeObstacle, type ResumeIdentityRecord, type ResumeRegistry } from './sessions/resume-registry.ts';

/**
 * The lookups needed to resolve a target. Nothing is written through them, so resolving the same
 * target again has no effect of its own.
 */
export interface ConversationRecords {
  registry: Pick<WorkspaceRegistry, 'get'>;
  catalog: Pick<WorkspaceCatalog, 'get'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'latest'>;
}

/** Every target but the default workspaces, which the conversation control looks up. */
type NonHarnessTarget = Exclude<ConversationTarget, { kind: 'harness' }>;

/**
 * For an artifact the order is: its author, then the latest Session that reconstructed it, then a
 * new one. An author Session that cannot go on ends the search with 'unavailable'; no other
 * Session takes its place unasked.
 */
export function resolveWorkspaceConversationTarget(records: ConversationRecords, target: NonHarnessTarget): ConversationResolution {
  if (target.kind === 'resume') {
    const identity = records.resumeRegistry.get(target.resumeId);
    // An unknown id gives no `attributedOrigin`, since there is no workspace or agent to name.
    return identity ? exactResolution(records, sessionOrigin(identity)) : { mode: 'unavailable', reason: 'missing-session' };
  }
  if (target.kind === 'workspace') return freshWorker(records, target.workspaceId, { reason: 'explicit-workspace' });
  const { artifact, action, workspaceId } = artifactTarget(target);
  const author = records.provenanceStore.latest({ artifact, action })?.origin;
  if (author?.kind === 'session') return exactResolution(records, author, artifact);
  // Reached only when the author is not a Session or is not on record.
  const substitute = records.provenanceStore.latest({ artifact, action: 'reconstructed' })?.origin;
  if (substitute?.kind === 'session') {
    const again = exactResolution(records, substitute);
    if (again.mode === 'exact') {
      const { origin } = again;
      // The mode stays 'reconstructed', as this is not the author, but the origin makes the
      // control continue that Session. The workspace is the Session's own, whatever the target
      // says.
      return { mode: 'reconstructed', workspaceId: origin.workspaceId, reason: 'prior-reconstruction', origin, artifact };
    }
    // The former reconstructor is lost or not ready, so a new Session starts over in the target's
    // workspace.
    return freshWorker(records, workspaceId, { reason: 'unavailable-reconstruction', artifact });
  }
  return freshWorker(records, workspaceId, { reason: author ? 'non-session-origin' : 'missing-origin', artifact });
}

/** The provenance record that names the author, and the workspace in which a new Session would answer in its place. */
function artifactTarget(target: Exclude<NonHarnessTarget, { kind: 'resume' | 'workspace' }>): {
  artifact: ArtifactRef;
  action: ProvenanceAction;
  workspaceId: string | undefined;
} {
  const { workspaceId } = target;
  // An inbox entry is found by its id alone, so the workspace may be missing. That does no harm
  // while the author can answer, but a new Session could not be placed.
  if (target.kind === 'inbox') return { artifact: { kind: 'inbox', inboxEntryId: target.inboxEntryId }, action: 'sent', workspaceId };
  if (target.kind === 'trade-decision') {
    const { kind, accountId, decisionId } = target;
    return { artifact: { kind, accountId, decisionId }, action: 'decided', workspaceId };
  }
  if (target.kind === 'issue') {
    // An Issue's author is whoever created it unless the target names another action; for a report
    // below it is whoever sent it.
    const { kind, issueId, action = 'created' } = target;
    return { artifact: { kind, workspaceId: target.workspaceId, issueId }, action, workspaceId };
  }
  const { kind, path, revision, action = 'sent' } = target;
  // Without a revision the key is left out, and the lookup then also finds records that bear one.
  return { artifact: { kind, workspaceId: target.workspaceId, path, ...(revision && { revision }) }, action, workspaceId };
}

function freshWorker(
  { registry, catalog }: ConversationRecords,
  workspaceId: string | undefined,
  why: Pick<Extract<ConversationResolution, { mode: 'reconstructed' }>, 'reason' | 'artifact'>,
): ConversationResolution {
  const { artifact } = why;
  // Spreading undefined adds nothing, so results without an artifact lack the key altogether.
  const about = artifact && { artifact };
  if (workspaceId === undefined) return { mode: 'unavailable', reason: 'missing-workspace', ...about };
  if (registry.get(workspaceId) === undefined) {
    return { mode: 'unavailable', reason: unavailableWorkspaceReason(catalog, workspaceId), ...about };
  }
  return { mode: 'reconstructed', workspaceId, ...why };
}

const sessionOrigin = ({ wsId: workspaceId, resumeId, agent }: ResumeIdentityRecord): SessionOrigin => ({
  kind: 'session',
  workspaceId,
  resumeId,
  agent,
});

/** Exactly that Session, or why it cannot go on. */
function exactResolution(records: ConversationRecords, session: SessionOrigin, artifact?: ArtifactRef): ConversationResolution {
  const about = artifact && { artifact };
  const identity = records.resumeRegistry.get(session.resumeId);
  const reason = whySessionIsGone(records, identity);
  // A missing identity has its reason already; testing for it again lets the compiler know that it
  // is present below.
  if (identity === undefined || reason !== undefined) {
    // Keeps the Session as it was recorded, so that the refusal can be entered under its name.
    return { mode: 'unavailable', reason: reason ?? 'missing-session', attributedOrigin: session, ...about };
  }
  const { execution } = session;
  // Workspace and agent come from the registry's present entry, not from the provenance record.
  // Only the `execution` is taken from the record.
  return { mode: 'exact', origin: { ...sessionOrigin(identity), ...(execution && { execution }) }, ...about };
}

type UnavailableReason = (typeof unavailableReasons)[number];

/**
 * The Session's own end is reported before that of its workspace, and both before a missing native
 * session. A deleted Session in a departed workspace is thus a 'deleted-session'.
 */
function whySessionIsGone(
  { registry, catalog }: ConversationRecords,
  identity: ResumeIdentityRecord | undefined,
): UnavailableReason | undefined {
  const obstacle = resumeObstacle(identity);
  if (identity === undefined || obstacle === 'not_found') return 'missing-session';
  if (obstacle === 'retired' || obstacle === 'deleted') return `${obstacle}-session`;
  if (registry.get(identity.wsId) === undefined) return unavailableWorkspaceReason(catalog, identity.wsId);
  return obstacle === undefined ? undefined : 'missing-native-session';
}

/** What has become of a workspace that is not active. */
export function unavailableWorkspaceReason(catalog: ConversationRecords['catalog'], workspaceId: string): UnavailableReason {
  // A workspace the catalog doesn't know counts as deleted, and so does one still listed as
  // active, since callers come here only after the registry had no entry for it.
  const lifecycle = catalog.get(workspaceId)?.lifecycle;
  if (lifecycle === 'purged' || lifecycle === 'purging') return 'purged-workspace';
  return lifecycle === undefined || lifecycle === 'active' ? 'deleted-workspace' : 'departed-workspace';
}
