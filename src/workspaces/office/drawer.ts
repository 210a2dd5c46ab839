/*
 * Turns provenance records into the short list shown for one Session in one workspace: sorted
 * newest first, filtered by Session and workspace, reduced to one per thing, then cut to six. The
 * fields of an item's reference end up beside its label in the result.
 */
import type { ArtifactRef, ProvenanceRecord } from '#src/core/provenance.ts';

const OFFICE_DRAWER_LIMIT = 6;

/** What a Session has lately made in or for the workspace, the newest first and each thing once. */
export function projectOfficeDrawers(workspaceId: string, resumeId: string, records: readonly ProvenanceRecord[]) {
  const items = new Map<string, ReturnType<typeof itemOf>>();
  for (const record of records.toSorted((a, b) => b.at - a.at)) {
    const { artifact, origin } = record;
    if (origin.kind !== 'session' || origin.resumeId !== resumeId) continue;
    const owner = 'workspaceId' in artifact ? artifact.workspaceId : origin.workspaceId;
    const item = itemOf(record);
    // The newest comes first, so it is the one kept. The key holds no revision, so two revisions
    // of a report are one thing, while decision `d` in accounts `a` and `b` stays two.
    const drawerArtifactKey = JSON.stringify([artifact.kind, item.label, item.reference, 'accountId' in artifact && artifact.accountId]);
    if (owner === workspaceId && !items.has(drawerArtifactKey)) items.set(drawerArtifactKey, item);
  }
  return [...items.values()].slice(0, OFFICE_DRAWER_LIMIT).map(({ reference, ...item }) => ({ ...item, ...reference }));
}

const itemOf = ({ id, artifact, action, at }: ProvenanceRecord) => ({
  id,
  kind: artifact.kind,
  action,
  at,
  ...artifactLabelAndReference(artifact),
});

function artifactLabelAndReference(artifact: ArtifactRef): { label: string; reference?: object } {
  if (artifact.kind === 'trade-decision') return { label: artifact.decisionId };
  if (artifact.kind === 'inbox') return { label: artifact.inboxEntryId, reference: { inboxEntryId: artifact.inboxEntryId } };
  if (artifact.kind === 'issue') return { label: artifact.issueId, reference: { issueId: artifact.issueId } };
  const { path } = artifact;
  // `notes/a.md/` splits into `notes`, `a.md` and an empty part, which gives `a.md`; a path of
  // slashes alone is its own label.
  return { label: path.split('/').findLast(Boolean) ?? path, reference: { path } };
}
