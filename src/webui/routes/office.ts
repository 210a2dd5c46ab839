/*
 * Serves the Office: the working day, the follow-ups of routine reports and the floor with its
 * agents. Day requests go straight to their store and floor requests to `projectOffice`, while the
 * follow-up routes join the follow-up store, the Inbox and the Issues. There a write first
 * observes the store, then checks the evidence, and last hands the observed revision back, so that
 * the store can tell whether something changed in between. Failed steps become refusals with a
 * code, which the error handlers turn into answers.
 */
import { errorMessage } from '@corvask/base/error-code.ts';
import { Hono } from 'hono';
import * as z from 'zod';
import { failures, readBody, readJson, refusal } from '../../core/http-error.ts';
import type { InboxEntry, InboxStore } from '../../core/inbox-store.ts';
import type { OfficeDayStore } from '../../workspaces/office/day-store.ts';
import {
  RoutineFollowUpError,
  routineDecisionInputSchema,
  routineReportSchema,
  type RoutineFollowUp,
} from '../../workspaces/office/follow-up-store.ts';
import { projectOffice, type OfficeOptions } from '../../workspaces/office/rooms.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

/**
 * The Inbox is narrowed to `get`: these routes look reports up and neither mark nor delete them.
 */
export interface OfficeService extends OfficeOptions, Pick<WorkspaceService, 'officeDayStore' | 'routineFollowUpStore' | 'issueDetail'> {
  inboxStore: Pick<InboxStore, 'get'>;
}

/** The owner's working day, the reports that he comes back to, and his agents at their desks. */
export const createOfficeRoutes = (service: OfficeService) =>
  new Hono()
    .route('/day', dayRoutes(service.officeDayStore))
    .route('/routine-follow-ups', followUpRoutes(service))
    .get('/floor', async (c) => {
      // A blank id becomes an empty string, which the spread below leaves out, so it asks for all
      // rooms just as a missing one does.
      const workspaceId = c.req.query('workspaceId')?.trim();
      // A missing or wordy value gives NaN, and NaN >= 0 is false, so the live floor is shown. 0
      // is kept, -1 is dropped, and "12abc" counts as 12.
      const asOfSeq = Number.parseInt(c.req.query('asOfSeq') ?? '', 10);
      const floor = await projectOffice(service, {
        ...(workspaceId && { workspaceId }),
        ...(asOfSeq >= 0 && { asOfSeq }),
        isBrief: c.req.query('brief') === '1',
      });
      if (floor === undefined) throw refusal(404, 'workspace_not_found');
      return c.json(floor);
    });

/**
 * Bodies are passed on as plain parsed JSON. Checking their shape is left to the store, and the
 * handler here turns its Zod errors into a 400.
 */
const dayRoutes = (day: OfficeDayStore) =>
  new Hono()
    .onError(
      failures({}, (error, c) => {
        // A SyntaxError comes from a body that is not JSON, a ZodError from one that is JSON of
        // the wrong shape.
        const isInvalid = error instanceof z.ZodError || error instanceof SyntaxError;
        if (isInvalid) return refusal(400, 'invalid_office_day_request', 'The Office Day request body is invalid.');
        return refusal(500, c.req.method === 'GET' ? 'office_day_read_failed' : 'office_day_write_failed', error.message);
      }),
    )
    .get('/', (c) => c.json(day.observe()))
    .post('/open', async (c) => c.json(await day.open(await readJson(c))))
    .post('/commands', async (c) => c.json(await day.execute(await readJson(c))));

/**
 * Refusals of the follow-up store by their code. They are conflicts with the stored state and not
 * malformed requests, hence 409. They arrive here unchanged because `refuseOnFailure` lets a
 * RoutineFollowUpError through.
 */
const followUpStatuses = {
  routine_follow_up_conflict: 409,
  routine_follow_up_no_longer_active: 409,
  routine_report_already_reviewed: 409,
  routine_follow_up_stale_observation: 409,
  routine_follow_up_decision_conflict: 409,
  routine_follow_up_decision_missing: 409,
};

/**
 * `issueDetail` is taken off the service and called on its own, so it has to work without `this`.
 */
