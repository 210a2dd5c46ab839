// Creates Issues and changes their settings and What, for the owner's pages, agents' tools, desks and schedules.
import { errorMessage } from '@corvask/base/error-code.ts';
import { Document } from 'yaml';
import { MODEL_REASONING_EFFORTS } from '#src/ai-providers/model-semantics.ts';
import { issueWhenSchema, type IssueWhen } from '../../core/schedule.ts';
import { parseIssueCommentPrompt } from './comment-prompt.ts';
import { deprecatedIssueAssigneeReplacement, issueAssigneeResumeId, issueAssigneeSchema } from './issue-assignee.ts';
import { splitFrontmatter, splitLegacyIssueDocument, type IssueRecord } from './issue-document.ts';
import { changeIssueFile, createIssueFile, hasIssueFile, invalidIssue, isIssueId, type IssueRefusal } from './issue-file.ts';
import { ISSUE_PRIORITIES, ISSUE_STATUSES, ISSUE_TIMEOUTS, SESSION_OWNED_FIELDS } from './issue-frontmatter.ts';
import { cleanWhat, issueSizeProblem, serializeIssue, parseSettings, setSetting } from './issue-text.ts';

type Settings<Name extends string, Value> = { [name in Name]?: Value | undefined };
type RemovableSetting = 'agent' | 'credential' | 'credentialSource' | 'model' | 'effort' | 'timeout' | 'commentPrompt' | 'connectorDesk';

/** What a new Issue may begin with; the values are checked here. */
export interface IssueInput extends Settings<'status' | 'priority' | 'assignee' | 'what' | RemovableSetting, string> {
  title: string;
  /** By default made of the title. */
  id?: string | undefined;
  when?: IssueWhen | undefined;
  telegramConnector?: boolean | undefined;
  /** Another place for the What. */
  body?: string | undefined;
}

/** What is to change; the values are checked here. Null takes a setting out, undefined leaves it. */
export interface IssuePatch
  extends Settings<'status' | 'priority' | 'assignee' | 'what', string>, Settings<RemovableSetting, string | null> {
  telegramConnector?: unknown;
  when?: unknown;
  /** Of the cron schedule. */
  catchUp?: boolean | undefined;
}

export interface IssueWriteOptions {
  /** Only the connector settings make an Issue a desk, or end that. */
  allowConnectorDesk?: boolean;
}

export type CreatedIssue =
  | { ok: true; issue: IssueRecord }
  | { ok: false; reason: 'invalid'; error: string }
  | { ok: false; reason: 'conflict'; id: string };

export type UpdatedIssue = { ok: true; issue: IssueRecord; previous: IssueRecord } | IssueRefusal;

/** A value that is refused. The message is for the agent or person who gave it. */
class Refusal extends Error {}

const refuse = (message: string): never => {
  throw new Refusal(message);
};

/** The names of its files, of its comments too, are longer and have to fit the disk. */
const MAX_NEW_ID = 200;

export async function createIssue(workspace: string, input: IssueInput, options: IssueWriteOptions = {}): Promise<CreatedIssue> {
  const excess = issueSizeProblem(input);
  if (excess !== undefined) return invalidIssue(excess);
  const title = input.title.trim();
  if (title === '') return invalidIssue('title is required');
  const id = input.id?.trim() || slugify(title);
  if (!isIssueId(id) || id.length > MAX_NEW_ID) return invalidIssue(`cannot derive a valid id from title "${title}" (pass an explicit id)`);
  if (hasIssueFile(workspace, id)) return { ok: false, reason: 'conflict', id };
  const settings = new Document({});
  try {
    for (const [key, value] of Object.entries(newSettings(title, input, options))) {
      if (value !== undefined) setSetting(settings, key, value);
    }
  } catch (error) {
    if (error instanceof Refusal) return invalidIssue(error.message);
    throw error;
  }
  const what = cleanWhat(input.what ?? '') || cleanWhat(input.body ?? '') || cleanWhat(title);
  const content = serializeIssue(id, { settings, what });
  if (!content.ok) return invalidIssue(content.error);
  return (await createIssueFile(workspace, id, content.text)) ? { ok: true, issue: content.issue } : { ok: false, reason: 'conflict', id };
}

const slugify = (title: string): string =>
  title
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
    .join('-');

function newSettings(title: string, input: IssueInput, { allowConnectorDesk }: IssueWriteOptions): Record<string, unknown> {
  const { status, priority, assignee, when, agent, credential, credentialSource, model, effort, timeout, commentPrompt } = input;
  const connectorDesk = input.connectorDesk ?? (input.telegramConnector === true ? 'telegram' : undefined);
  if (assignee !== undefined) checkAssignee(assignee);
  const prompt = commentPrompt === undefined ? undefined : checkedPrompt(commentPrompt);
  if (connectorDesk && !allowConnectorDesk) refuse('connectorDesk can only be set from Connector Settings');
  const values = { title, status, priority, assignee, when, agent, credential, credentialSource, model, effort, timeout };
  return { ...values, commentPrompt: prompt, connectorDesk: connectorDesk || undefined };
}

