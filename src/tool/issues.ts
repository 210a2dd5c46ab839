// How agents write the Issues of their own workspace.
import * as z from 'zod';
import { MODEL_REASONING_EFFORTS } from '../ai-providers/model-semantics.ts';
import { localTime } from '../core/local-time.ts';
import { computeNextRun, fireBase, issueWhenSchema, namedTime, type IssueWhen } from '../core/schedule.ts';
import {
  deprecatedIssueAssigneeReplacement,
  issueAssigneeResumeId,
  issueAssigneeSchema,
  NEW_THEN_RESUME_ASSIGNEE,
  normalizeIssueAssigneeAlias,
  sessionSignature,
  UNASSIGNED_ASSIGNEE,
  whyNotAssignable,
} from '../workspaces/issues/issue-assignee.ts';
import { issueSettings } from '../workspaces/issues/issue-board.ts';
import { taskChanges } from '../workspaces/issues/issue-change-tracker.ts';
import { createIssue, updateIssueFields } from '../workspaces/issues/issue-changes.ts';
import { isConnectorDeskIssue, isTerminalStatus, type IssueRecord } from '../workspaces/issues/issue-document.ts';
import { ISSUE_PRIORITIES, ISSUE_STATUSES, ISSUE_TIMEOUTS } from '../workspaces/issues/issue-frontmatter.ts';
import type { WorkspaceMeta } from '../workspaces/lifecycle/workspace-registry.ts';
import { resumeObstacle } from '../workspaces/sessions/resume-registry.ts';
import { callingSession, provenanceOriginOf } from './tool-origin.ts';
import type { WorkspaceToolContext } from './workspace-tool-context.ts';
import { ToolRefusal, workspaceTool } from './workspace-tool.ts';

const text = z.string().min(1);
const isMe = (value: string): boolean => value.trim().toLowerCase() === '@me';

/** Also accepts deprecated values, so that the refusal can name their replacements. */
const issueAssigneeInputSchema = text.refine(
  (value) =>
    isMe(value) ||
    deprecatedIssueAssigneeReplacement(value) !== undefined ||
    issueAssigneeSchema.safeParse(normalizeIssueAssigneeAlias(value)).success,
  'assignee must be @me, @new-each-run, @new-then-resume, @human, @unassigned, or an exact @resumeId',
);

/** An Issue as these tools give it back. */
const rowOf = (issue: IssueRecord) => ({
  ...issueSettings(issue),
  ...(issue.commentPrompt && { commentPrompt: issue.commentPrompt }),
  scheduled: issue.when !== undefined,
});

/** That of the caller. A run by the Issue of another workspace means that Issue by its id. */
function ownWorkspace({ workspaceId: callerId, origin, resolveWorkspace }: WorkspaceToolContext, issueId?: string) {
  const workspaceId = (issueId !== undefined && issueId === origin?.issueId && origin.issueWorkspaceId) || callerId;
  const workspace = resolveWorkspace(workspaceId);
  if (workspace === undefined) throw new ToolRefusal(`cannot locate this workspace (${workspaceId})`);
  return workspace;
}

function resolveIssueAssignee(requested: string, context: WorkspaceToolContext): string {
  const replacement = deprecatedIssueAssigneeReplacement(requested);
  if (replacement !== undefined) throw new ToolRefusal(`${requested} is deprecated; use ${replacement}`);
  const caller = callingSession(context);
  if (isMe(requested) && caller === null) throw new ToolRefusal('@me needs an attributable product Session');
  const value = isMe(requested) && caller ? sessionSignature(caller.resumeId) : normalizeIssueAssigneeAlias(requested);
  const resumeId = issueAssigneeResumeId(value);
  if (resumeId === undefined) return value;
  const obstacle = resumeObstacle(context.service.resumeRegistry.get(resumeId));
  if (obstacle === 'not_found') throw new ToolRefusal(`unknown product Session: ${resumeId}`);
  if (obstacle !== undefined) throw new ToolRefusal(`product Session ${resumeId} ${whyNotAssignable[obstacle]}`);
  return value;
}

/** Agents do what they plan themselves, once they can be found again. */
function defaultIssueAssignee(isScheduled: boolean, context: WorkspaceToolContext): string {
  const caller = callingSession(context);
  const canGoOn = caller !== null && resumeObstacle(context.service.resumeRegistry.get(caller.resumeId)) === undefined;
  if (canGoOn) return sessionSignature(caller.resumeId);
  return isScheduled ? NEW_THEN_RESUME_ASSIGNEE : UNASSIGNED_ASSIGNEE;
}

