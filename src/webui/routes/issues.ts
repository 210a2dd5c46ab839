import { Hono, type Context } from 'hono';
import { errorMessage } from '@corvask/base/error-code.ts';
import { HttpError, refusal, safeJson } from '../../core/http-error.ts';
import { longAnswer } from '../../core/long-answer.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import type { IssueChangeTracker } from '../../workspaces/issues/issue-change-tracker.ts';
import { updateIssueFields } from '../../workspaces/issues/issue-changes.ts';
import { listIssueComments } from '../../workspaces/issues/issue-comments.ts';
import type { IssueComment } from '../../workspaces/issues/issue-thread.ts';
import { bareIssueDetail, type IssueDetail } from '../../workspaces/issues/issue-detail.ts';
import type { IssueDiscussion } from '../../workspaces/issues/issue-discussion.ts';
import { isTerminalStatus, type IssueRecord } from '../../workspaces/issues/issue-document.ts';
import type { IssueRefusal } from '../../workspaces/issues/issue-file.ts';
import type { IssueRunRecord } from '../../workspaces/issues/issue-runs.ts';
import type { WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import { ScheduledIssueRunNowError } from '../../workspaces/schedule/schedule-scanner.ts';
import { wholeNumber } from '../whole-number.ts';
import { dispatchRefusal } from './dispatch-refusal.ts';
import { parseIssueEdit, type IssueEditOptions } from './issue-edit.ts';
import { validIds } from './session-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';
import { activeWorkspace } from './workspace-request.ts';

const MAX_COMMENT = 16_000;

export interface IssueRouteService
  extends
    IssueEditOptions,
    Pick<
      WorkspaceService,
      'issuesSnapshot' | 'heldUpPlan' | 'issueDetail' | 'earlierIssueRuns' | 'earlierIssueReports' | 'earlierIssueChanges'
    > {
  registry: Pick<WorkspaceRegistry, 'get'>;
  issueTracker: Pick<IssueChangeTracker, 'change'>;
  issueDiscussion: Pick<IssueDiscussion, 'post'>;
  /** Both start a run of a scheduled Issue; its schedule stays as it is. */
  issueRuns: Record<'retry' | 'runNow', (workspaceId: string, issueId: string) => Promise<unknown>>;
}

const byOwner = { kind: 'human' } as const;

/** Only the workspace's id is checked. An Issue may have any name: its file is looked up by exactly that name. */
function issueIds<Ids extends { wsId: string }>(ids: Ids): Ids {
  validIds({ wsId: ids.wsId });
  return ids;
}

export function createIssuesRoutes(service: IssueRouteService, log: Pick<StructuredLogger, 'info' | 'warn'>): Hono {
  const workspaceOf = (wsId: string) => activeWorkspace(service.registry, wsId);

  /** Answers a saved change as a success even when reading it back fails: a page that saw an error would send it again. */
  async function answerSavedIssue(c: Context, issue: IssueRecord, comments?: IssueComment[]): Promise<Response> {
    const wsId = c.req.param('wsId') ?? '';
    const detail = await service.issueDetail(wsId, issue.id, detailOptions(c)).catch((err: unknown) => {
      log.warn('issue.detail_failed', { wsId, issueId: issue.id, err });
    });
    return longAnswer(detail ?? bareIssueDetail(issue, comments));
  }

  async function requireSaved<T extends { ok: true } | IssueRefusal>(
    task: Promise<T>,
    failure: string,
    where: object,
  ): Promise<Extract<T, { ok: true }>> {
    const written = await task.catch((err: unknown) => {
      log.warn(failure, { ...where, err });
      throw refusal(500, 'write_failed', errorMessage(err));
    });
    if (written.ok) return written as Extract<T, { ok: true }>;
    if (written.reason === 'changed') {
      throw refusal(409, 'issue_changed', 'What is to be done was changed meanwhile. Compare it with your text, and save again.');
    }
    throw written.reason === 'not_found' ? refusal(404, 'not_found') : refusal(422, 'invalid_issue', written.error);
  }

  async function run(c: Context<object, '/:wsId/:id'>, kind: 'retry' | 'run'): Promise<IssueDetail> {
    const { wsId, id } = issueIds(c.req.param());
    try {
      await service.issueRuns[kind === 'retry' ? 'retry' : 'runNow'](wsId, id);
    } catch (error) {
      const answer = runRefusal(error, `${kind}_failed`);
      if (answer.status === 500) log.warn(`issue.${kind}_failed`, { wsId, issueId: id, err: error });
      throw answer;
    }
    const detail = await service.issueDetail(wsId, id, detailOptions(c));
    if (detail === undefined) throw refusal(404, 'not_found', 'Issue not found.');
    return detail;
  }

  return new Hono()
    .get('/', async (c) => {
      const board = await service.issuesSnapshot();
      if (c.req.query('open') !== '1') return c.json(board);
      return c.json({
        ...board,
        workspaces: board.workspaces.map((one) => ({ ...one, issues: one.issues.filter(({ status }) => !isTerminalStatus(status)) })),
      });
    })
    .get('/held-up', async (c) => {
      // Of the plan whose order waits for the owner.
      const { accountId = '', hash = '' } = c.req.query();
      return c.json({ plan: (await service.heldUpPlan({ accountId, hash })) ?? null });
    })
    .get('/:wsId/:id', async (c) => {
      const detail = await service.issueDetail(c.req.param('wsId'), c.req.param('id'), detailOptions(c));
      if (detail === undefined) throw refusal(404, 'not_found');
      return longAnswer({ ...detail, runs: runsForPage(c, detail.runs) });
    })
    .get('/:wsId/:id/runs', (c) => {
      const { wsId, id } = issueIds(c.req.param());
      const { items, before } = service.earlierIssueRuns(wsId, id, c.req.query('before') ?? '', limitOf(c));
      return longAnswer({ runs: runsForPage(c, items), before });
    })
    .get('/:wsId/:id/comments', async (c) => {
      const { wsId, id } = issueIds(c.req.param());
      const request = { before: c.req.query('before'), limit: limitOf(c) };
      const page = await listIssueComments(workspaceOf(wsId).dir, id, request).catch((error: unknown) => {
        throw refusal(500, 'comments_unreadable', errorMessage(error));
      });
      return longAnswer({ comments: page.items, before: page.before });
    })
    .get('/:wsId/:id/changes', (c) => {
      const { wsId, id } = issueIds(c.req.param());
      const { items: changes, before } = service.earlierIssueChanges(wsId, id, c.req.query('before') ?? '', limitOf(c));
      return longAnswer({ changes, before });
    })
    .get('/:wsId/:id/reports', async (c) => {
      const { wsId, id } = issueIds(c.req.param());
      const { items: reports, before } = await service.earlierIssueReports(wsId, id, limitOf(c), c.req.query('before'));
      return longAnswer({ reports, before });
    })
    .post('/:wsId/:id/retry', async (c) => c.json(await run(c, 'retry'), 202))
    .post('/:wsId/:id/run', async (c) => c.json(await run(c, 'run'), 202))
    .patch('/:wsId/:id', async (c) => {
      const { wsId, id: issueId } = issueIds(c.req.param());
      const { dir } = workspaceOf(wsId);
      const body = await safeJson(c);
      const patch = parseIssueEdit(body, service);
      // The text of "What" that the owner has edited. An agent may have changed it since, which must not be lost.
      const { whatBefore } = body;
      const hasExpectedWhat = (issue: IssueRecord) => typeof whatBefore !== 'string' || issue.what === whatBefore;
      const where = { wsId, issueId };
      const change = service.issueTracker.change({ workspaceId: wsId, origin: byOwner }, () =>
        updateIssueFields(dir, issueId, patch, { expected: hasExpectedWhat }),
      );
      const { issue } = await requireSaved(change, 'issue.update_failed', where);
      log.info('issue.updated', { ...where, fields: Object.keys(patch) });
      return answerSavedIssue(c, issue);
    })
    .post('/:wsId/:id/comments', async (c) => {
      const { wsId, id: issueId } = issueIds(c.req.param());
      const workspace = workspaceOf(wsId);
      const { text } = await safeJson(c);
      if (typeof text !== 'string' || text.trim() === '') throw refusal(400, 'text_required');
      if (text.length > MAX_COMMENT) throw refusal(400, 'text_too_long', `max ${MAX_COMMENT} chars`);
      const post = service.issueDiscussion.post({ workspace, issueId, author: 'human', text, origin: byOwner, source: byOwner });
      const { issue, comment } = await requireSaved(post, 'issue.comment_failed', { wsId, issueId });
      return answerSavedIssue(c, issue, [comment]);
    });
}

/** Pages show no prompts, which are most of a run. */
const runsForPage = (c: Context, runs: IssueRunRecord[]) =>
  c.req.query('brief') === '1' ? runs.map((run) => ({ ...run, prompt: undefined })) : runs;

/** Pages show the newest of what has happened. */
const detailOptions = (c: Context) => ({ isBrief: c.req.query('brief') === '1' });

const limitOf = (c: Context): number => wholeNumber(c.req.query('limit'), 50, 500);

function runRefusal(error: unknown, unexpected: string): HttpError {
  if (!(error instanceof ScheduledIssueRunNowError)) return dispatchRefusal(error, { capacity: 'capacity_reached', unexpected });
  const statuses: Record<string, number> = { not_found: 404, not_scheduled: 422 };
  return refusal(statuses[error.code] ?? 409, error.code, error.message);
}
