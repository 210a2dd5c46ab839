// What the owner may change of an Issue on its page.
import { refusal } from '../../core/http-error.ts';
import { MODEL_REASONING_EFFORTS } from '../../ai-providers/model-semantics.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import {
  deprecatedIssueAssigneeReplacement,
  issueAssigneeResumeId,
  issueAssigneeSchema,
  whyNotAssignable,
} from '../../workspaces/issues/issue-assignee.ts';
import type { IssuePatch } from '../../workspaces/issues/issue-changes.ts';
import { ISSUE_PRIORITIES, ISSUE_STATUSES, ISSUE_TIMEOUTS } from '../../workspaces/issues/issue-frontmatter.ts';
import { resumeObstacle, type ResumeObstacle, type ResumeRegistry } from '../../workspaces/sessions/resume-registry.ts';

/**
 * In characters, measured before trimming.
 */
const MAX_WHAT = 60_000;

export interface IssueEditOptions {
  adapters: Pick<AdapterRegistry, 'get'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
}

/**
 * Turns one member of the body into the value for the patch, where null takes the setting out. A
 * bad value is thrown as a refusal, never returned.
 */
type FieldReader = (value: unknown, options: IssueEditOptions) => string | boolean | null;

/**
 * What is no string becomes the empty text, so callers need one check for a wrong type and for
 * blank text.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** Null and the empty text take a setting out. */
const orNull =
  (read: FieldReader): FieldReader =>
  (value, options) =>
    value === null || value === '' ? null : read(value, options);

/**
 * Matches exactly and trims nothing, so ` done ` is refused. Null fails too, unless the reader is
 * wrapped in `orNull`; that is why a status can't be taken out but a timeout can.
 */
const oneOf =
  (values: readonly string[], error: string, message: string): FieldReader =>
  (value) => {
    if (typeof value === 'string' && values.includes(value)) return value;
    throw refusal(400, error, message);
  };

/**
 * Inside `orNull` a text of mere spaces still gets here and is refused, because only the empty
 * text itself counts as taking out.
 */
const requiredText =
  (error: string, message: string): FieldReader =>
  (value) => {
    if (textOf(value) !== '') return textOf(value);
    throw refusal(400, error, message);
  };

/** In the order in which they are checked. */
const fields: Readonly<Record<string, FieldReader>> = {
  status: oneOf(ISSUE_STATUSES, 'invalid_status', `status must be one of: ${ISSUE_STATUSES.join(', ')}`),
  priority: oneOf(ISSUE_PRIORITIES, 'invalid_priority', `priority must be one of: ${ISSUE_PRIORITIES.join(', ')}`),
  assignee: readAssignee,
  agent: orNull((value, { adapters }) => {
    if (typeof value !== 'string') throw refusal(400, 'invalid_agent', 'agent must be a runtime id or null');
    const id = value.trim();
    const adapter = adapters.get(id);
    // An id without an adapter and one whose adapter runs no agent get the same refusal.
    if (!isAgentRuntime(adapter)) throw refusal(400, 'invalid_agent', `unknown agent runtime: ${id}`);
    return id;
  }),
  credential: orNull(requiredText('invalid_credential', 'credential must be a vault slug or null')),
  credentialSource: orNull(oneOf(['native'], 'invalid_credential_source', 'credentialSource must be native or null')),
  model: orNull(requiredText('invalid_model', 'model must be a native model id or null')),
  effort: orNull(oneOf(MODEL_REASONING_EFFORTS, 'invalid_effort', `effort must be one of: ${MODEL_REASONING_EFFORTS.join(', ')}`)),
  timeout: orNull(oneOf(ISSUE_TIMEOUTS, 'invalid_timeout', 'timeout must be 15m, 30m, 45m, 60m, or null')),
  what(value) {
    if (textOf(value) === '') throw refusal(400, 'invalid_what', 'what must be non-empty markdown');
    // The value is known to be a string by now. Outer spaces count: 60,000 characters and one
    // space are refused. A limit in bytes applies later, on saving.
    if (String(value).length > MAX_WHAT) throw refusal(400, 'what_too_long', `max ${MAX_WHAT} chars`);
    return textOf(value);
  },
  commentPrompt: orNull((value) => {
    // Kept as typed, spaces included, unlike the other texts.
    if (typeof value === 'string') return value;
    throw refusal(400, 'invalid_comment_prompt', 'commentPrompt must be a template string or null');
  }),
  // Not wrapped in `orNull`, so null is refused. Whether the Issue has a cron schedule, which the
  // setting needs, is not known here and is checked on saving.
  catchUp(value) {
    if (typeof value === 'boolean') return value;
    throw refusal(400, 'invalid_catch_up', 'catchUp must be true or false');
  },
};

/**
 * One entry for every obstacle, which the type enforces: a new obstacle does not compile until it
 * has an answer here. An unknown Session is a bad request, 400; one that exists but can't take the
 * Issue is a conflict, 409.
 */
const assigneeRefusals: Readonly<Record<ResumeObstacle, [status: number, error: string, message: string]>> = {
  not_found: [400, 'invalid_assignee_session', 'Session assignee must identify a known product Session'],
  retired: [409, 'retired_assignee_session', `the selected Session ${whyNotAssignable.retired}`],
  deleted: [409, 'resume_deleted', `the selected Session ${whyNotAssignable.deleted}`],
  not_ready: [409, 'unavailable_assignee_session', `the selected Session ${whyNotAssignable.not_ready}`],
};

/**
 * Goes from form to fact: the old names first, then the syntax, then the Session itself.
 */
function readAssignee(value: unknown, { resumeRegistry }: IssueEditOptions): string {
  const assignee = textOf(value);
  const replacement = deprecatedIssueAssigneeReplacement(assignee);
  if (replacement !== undefined) throw refusal(400, 'deprecated_assignee', `${assignee} is deprecated; use ${replacement}`);
  if (!issueAssigneeSchema.safeParse(assignee).success) {
    const message = 'assignee must be @new-each-run, @new-then-resume, @human, @unassigned, or an exact @resumeId';
    throw refusal(400, 'invalid_assignee', message);
  }
  const resumeId = issueAssigneeResumeId(assignee);
  if (resumeId === undefined) return assignee;
  const obstacle = resumeObstacle(resumeRegistry.get(resumeId));
  if (obstacle !== undefined) throw refusal(...assigneeRefusals[obstacle]);
  return assignee;
}

/** Refuses a body that changes nothing, or that has an invalid value. Unknown members are ignored. */
export function parseIssueEdit(body: Record<string, unknown>, options: IssueEditOptions): IssuePatch {
  // Walks through the table and not the body, so the first error reported does not depend on the
  // order of the body's members. A member that is present with null counts as given.
  const given = Object.entries(fields).filter(([name]) => Object.hasOwn(body, name));
  // Every reader runs before a patch exists, so one bad value refuses the whole change: `status:
  // 'done'` with `priority: 'highest'` saves neither.
  if (given.length > 0) return Object.fromEntries(given.map(([name, read]) => [name, read(body[name], options)]));
  const message =
    'provide at least one of status, priority, assignee, agent, credential, model, effort, timeout, what, commentPrompt, catchUp';
  throw refusal(400, 'no_fields', message);
}
