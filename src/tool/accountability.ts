// How an agent signs its work and names its Session, and how it looks up the authors of reports, Issues and files.
import * as z from 'zod';
import { artifactRefSchema, provenanceActions, type ArtifactRef } from '../core/provenance.ts';
import { sessionSignature } from '../workspaces/issues/issue-assignee.ts';
import { MAX_SESSION_DISPLAY_NAME } from '../workspaces/sessions/session-dossiers.ts';
import { callingSession } from './tool-origin.ts';
import { workspaceIdOf } from './workspace-names.ts';
import { ToolRefusal, workspaceTool } from './workspace-tool.ts';

export const sessionSignatureFactory = workspaceTool({
  name: 'session_signature',
  description:
    'Show this Agent Session’s Brivora signature. Inbox and Issue actions are signed by themselves; add the returned signature to Markdown reports of your own as a "Signed-by: " line, so that another agent or the user can return to exactly the Session that answers for them.',
  inputSchema: z.object({}),
  execute(_, context) {
    const session = callingSession(context);
    if (session === null) {
      throw new ToolRefusal('no attributable Session is attached to this CLI call', {
        hint: 'Run this inside an Brivora interactive or headless Session.',
      });
    }
    const { resumeId, workspaceId, agent } = session;
    const signature = sessionSignature(resumeId);
    return { signature, resumeId, workspaceId, agent, markdown: `Signed-by: ${signature}` };
  },
});

export const sessionRenameFactory = workspaceTool({
  name: 'session_rename',
  description:
    'Rename a product Session in this Workspace. This is the nametag by which coworkers know it (`displayName`). The conversation title from the agent\'s own CLI, the short name that the launcher gave it (such as "p1") and its AI settings stay as they are. An empty displayName takes the nametag away.',
  inputSchema: z.object({
    resumeId: z.string().min(1).describe('Product Session resumeId in this Workspace.'),
    displayName: z
      .string()
      .max(MAX_SESSION_DISPLAY_NAME)
      .describe('Coworker nametag. Empty clears the name and falls back to the conversation title.'),
  }),
  async execute(change, { workspaceId, service }) {
    const { resumeId, displayName } = await service.setSessionDisplayName({ ...change, wsId: workspaceId });
    return { resumeId, displayName };
  },
});

const text = z.string().min(1).optional();

export const provenanceShowFactory = workspaceTool({
  name: 'provenance_show',
  description: [
    'Read which Sessions made, changed or sent one business artifact, or list the artifacts of one product Session. It only reads: these records never change.',
    'An artifact is named by its kind and: inboxEntryId for inbox; issueId for issue; path, and a revision if only one is meant, for report; accountId and decisionId for trade-decision. Leave out workspaceId for Issues and reports of this Workspace.',
    "resumeId is the handle with which you can follow up on a Session. The ids that the agents' own programs use are never shown.",
  ].join('\n\n'),
  inputSchema: z.object({
    kind: z.enum(['inbox', 'issue', 'report', 'trade-decision']).optional(),
    workspaceId: text,
    inboxEntryId: text,
    issueId: text,
    path: text,
    revision: text,
    accountId: text,
    decisionId: text,
    resumeId: text,
    action: z.enum(provenanceActions).optional(),
    limit: z.coerce.number().int().min(1).max(500).default(100),
  }),
  execute({ kind, resumeId, action, limit, ...keys }, context) {
    if (kind === undefined && resumeId === undefined) throw new ToolRefusal('provide an artifact kind or resumeId');
    const artifact =
      kind && artifactFromArgs(kind, { ...keys, workspaceId: workspaceIdOf(keys.workspaceId ?? context.workspaceId, context) });
    const newest = context.service.provenanceStore.list({ artifact, resumeId, action, limit: limit + 1 });
    const records = newest.slice(0, limit);
    const note =
      'This does not mean that nobody made it: only what went through Brivora is recorded, under exactly these names. A file names its author in its line "Signed-by", or in git log.';
    return {
      count: records.length,
      hasMore: newest.length > limit,
      ...(records.length === 0 && { note }),
      records: records.map((record) => ({ ...record, fingerprint: undefined })),
    };
  },
});

/** What names an artifact of each kind. */
const keysOf = { inbox: 'inboxEntryId', issue: 'issueId', report: 'path', 'trade-decision': 'accountId and decisionId' } as const;

function artifactFromArgs(kind: keyof typeof keysOf, keys: Record<string, string | undefined>): ArtifactRef {
  const { data } = artifactRefSchema.safeParse({ kind, ...keys });
  if (data === undefined) throw new ToolRefusal(`kind ${kind} requires ${keysOf[kind]}`);
  return data;
}
