/*
 * Takes the owner's questions about an Inbox entry or an Issue, passes them to an agent's Session
 * and lists them with their answers. A POST checks its input, works out whom the question is for
 * and ends in `ask`, which responds once the question is dispatched, not once it is answered. The
 * GETs share `list`, which joins questions that still wait with a page of runs and reads each
 * run's reply. Replies of finished turns stay in one map per created router, so that repeated GETs
 * need not read the logs again.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { Hono, type Context } from 'hono';
import { foreignWork } from '../../core/foreign-work.ts';
import { HttpError, readJson, refusal, safeJson } from '../../core/http-error.ts';
import type { InboxStore } from '../../core/inbox-store.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { ConversationAskInput, WorkspaceConversationControl } from '../../workspaces/conversation-control.ts';
import type { ConversationTarget } from '../../workspaces/conversation.ts';
import type { InquirySubject } from '../../workspaces/dispatch-communication.ts';
import { projectTurnProgress } from '../../workspaces/headless/run-progress.ts';
import { headlessLogPaths, type HeadlessTaskRecord, type HeadlessTaskRegistry } from '../../workspaces/headless/task-registry.ts';
import type { TurnReply } from '../../workspaces/headless/turn-reply.ts';
import { inquiryRelations, issueInquiryTarget } from '../../workspaces/issues/issue-inquiry.ts';
import { isAskedAgain, tellIfUnread } from '../../workspaces/service/open-questions.ts';
import type { OwnerWords } from '../../workspaces/sessions/owner-words.ts';
import { resolveInboxOrigin, type CallerRecords } from '../../workspaces/tool-caller.ts';
import { dispatchRefusal } from './dispatch-refusal.ts';
import { validIds } from './session-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

/**
 * Counted after trimming.
 */
const MAX_PROMPT_CHARS = 16_000;
const LIST_LIMIT = 50;
/**
 * How long a POST with `soon=1` waits for its agent before it responds with `waiting`.
 */
const PATIENCE_MS = 3000;
const MAX_KEPT_REPLIES = 200;

interface InquiryRouteService extends CallerRecords, Pick<WorkspaceService, 'issueDetail'> {
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'liveOutput' | 'pageOf'>;
  headlessLogsDir: string;
  conversation: Pick<WorkspaceConversationControl, 'askOnce'>;
  ownerWords: Pick<OwnerWords, 'waiting'>;
  tellOwner: (workspaceId: string, text: string) => Promise<unknown>;
}

/**
 * Taken from the registry's own `list`, so that the filter here changes along with it.
 */
type Filter = NonNullable<Parameters<HeadlessTaskRegistry['list']>[0]>['inquiry'];