/** With where the Issue may be instead. */
async function missingIssue(id: string, { workspaceId, service }: WorkspaceToolContext): Promise<ToolRefusal> {
  const found = await service.resolveIssuesByName(id).catch(() => []);
  const [first, ...more] = found.filter(({ wsId }) => wsId !== workspaceId).map((match) => `${match.wsTag}/${match.id}`);
  let hint = '';
  if (more.length > 0) {
    hint = `; global matches exist in other workspaces (${[first, ...more].join(', ')}). This command writes only this workspace. Inspect with issue show; to contact a responsible Session use issue ask with an unambiguous Issue name.`;
  } else if (first !== undefined) {
    hint = `; a global match belongs to ${first}. This command writes only this workspace. To get an answer from its responsible Session, use issue ask --id ${JSON.stringify(id)} --owner --prompt <question> --await.`;
  }
  return new ToolRefusal(`no such issue in this workspace: ${id}${hint}`);
}

const deskStays = (id: string): string =>
  `${id} is the owner's chat, which only the owner can end. To be woken less often, set \`when: { kind: every, every: 24h }\` in .nerith/issues/${id}.md.`;

/** Which changes of tasks were shown to which Sessions. */
const shownChanges = new Set<string>();

/** An agent writes a What from memory: "for 100" would take the place of the "for 50" that the owner has just written. So it is shown that first, once. */
function assertKnowsWhat({ id, what }: IssueRecord, workspaceId: string, context: WorkspaceToolContext): void {
  const { service } = context;
  const session = service.resumeRegistry.get(callingSession(context)?.resumeId ?? '');
  const [last] = taskChanges(service.provenanceStore, { workspaceId, issueId: id }, 'what');
  if (session === undefined || last === undefined || last.at < session.createdAt) return;
  const change = `${last.id} ${last.at} ${session.resumeId}`;
  if ((last.origin.kind === 'session' && last.origin.resumeId === session.resumeId) || shownChanges.has(change)) return;
  shownChanges.add(change);
  const error = `nothing is changed yet: the What of ${id} was written anew on ${localTime(last.at)}, after you began. Keep what that has changed, and send yours again`;
  throw new ToolRefusal(error, { what });
}

const nullable = <S extends z.ZodType>(schema: S) => schema.nullable().optional();

export const issueUpdateFactory = workspaceTool({
  name: 'issue_update',
  description: [
    "Update one of THIS workspace's issues — its board fields.",
    'Pass any of status, priority, assignee, agent, credential, credentialSource, model, effort, timeout, what and commentPrompt; what you leave out stays as it is.',
    '`@me` makes the Issue that of the calling Session. `@new-then-resume` recruits a Session once and keeps it. An exact `@resumeId` gives the Issue to another known Session.',
    'What is the one Markdown definition of the work, and exactly the prompt of a scheduled run. commentPrompt is the template for replies to comments: it needs `{comment}`, and null brings the default back. timeout is an optional watchdog (15m, 30m, 45m or 60m); omitted or null means no limit.',
    'The schedule `when` is kept. To change it, edit the file `.nerith/issues/<id>.md` itself.',
    'Marking an Issue done or canceled is how a self-scheduled Issue is turned off; there is no other switch. The chat of the owner stays on.',
  ].join('\n\n'),
  inputSchema: z.object({
    id: text.describe('The issue id (the filename stem of `.nerith/issues/<id>.md`).'),
    status: z.enum(ISSUE_STATUSES).optional().describe('New status.'),
    priority: z.enum(ISSUE_PRIORITIES).optional().describe('New priority.'),
    assignee: issueAssigneeInputSchema
      .optional()
      .describe('@new-each-run, @new-then-resume, @human, @unassigned, @me, or an exact @resumeId.'),
    agent: nullable(text).describe('Runtime id for @new-each-run/@new-then-resume; null inherits the Workspace default.'),
    credential: nullable(text).describe('Brivora vault slug for the fresh Session; null inherits Workspace/native auth.'),
    credentialSource: nullable(z.literal('native')).describe(
      'Use the Agent runtime login explicitly; null inherits the Workspace headless preference.',
    ),
    model: nullable(text).describe('Native one-run model id; null inherits the Workspace/runtime default.'),
    effort: nullable(z.enum(MODEL_REASONING_EFFORTS)).describe('One-run reasoning effort; null inherits the Workspace/runtime default.'),
    timeout: nullable(z.enum(ISSUE_TIMEOUTS)).describe(
      'Optional scheduled-run watchdog; null removes the limit so the agent may run until it exits.',
    ),
    what: text.optional().describe('Canonical markdown work definition; exact scheduled prompt.'),
    commentPrompt: nullable(z.string()).describe(
      'Comment-reply Input Prompt template. Must include {comment}. Null restores the default wrapper.',
    ),
  }),
  async execute({ id, ...fields }, context) {
    const workspace = ownWorkspace(context, id);
    const patch = { ...fields, ...(fields.assignee !== undefined && { assignee: resolveIssueAssignee(fields.assignee, context) }) };
    if (Object.values(patch).every((value) => value === undefined)) {
      throw new ToolRefusal(
        'no fields to update (pass status/priority/assignee/agent/credential/credentialSource/model/effort/timeout/what/commentPrompt)',
      );
    }
    const by = { workspaceId: workspace.id, origin: provenanceOriginOf(context) };
    const isClosed = fields.status !== undefined && isTerminalStatus(fields.status);
    const expected = (issue: IssueRecord) => {
      if (fields.what !== undefined) assertKnowsWhat(issue, workspace.id, context);
      return !(isClosed && isConnectorDeskIssue(issue));
    };
    const updated = await context.service.issueTracker.change(by, () => updateIssueFields(workspace.dir, id, patch, { expected }));
    if (updated.ok) return { issue: rowOf(updated.issue) };
    if (updated.reason === 'not_found') throw await missingIssue(id, context);
    throw new ToolRefusal(updated.reason === 'changed' ? deskStays(id) : updated.error);
  },
});

