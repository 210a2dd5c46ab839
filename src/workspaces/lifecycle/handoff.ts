// The handoff note in the directory of an offboarded workspace.
import { writeWorkspaceFile } from '../workspace-files.ts';
import type { OffboardingAssessment, OffboardRequest } from './offboarding-assessment.ts';
import type { WorkspaceHandoff } from './workspace-catalog.ts';
import type { WorkspaceMeta } from './workspace-registry.ts';

/** The catalogue keeps them for ever, and is written anew at each change. */
const MAX_PATHS = 500;

export function prepareHandoff({ reason, notes, successors }: OffboardRequest, assessment: OffboardingAssessment): WorkspaceHandoff {
  const { git, openIssueIds, scheduledIssueIds, resumeIds, sessionRecords } = assessment;
  const files = (git?.files ?? []).map(({ status, path }) => `${status} ${path}`);
  return {
    preparedAt: new Date().toISOString(),
    reason: reason?.trim() || 'Offboarded by the user',
    ...(notes?.trim() && { notes: notes.trim() }),
    dirtyFiles: files.length > MAX_PATHS ? [...files.slice(0, MAX_PATHS), `and ${files.length - MAX_PATHS} more`] : files,
    openIssueIds,
    scheduledIssueIds,
    resumeIds,
    ...(successors && { successors: { ...successors } }),
    sessionRecords,
  };
}

export async function writeHandoffFiles({ id, tag, dir }: WorkspaceMeta, handoff: WorkspaceHandoff): Promise<void> {
  await writeWorkspaceFile(dir, '.nerith/HANDOFF.md', handoffText({ id, tag }, handoff));
  const summary = { schemaVersion: 1, workspaceId: id, workspaceTag: tag, ...handoff };
  await writeWorkspaceFile(dir, '.nerith/offboarding.json', JSON.stringify(summary, null, 2));
}

const list = (items: readonly string[]): string => items.join(', ') || 'none';
const issues = (ids: readonly string[]): string => list(ids.map((id) => `\`[[${id}]]\``));

function handoffText({ id, tag }: Pick<WorkspaceMeta, 'id' | 'tag'>, handoff: WorkspaceHandoff): string {
  const { dirtyFiles, successors = {} } = handoff;
  return `# Workspace handoff

- Workspace: \`${tag}\` (\`${id}\`)
- Prepared: ${handoff.preparedAt}
- Reason: ${handoff.reason}
- Session signatures: ${list(handoff.resumeIds.map((resumeId) => `\`@${resumeId}\``))}
- Successors: ${list(Object.entries(successors).map(([retiring, successor]) => `\`@${retiring}\` -> \`@${successor}\``))}
- Open Issues: ${issues(handoff.openIssueIds)}
- Scheduled Issues: ${issues(handoff.scheduledIssueIds)}
- Working tree at handoff: ${dirtyFiles.length > 0 ? 'dirty' : 'clean'}

## Notes

${handoff.notes ?? 'No additional handoff notes were provided.'}

## Uncommitted paths

${dirtyFiles.length > 0 ? dirtyFiles.map((line) => `- \`${line}\``).join('\n') : '- None'}
`;
}