function followUpRoutes({ routineFollowUpStore: followUps, inboxStore, issueDetail }: OfficeService) {
  /** Whether the evidence that the owner decides on can still be opened. */
  async function isEvidenceAvailable({ inboxEntryId, issueWorkspaceId, issueId, reportTs }: RoutineFollowUp): Promise<boolean> {
    // A look-up that fails is not the same as a report that is gone. It ends in 503 with nothing
    // recorded, whereas null merely makes the evidence unavailable.
    const entry = await refuseOnFailure(503, evidenceCheckFailure('Inbox report'), inboxStore.get(inboxEntryId));
    const detail = await refuseOnFailure(
      503,
      evidenceCheckFailure('Scheduled Issue'),
      issueDetail(issueWorkspaceId, issueId, { isBrief: true }),
    );
    const report = entry === null ? undefined : routineReport(entry);
    // An undefined report fails the first comparison, so the next two can read it directly. The
    // timestamp is compared too, because an entry with the same id but another time is not the
    // report that was carried.
    const isSame = report?.reportTs === reportTs && report.issueWorkspaceId === issueWorkspaceId && report.issueId === issueId;
    // An Issue that is gone and one that has lost its schedule count alike as missing evidence.
    return isSame && detail?.issue.when !== undefined;
  }

  return new Hono()
    .onError(failures(followUpStatuses))
    .get('/', (c) => c.json(followUps.list()))
    .put('/:inboxEntryId', async (c) => {
      const { inboxEntryId } = c.req.param();
      // Observed before the first await. The revision travels with the write at the end, which
      // spans the time that the look-ups take.
      const { followUp, decision, revision: observedRevision } = followUps.observe(inboxEntryId);
      // Comes before the Inbox is read, so a decided report gets this answer even after its entry
      // was deleted.
      if (decision !== null) {
        throw refusal(409, 'routine_follow_up_no_longer_active', 'This report already has an authoritative decision receipt.');
      }
      const entry = await refuseOnFailure(500, 'inbox_read_failed', inboxStore.get(inboxEntryId));
      if (entry === null) throw refusal(404, 'inbox_entry_not_found', 'The Inbox report no longer exists.');
      const report = routineReport(entry);
      if (report === undefined) {
        const message = 'Only a server-attributed scheduled Issue report can be carried for follow-up.';
        throw refusal(422, 'not_a_routine_report', message);
      }
      // Only an unread report without a follow-up may start one. Otherwise the store returns the
      // follow-up that exists or, for a report already read, refuses.
      const allowCreate = followUp === null && entry.readAt === undefined;
      // The schedule matters just for a new follow-up. One that is already carried can be put
      // again although its Issue has since changed or vanished.
      if (allowCreate) {
        const detail = await refuseOnFailure(
          500,
          'routine_issue_read_failed',
          issueDetail(report.issueWorkspaceId, report.issueId, { isBrief: true }),
        );
        if (detail === undefined) throw refusal(404, 'routine_issue_not_found', 'The Issue that produced this report no longer exists.');
        if (detail.issue.when === undefined) {
          throw refusal(422, 'routine_issue_not_scheduled', 'The Issue that produced this report is not scheduled.');
        }
      }
      const put = followUps.put(report, { allowCreate, observedRevision });
      return c.json(await refuseOnFailure(500, 'routine_follow_up_write_failed', put));
    })
    .post('/:inboxEntryId/decision', async (c) => {
      const { inboxEntryId } = c.req.param();
      const invalid = 'A strict routine decision outcome is required.';
      const input = await readBody(c, routineDecisionInputSchema, 'invalid_routine_follow_up_decision', invalid);
      const { followUp, revision: observedRevision } = followUps.observe(inboxEntryId);
      // Without an open follow-up there is no evidence to weigh, and the store decides alone: a
      // repeated decision gets its receipt, a different one conflicts, and a report never carried
      // is refused.
      if (followUp !== null) {
        const isAvailable = await isEvidenceAvailable(followUp);
        // The outcome has to agree with the evidence in both directions. While it is available
        // only a judgment is accepted, and once it is missing only `evidence-unavailable`.
        if (isAvailable && input.outcome === 'evidence-unavailable') {
          const message = 'The exact report and Scheduled Issue are available for a judgment.';
          throw refusal(409, 'routine_follow_up_evidence_available', message);
        }
        if (!isAvailable && input.outcome !== 'evidence-unavailable') {
          const message = 'The exact report and Scheduled Issue must both be available for a judgment.';
          throw refusal(409, 'routine_follow_up_evidence_unavailable', message);
        }
      }
      // Passes the revision from before the evidence check, so a change made during that check
      // does not go unnoticed by the store.
      const decided = followUps.decide(inboxEntryId, input, { observedRevision });
      return c.json(await refuseOnFailure(500, 'routine_follow_up_decision_failed', decided));
    });
}

/**
 * The message is fixed, so the error behind the failed look-up does not appear in the answer.
 */
const evidenceCheckFailure = (what: string) => ({
  code: 'routine_follow_up_evidence_check_unavailable',
  message: `The exact ${what} could not be checked, so no decision was recorded.`,
});

/** What a scheduled run has reported, undefined for any other entry. */
const routineReport = ({ id, ts, origin }: InboxEntry) =>
  origin?.kind === 'headless'
    ? routineReportSchema.safeParse({
        inboxEntryId: id,
        reportTs: ts,
        issueWorkspaceId: origin.issueWorkspaceId,
        issueId: origin.issueId,
      }).data
    : undefined;

/** Answers a failed step with `failure`. A refusal of the store itself is passed on. */
async function refuseOnFailure<T>(status: number, failure: string | { code: string; message: string }, step: Promise<T>): Promise<T> {
  try {
    // The await is needed: returning the bare promise would leave the `try` before it rejects, and
    // the catch below would never run.
    return await step;
  } catch (error) {
    // Has to come first, or a conflict reported by the store would be answered with the status of
    // the failed step, such as 500.
    if (error instanceof RoutineFollowUpError) throw error;
    // A plain code takes its message from the error, while an object brings its own and hides the
    // error's text.
    const { code, message } = typeof failure === 'string' ? { code: failure, message: errorMessage(error) } : failure;
    throw refusal(status, code, message);
  }
}