export const issueCommentFactory = workspaceTool({
  name: 'issue_comment',
  description: [
    "Append a comment to one of THIS workspace's issues.",
    'The Markdown is kept beside the Issue, signed by the calling Session where that is known. It never changes the What or the next scheduled prompt.',
    'When the Issue belongs to another exact `@resumeId`, Brivora asks that Session in the background and records its final reply in Activity. Comments of a human on an Issue without such an owner go to whoever created it, or to an Agent of the Workspace.',
    'Agent-authored comments without a fixed owner remain durable notes.',
  ].join('\n\n'),
  inputSchema: z.object({
    id: text.describe('The issue id to comment on.'),
    text: text.describe('The comment text (markdown).'),
  }),
  async execute({ id, text: comment }, context) {
    const { workspaceId, workspaceLabel, origin, service } = context;
    const caller = callingSession(context);
    const posted = await service.issueDiscussion.post({
      workspace: ownWorkspace(context, id),
      issueId: id,
      author: caller ? sessionSignature(caller.resumeId) : `ws:${workspaceLabel}`,
      text: comment,
      origin: provenanceOriginOf(context),
      source: caller ?? { kind: 'workspace', workspaceId },
      run: (origin?.runId && service.headlessTasks.get(origin.runId)) || undefined,
    });
    if (posted.ok) return { issue: rowOf(posted.issue), delivery: posted.delivery };
    throw posted.reason === 'not_found' ? await missingIssue(id, context) : new ToolRefusal(posted.error);
  },
});

/** What an agent has to know of who will do the work that it has scheduled, where it has left that open. */
async function scheduleHint(
  { assignee, agent }: IssueRecord,
  isAssigned: boolean,
  workspace: WorkspaceMeta,
  context: WorkspaceToolContext,
): Promise<string | undefined> {
  const caller = callingSession(context)?.agent;
  const program = await context.service.resolveHeadlessDefaultAgentId(workspace).catch(() => caller);
  // An owner with several agent programs asks the one that he wants.
  const asCaller = caller && !agent && program !== caller ? ` --agent ${caller}` : '';
  const update = 'nerith issue update --id ID';
  if (issueAssigneeResumeId(assignee) === undefined)
    return asCaller ? `${program} will do this. If the owner has asked you for it: ${update}${asCaller}` : undefined;
  if (isAssigned) return undefined;
  return `This work belongs to your own conversation, and waits for as long as the owner has that open. To give it one of its own: ${update} --assignee @new-then-resume${asCaller}`;
}

/** "0 9 1-7 * 1" looks like the first Monday of each month, and means its first seven days and all Mondays. */
function runsAfter(when: IssueWhen, time: number, count: number): string[] {
  const next = count > 0 ? computeNextRun(when, time) : null;
  return next === null ? [] : [localTime(next), ...runsAfter(when, next, count - 1)];
}

/** A time that passed longer ago than this is a mistake in the day or the year, and what it was meant for would be done at once. */
const MAX_TIME_PAST_MS = 3_600_000;

const scheduleForms = {
  at: 'a time looks like 2026-04-30T14:00:00+02:00',
  every: 'a distance looks like 30m, 4h or 2h15m',
  cron: 'cron has minute, hour, day, month and weekday, as in "30 8 * * 1-5"',
};