function checkAssignee(assignee: string): void {
  const replacement = deprecatedIssueAssigneeReplacement(assignee);
  if (replacement !== undefined) refuse(`${assignee} is deprecated; use ${replacement}`);
  if (!issueAssigneeSchema.safeParse(assignee).success) {
    refuse('assignee must be @new-each-run, @new-then-resume, @human, @unassigned, or an exact @resumeId');
  }
}

function checkedPrompt(text: string): string {
  const parsed = parseIssueCommentPrompt(text);
  return parsed.ok ? parsed.template : refuse(parsed.error);
}

/** Changes an Issue as a whole or not at all. With `expected`, only while the Issue is as its caller found it. */
export function updateIssueFields(
  workspace: string,
  id: string,
  patch: IssuePatch,
  { expected, ...options }: IssueWriteOptions & { expected?: (issue: IssueRecord) => boolean } = {},
): Promise<UpdatedIssue> {
  const excess = issueSizeProblem(patch);
  return changeIssueFile(workspace, id, (issue, text) => {
    if (excess !== undefined) return invalidIssue(excess);
    if (expected?.(issue) === false) return { ok: false, reason: 'changed', error: 'the Issue was changed meanwhile' };
    const { frontmatter = '', body = '' } = splitFrontmatter(text) ?? {};
    const settings = parseSettings(frontmatter);
    try {
      modernize(settings, issue);
      applyPatch(settings, patch, options);
      const what = patch.what === undefined ? issue.what : cleanWhat(patch.what) || refuse('what must be non-empty markdown');
      return serializeIssue(id, { settings, what, legacyComments: splitLegacyIssueDocument(body).legacyComments });
    } catch (error) {
      return invalidIssue(errorMessage(error)); // settings that refer to each other cannot always be taken apart
    }
  });
}

/** Writes what older files say in today's words. */
function modernize(settings: Document, { assignee, connectorDesk }: IssueRecord): void {
  const assigneeInFile = settings.get('assignee');
  if (typeof assigneeInFile === 'string' && deprecatedIssueAssigneeReplacement(assigneeInFile) !== undefined)
    setSetting(settings, 'assignee', assignee);
  if (settings.has('telegramConnector')) {
    settings.delete('telegramConnector');
    setSetting(settings, 'connectorDesk', connectorDesk);
  }
  settings.delete('what'); // it stands in the body from now on
}

function applyPatch(settings: Document, patch: IssuePatch, { allowConnectorDesk }: IssueWriteOptions): void {
  const set = (key: string, value: unknown) => setSetting(settings, key, value ?? undefined);
  const setText = (key: 'agent' | 'credential' | 'model', rule: string) => {
    const value = patch[key];
    if (value !== undefined) set(key, value === null ? null : value.trim() || refuse(rule));
  };
  const { status, priority, credentialSource, effort, timeout, commentPrompt, when, catchUp } = patch;

  if (status !== undefined) set('status', oneOf(ISSUE_STATUSES, status, `invalid status: ${status}`));
  if (priority !== undefined) set('priority', oneOf(ISSUE_PRIORITIES, priority, `invalid priority: ${priority}`));
  if (patch.assignee !== undefined) {
    const assignee = patch.assignee.trim();
    checkAssignee(assignee);
    set('assignee', assignee);
    if (issueAssigneeResumeId(assignee) !== undefined) for (const field of SESSION_OWNED_FIELDS) settings.delete(field);
  }
  setText('agent', 'agent must be a non-empty string or null');
  setText('credential', 'credential must be a non-empty vault slug or null');
  if (patch.credential) settings.delete('credentialSource');
  if (credentialSource !== undefined) {
    set('credentialSource', orNull(credentialSource, ['native'], 'credentialSource must be native or null'));
    if (credentialSource !== null) settings.delete('credential');
  }
  setText('model', 'model must be a non-empty string or null');
  if (effort !== undefined) set('effort', orNull(effort, MODEL_REASONING_EFFORTS, 'invalid effort'));
  if (timeout !== undefined) set('timeout', orNull(timeout, ISSUE_TIMEOUTS, 'timeout must be 15m, 30m, 45m, or 60m'));
  if (commentPrompt !== undefined) set('commentPrompt', commentPrompt?.trim() ? checkedPrompt(commentPrompt) : null);
  if (patch.connectorDesk !== undefined || patch.telegramConnector !== undefined) {
    if (!allowConnectorDesk) refuse('connectorDesk can only be changed from Connector Settings');
    const legacy = patch.telegramConnector === null ? null : 'telegram';
    set('connectorDesk', (patch.connectorDesk === undefined ? legacy : patch.connectorDesk) || null);
  }
  if (when !== undefined) set('when', issueWhenSchema.safeParse(when).data ?? refuse('invalid when'));
  if (catchUp !== undefined) {
    if (settings.getIn(['when', 'kind']) !== 'cron') refuse('catchUp is only valid on a cron schedule');
    if (catchUp) settings.deleteIn(['when', 'catchUp']);
    else settings.setIn(['when', 'catchUp'], false);
  }
}

const oneOf = (allowed: readonly string[], value: string, rule: string): string => (allowed.includes(value) ? value : refuse(rule));
const orNull = (value: string | null, allowed: readonly string[], rule: string): string | null =>
  value === null ? null : oneOf(allowed, value, rule);
