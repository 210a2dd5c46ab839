import * as z from 'zod';
import { MODEL_REASONING_EFFORTS } from '#src/ai-providers/model-semantics.ts';
import { issueWhenSchema } from '../../core/schedule.ts';
import { parseIssueCommentPrompt } from './comment-prompt.ts';
import {
  HUMAN_ASSIGNEE,
  issueAssigneeFileSchema,
  issueAssigneeFromFile,
  issueAssigneeResumeId,
  NEW_EACH_RUN_ASSIGNEE,
  NEW_THEN_RESUME_ASSIGNEE,
  UNASSIGNED_ASSIGNEE,
} from './issue-assignee.ts';

export const ISSUE_STATUSES = ['backlog', 'todo', 'in_progress', 'done', 'canceled'] as const;
export type IssueStatus = (typeof ISSUE_STATUSES)[number];
export const ISSUE_PRIORITIES = ['urgent', 'high', 'medium', 'low', 'none'] as const;
export type IssuePriority = (typeof ISSUE_PRIORITIES)[number];
/** How long one run may take. */
export const ISSUE_TIMEOUTS = ['15m', '30m', '45m', '60m'] as const;
export type IssueTimeout = (typeof ISSUE_TIMEOUTS)[number];

const text = z.string().min(1);

const issueFrontmatterObjectSchema = z.object({
  title: text,
  status: z.enum(ISSUE_STATUSES).default('todo'),
  priority: z.enum(ISSUE_PRIORITIES).default('none'),
  assignee: issueAssigneeFileSchema.optional(),
  when: issueWhenSchema.optional(),
  /** Where older files have the text of the Issue. */
  what: text.optional(),
  /** These five choose what a new Session runs with; an exact Session has its own choice. */
  agent: text.optional(),
  credential: text.optional(),
  credentialSource: z.literal('native').optional(),
  model: text.optional(),
  effort: z.enum(MODEL_REASONING_EFFORTS, 'effort must be none, minimal, low, medium, high, xhigh, or max').optional(),
  timeout: z.enum(ISSUE_TIMEOUTS).optional(),
  /** A template of the prompt that answers a comment. */
  commentPrompt: text.optional(),
  /** Makes the Issue the owner's chat on that connector. */
  connectorDesk: z
    .string()
    .regex(/^[a-z][a-z0-9-]*$/, 'connectorDesk must be a connector id')
    .max(64)
    .optional(),
  /** The older way to say `connectorDesk: telegram`. */
  telegramConnector: z.literal(true).optional(),
  execution: z.undefined('execution is no longer supported; remove it').optional(),
});

/** The settings of an Issue, as its file has them and then as the system uses them. */
export const issueFrontmatterSchema = issueFrontmatterObjectSchema
  .superRefine(({ telegramConnector, connectorDesk = 'telegram' }, context) => {
    if (telegramConnector && connectorDesk !== 'telegram') {
      addFieldError(context, 'connectorDesk', 'telegramConnector cannot combine with a different connectorDesk');
    }
  })
  .transform(({ telegramConnector, assignee, ...rest }) => ({
    ...rest,
    assignee: issueAssigneeFromFile(assignee, rest.when !== undefined),
    ...(telegramConnector && { connectorDesk: 'telegram' }),
  }))
  .superRefine((issue, context) => {
    const { assignee, when } = issue;
    if (issue.credential !== undefined && issue.credentialSource !== undefined) {
      addFieldError(context, 'credentialSource', 'credential and credentialSource are mutually exclusive');
    }
    if (when !== undefined && (assignee === HUMAN_ASSIGNEE || assignee === UNASSIGNED_ASSIGNEE)) {
      addFieldError(context, 'assignee', 'scheduled issues must use @new-each-run, @new-then-resume, or an exact @resumeId');
    }
    if (when === undefined && (assignee === NEW_EACH_RUN_ASSIGNEE || assignee === NEW_THEN_RESUME_ASSIGNEE)) {
      addFieldError(context, 'assignee', `${assignee} needs a schedule`);
    }
    if (issueAssigneeResumeId(assignee) !== undefined) {
      for (const field of SESSION_OWNED_FIELDS) {
        if (issue[field] !== undefined) addFieldError(context, field, ownedBySession(field));
      }
    }
    const prompt = issue.commentPrompt === undefined ? undefined : parseIssueCommentPrompt(issue.commentPrompt);
    if (prompt?.ok === false) addFieldError(context, 'commentPrompt', prompt.error);
  });

/** What an Issue cannot choose for the exact Session that it is assigned to. */
export const SESSION_OWNED_FIELDS = ['agent', 'credential', 'credentialSource', 'model', 'effort'] as const;

const ownedBySession = (field: (typeof SESSION_OWNED_FIELDS)[number]): string =>
  field === 'agent'
    ? 'assigned Session has a fixed Agent runtime; remove the agent override from this Issue'
    : `assigned Session reads ${field} from its own AI config; remove the ${field} override from this Issue and update the Session instead`;

function addFieldError(context: z.RefinementCtx, field: string, message: string): void {
  context.addIssue({ code: 'custom', path: [field], message });
}