export const issueCreateFactory = workspaceTool({
  name: 'issue_create',
  description: [
    'Create a new issue on THIS workspace’s board.',
    'Only title is required. Without an id, the title gives one in kebab case. An id that there is already is refused: take another one, or change that Issue with issue_update.',
    'The Markdown `what` defines the work. With a `when`, the scheduler sends exactly this visible What to the Agent Runtime; without it, the Issue is only an item on the board.',
    'The assignee alone says who does it: `@new-then-resume` recruits a Session at the first run and keeps it; `@new-each-run` recruits a new one each time; `@me` is the calling Session; an exact `@resumeId` is one accountable Session, also of another Workspace.',
    'Left out, it is `@me` for a caller that can be resumed; otherwise `@new-then-resume` for scheduled work and `@unassigned` for the rest.',
    'Nobody watches a scheduled run: a What whose result is meant for the human must tell it to use `nerith inbox push`.',
  ].join('\n\n'),
  inputSchema: z.object({
    title: text.describe('Short human title (required).'),
    id: text.optional().describe('Explicit id (filename stem). Omit to derive a kebab slug from the title.'),
    status: z.enum(ISSUE_STATUSES).optional().describe('Initial status (default todo).'),
    priority: z.enum(ISSUE_PRIORITIES).optional().describe('Initial priority (default none).'),
    assignee: issueAssigneeInputSchema
      .optional()
      .describe(
        'Initial owner. Omitted scheduled work defaults to @new-then-resume; an attributable resumable caller defaults to @me. @new-each-run explicitly recruits a fresh Session each fire.',
      ),
    when: issueWhenSchema
      .optional()
      .describe(
        'The schedule: {"kind":"at","at":ISO date-time}, {"kind":"every","every":"4h"} or {"kind":"cron","cron":"30 8 * * 1-5","timezone":"local" or an IANA zone}. Present iff the issue self-schedules.',
      ),
    what: text.optional().describe('Markdown work definition; exact scheduled prompt. Defaults to title.'),
    agent: text.optional().describe('Adapter id when assignee is @new-each-run or @new-then-resume; an exact Session owns its runtime.'),
    credential: text.optional().describe('Brivora vault slug to freeze into the fresh Session binding.'),
    credentialSource: z
      .literal('native')
      .optional()
      .describe('Use the Agent runtime login explicitly instead of inheriting Workspace access.'),
    model: text.optional().describe('Native model id for the selected credential/runtime source.'),
    effort: z.enum(MODEL_REASONING_EFFORTS).optional().describe('Reasoning effort for one scheduled run.'),
    timeout: z.enum(ISSUE_TIMEOUTS).optional().describe('Optional scheduled-run watchdog (15m/30m/45m/60m). Omit for no limit.'),
    commentPrompt: text.optional().describe('Comment-reply Input Prompt template. Must include {comment}. Omit for the default wrapper.'),
  }),
  async execute(input, context) {
    const workspace = ownWorkspace(context);
    const { when } = input;
    const now = Date.now();
    const due = when && computeNextRun(when, fireBase(when, {}, now));
    if (when?.kind === 'at' && (namedTime(when, now) ?? now) < now - MAX_TIME_PAST_MS)
      throw new ToolRefusal(`${when.at} has passed: it is ${localTime(now)}`);
    // Otherwise the work would never be done, without a word.
    if (when && due === null) throw new ToolRefusal(`this schedule never comes due: ${JSON.stringify(when)}; ${scheduleForms[when.kind]}`);
    const owner =
      input.assignee === undefined ? defaultIssueAssignee(when !== undefined, context) : resolveIssueAssignee(input.assignee, context);
    const by = { workspaceId: workspace.id, origin: provenanceOriginOf(context) };
    const created = await context.service.issueTracker.change(by, () => createIssue(workspace.dir, { ...input, assignee: owner }));
    if (created.ok) {
      const hint = when && (await scheduleHint(created.issue, input.assignee !== undefined, workspace, context));
      const firstRun = typeof due === 'number' && (due > now ? localTime(due) : 'now');
      const laterRuns = when?.kind === 'cron' && due ? runsAfter(when, due, 2) : [];
      return {
        issue: rowOf(created.issue),
        ...(firstRun && { firstRun }),
        ...(laterRuns.length > 0 && { laterRuns }),
        ...(hint && { hint }),
      };
    }
    throw new ToolRefusal(created.reason === 'conflict' ? `issue already exists: ${created.id}` : created.error);
  },
});