/** The owner's questions about reports and Issues. The lists show their answers later. */
export function createInquiryRoutes(service: InquiryRouteService, inboxStore: Pick<InboxStore, 'get'>): Hono {
  const { conversation, headlessTasks } = service;
  /** Replies of finished turns: an open page asks every few seconds, and a turn's output may be long. */
  const replies = new Map<string, TurnReply>();

  // Looks in the cheapest place first: replies already kept, then the output of a live turn, then
  // the log on disk.
  async function replyOf({ taskId, status }: HeadlessTaskRecord): Promise<TurnReply> {
    const known = replies.get(taskId);
    if (known !== undefined) return known;
    const live = headlessTasks.liveOutput(taskId);
    if (live !== undefined) return { assistantText: live.assistantText, progress: projectTurnProgress(live) };
    const { structured } = headlessLogPaths(service.headlessLogsDir, taskId);
    // A log that can't be read costs this one row its text; without the `catch` it would fail the
    // whole page, as `list` awaits all rows together.
    const reply = await foreignWork('readTurnReply', structured).catch((): TurnReply => ({ assistantText: null, progress: undefined }));
    // A running turn may still write more, so keeping its reply would freeze the page at an early
    // state.
    if (status !== 'running') replies.set(taskId, reply);
    forgetOldest(replies, MAX_KEPT_REPLIES);
    return reply;
  }

  const list = async (c: Context, inquiry: Filter) => {
    const { before: last, questions } = c.req.query();
    // `before` is the cursor of the runs alone: the client sends back what it was given to get the
    // next page.
    const { items, before } = headlessTasks.pageOf({ inquiry, isQuestion: questions === '1', before: last, limit: LIST_LIMIT });
    // Waiting questions belong to no page of runs. Put on later pages too, they would show up
    // again each time the owner loads more.
    const isFirstPage = questions === '1' && !last;
    // What waits for its agent, which can take days, has no run yet, and he would write it again if he didn't see it.
    const waiting = isFirstPage ? service.ownerWords.waiting() : [];
    // Laying the filter over the subject must change nothing, which means that the subject has all
    // of the filter's values and may have more. A filter of `kind: 'inbox', entryId: 'a'` fits a
    // subject that also has `issueId: 'gold'`, but none with `entryId: 'b'`. No subject fits
    // nothing. Questions that came from a comment on an Issue are left out.
    const isAboutIt = (subject?: InquirySubject) =>
      isDeepStrictEqual({ ...subject, ...inquiry }, subject) && !(subject?.kind === 'issue' && subject.commentId);
    const unasked = waiting.filter(({ question }) => isAboutIt(question.subject));
    // There is no task yet, so the question's own text serves as the id, as in `waiting: Sell
    // half?`.
    const rows = unasked.map(({ text: question }) => ({
      taskId: `waiting: ${question}`,
      status: 'waiting',
      assistantText: null,
      inquiry: { question },
    }));
    // Waiting words come oldest first and are turned round, to stand newest first above the runs.
    return c.json({ inquiries: [...rows.toReversed(), ...(await Promise.all(items.map(rowOf)))], before });
  };

  // Names the members it passes on, so that the rest of the task record stays on the server. The
  // reply adds the text and the progress.
  async function rowOf(task: HeadlessTaskRecord) {
    const { taskId, resumeId, wsId: workspaceId, agent, status, startedAt, finishedAt, durationMs, error, inquiry } = task;
    const reply = await replyOf(task);
    return {
      taskId,
      resumeId,
      workspaceId,
      agent,
      status,
      startedAt,
      finishedAt,
      durationMs,
      error,
      inquiry,
      ...reply,
    };
  }

  /** With `soon`, what waits for its agent is answered as such. Should no agent get to read it, the owner is told in his Inbox. */
  async function ask(c: Context, workspaceId: string, question: ConversationAskInput) {
    // `askOnce` gives a question that is sent again the outcome of the one under way. The one
    // promise is used both for the race and for the final answer.
    const asked = conversation.askOnce(question);
    // True when 3 s pass first. A dispatch within that time gives false, and a failure is left to
    // `isAskedAgain`: an end by shutdown counts as waiting, since the next runtime asks the
    // question. `ref: false` keeps the timer from holding the process open.
    const isWaiting = () => Promise.race([delay(PATIENCE_MS, true, { ref: false }), asked.then(() => false, isAskedAgain)]);
    if (c.req.query('soon') === '1' && (await isWaiting())) {
      // After this response nobody else awaits `asked`, so a later failure has to be taken up here
      // and told to the owner.
      void tellIfUnread(asked, (failure) => service.tellOwner(workspaceId, failure), question.prompt);
      return c.json({ status: 'waiting' }, 202);
    }
    // Without `soon` this waits as long as the agent takes to be free. With it, `asked` has
    // already settled by now.
    const dispatch = await asked.catch((error: unknown) => {
      throw dispatchRefusal(error, { capacity: 'capacity', unexpected: 'dispatch_failed' });
    });
    // Finding no agent is a normal result and not a thrown error, so it needs its own way to a
    // 409. The resolution goes along to say why.
    if (dispatch.status === 'unavailable') throw new HttpError(409, 'unavailable', { resolution: dispatch.resolution });
    return c.json(dispatch, 202);
  }

  return new Hono()
    .get('/inbox/:id', (c) => list(c, { kind: 'inbox', entryId: c.req.param('id') }))
    .post('/inbox/:id', async (c) => {
      // Checked before the entry is looked up. A body that is not JSON also ends as
      // `invalid_prompt` here, while the Issue route has `invalid_json` for it.
      const question = promptFromRequest(await safeJson(c));
      const entryId = c.req.param('id');
      const entry = await inboxStore.get(entryId);
      if (entry === null) throw refusal(404, 'not_found');
      // An entry without a usable origin leaves both undefined; the target is then the entry
      // itself instead of a Session.
      const { resumeId, issueId } = resolveInboxOrigin(entry, service) ?? {};
      // An origin that names no workspace for its Issue counts as the entry's own. The subject has
      // no place for a workspace, so the id of an Issue from elsewhere would point to the wrong
      // one and is left out.
      const isOwnIssue = (entry.origin?.issueWorkspaceId ?? entry.workspaceId) === entry.workspaceId;
      const target: ConversationTarget = resumeId
        ? { kind: 'resume', resumeId }
        : { kind: 'inbox', inboxEntryId: entryId, workspaceId: entry.workspaceId };
      return ask(c, entry.workspaceId, {
        ...question,
        target,
        subject: { kind: 'inbox', entryId, ...(issueId && isOwnIssue && { issueId }) },
      });
    })
    .get('/issues/:wsId/:id', (c) => list(c, { kind: 'issue', workspaceId: c.req.param('wsId'), issueId: c.req.param('id') }))
    .post('/issues/:wsId/:id', async (c) => {
      const { wsId: workspaceId, id: issueId } = validIds(c.req.param());
      // Only a syntax error means bad JSON. Other failures of reading the body keep their own
      // status.
      const body = await readJson(c).catch((error: unknown) => {
        throw error instanceof SyntaxError ? refusal(400, 'invalid_json') : error;
      });
      const question = promptFromRequest(body);
      const { relation: wanted, runId } = isRecord(body) ? body : {};
      // Yields the known relation rather than the member of the body, which gives it a proper
      // type. `friend` finds nothing and is refused.
      const relation = inquiryRelations.find((known) => known === wanted);
      if (relation === undefined) throw refusal(400, 'invalid_relation', 'relation must be creator, owner, or run');
      const detail = await service.issueDetail(workspaceId, issueId, { isBrief: true });
      if (detail === undefined) throw refusal(404, 'not_found');
      // `runId` goes in for the relation `run` alone. A value that is no string is not converted,
      // and ends as `run_not_found`.
      const about = { workspaceId, issueId, relation, ...(relation === 'run' && { runId: typeof runId === 'string' ? runId : '' }) };
      // Returns a target or one of two error codes, which the next lines turn into refusals before
      // anything is asked.
      const target = issueInquiryTarget(detail, about, headlessTasks);
      if (target === 'run_not_found') throw refusal(404, target);
      if (target === 'no_stable_owner') throw refusal(409, target, 'this Issue recruits a new Session for every run');
      return ask(c, workspaceId, { ...question, target, subject: { kind: 'issue', ...about } });
    });
}

/**
 * A body that is no object is treated like one without a prompt. `reconstruct` needs a real
 * `true`; the text `"true"` counts as false.
 */
function promptFromRequest(body: unknown): Pick<ConversationAskInput, 'prompt' | 'reconstruct'> {
  const { prompt, reconstruct } = isRecord(body) ? body : {};
  const text = typeof prompt === 'string' ? prompt.trim() : '';
  if (text === '' || text.length > MAX_PROMPT_CHARS) {
    throw refusal(400, 'invalid_prompt', `prompt must be 1-${MAX_PROMPT_CHARS} characters`);
  }
  return { prompt: text, reconstruct: reconstruct === true };
}
