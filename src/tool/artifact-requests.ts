// How agents ask the Session that answers for a report or an Issue, without knowing which one that is.
import * as z from 'zod';
import { issueInquiryTarget } from '../workspaces/issues/issue-inquiry.ts';
import { askAboutInboxEntry, askWorkspaceConversation, conversationAskCommonShape } from './conversations.ts';
import { issuesNamed } from './workspace-names.ts';
import type { WorkspaceToolContext } from './workspace-tool-context.ts';
import { ToolRefusal, workspaceTool } from './workspace-tool.ts';

const text = z.string().min(1);

export const inboxAskFactory = workspaceTool({
  name: 'inbox_ask',
  description: [
    'Ask the Session that produced one Inbox entry.',
    'The id of the entry is enough: Brivora knows who sent it, and goes on with exactly that Session. An entry without a known Session gets a fresh worker of its source Workspace, and the answer says that it is reconstructed.',
    'Add --await when you need the reply now. Leave it out to go on meanwhile, or to ask several at once.',
    'Add --reconstruct only when such a fresh worker should be guided to find out what was meant.',
  ].join('\n\n'),
  inputSchema: z.object({ id: text.describe('Inbox entry id returned by inbox read.'), ...conversationAskCommonShape }),
  execute: ({ id, ...question }, context, options) => askAboutInboxEntry(id, question, context, options),
});

export const issueAskFactory = workspaceTool({
  name: 'issue_ask',
  description: [
    'Ask the creator, declared owner, or one run of an Issue.',
    'The name is looked up on the board of all Workspaces. Without a selector its creator is asked; --owner asks the Session that the Issue belongs to, and --run-id exactly the Session of that run.',
    'When several Issues have the name, the answer lists them: add --ws-id to say which one.',
    'Add --reconstruct only when a fresh worker should find out what an absent author meant.',
  ].join('\n\n'),
  inputSchema: z.object({
    id: text.describe('Issue id or title, resolved across the global board.'),
    wsId: text.optional().describe('Optional Workspace, by id or name, only for disambiguating duplicate Issue names.'),
    creator: z.boolean().default(false).describe('Ask the Issue creator (the default when no selector is passed).'),
    owner: z.boolean().default(false).describe('Ask the declared stable resume owner.'),
    runId: text.optional().describe('Ask the product Session behind one Issue run task id.'),
    ...conversationAskCommonShape,
  }),
  async execute({ id, wsId, creator, owner, runId, ...question }, context, options) {
    if ([creator, owner, runId !== undefined].filter(Boolean).length > 1) {
      throw new ToolRefusal('choose only one of --creator, --owner, or --run-id');
    }
    const issue = await findIssue(id, wsId, context);
    const detail = await context.service.issueDetail(issue.wsId, issue.id);
    if (detail === undefined) throw new ToolRefusal(`issue disappeared: ${issue.id}`);
    const relation = runId !== undefined ? 'run' : owner ? 'owner' : 'creator';
    const about = { workspaceId: issue.wsId, relation, ...(runId !== undefined && { runId }) } as const;
    const target = issueInquiryTarget(detail, about, context.service.headlessTasks);
    if (target === 'run_not_found')
      throw new ToolRefusal(`issue run not found: ${runId}; use nerith issue show --id ${issue.id} to list this Issue's runs`);
    if (target === 'no_stable_owner') {
      throw new ToolRefusal('this Issue is assigned to its Workspace and has no stable Session owner; ask --creator or choose --run-id');
    }
    return askWorkspaceConversation({ target, subject: { kind: 'issue', issueId: issue.id, ...about } }, question, context, options);
  },
});

async function findIssue(id: string, wsId: string | undefined, context: WorkspaceToolContext) {
  const found = await issuesNamed(id, wsId, context);
  const [issue, ...more] = found;
  if (issue === undefined) throw new ToolRefusal(`issue not found: ${id}${wsId === undefined ? '' : ` in ${wsId}`}`);
  if (more.length > 0) throw new ToolRefusal('issue name is ambiguous; retry with --ws-id', { ambiguous: found });
  return issue;
}
