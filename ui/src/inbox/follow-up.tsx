import { useState } from 'preact/hooks';
import type { InboxEntry } from '../../../src/core/inbox-store.ts';
import type { RoutineDecisionInput } from '../../../src/workspaces/office/follow-up-store.ts';
import { Action, Submit, useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { ApiError } from '../api.ts';
import { Button } from '../button.tsx';
import { formHandler } from '../form-handler.ts';
import { moment } from '../format.ts';
import { allIssues, issueHref, useIssues } from '../issues/issue-queries.ts';
import { enteredText } from '../schema-fields.tsx';
import { keepForLater, decideFollowUp, decisionWords, useFollowUps } from './follow-ups.ts';

/** Of a report that scheduled work has brought: the owner keeps it until he has judged whether the work goes on as planned. */
export function KeepForLater({ entry: { id, origin } }: { entry: InboxEntry }) {
  const { data: board } = useIssues();
  const { data } = useFollowUps();
  if (data === undefined || board === undefined || origin?.kind !== 'headless') return null;
  const isKnown = [...data.followUps, ...data.decisions].some(({ inboxEntryId }) => inboxEntryId === id);
  const issue = allIssues(board).find((one) => one.wsId === origin.issueWorkspaceId && one.id === origin.issueId);
  if (isKnown || issue?.when === undefined) return null;
  return (
    <Action run={() => keepForLater(id)} refresh={['follow-ups', 'inbox']}>
      Come back to it
    </Action>
  );
}

/** What the owner has decided about a report, or still has to. */
export function FollowUp({ id }: { id: string }) {
  const { data } = useFollowUps();
  const [isChanging, setChanging] = useState(false);
  const decision = data?.decisions.find(({ inboxEntryId }) => inboxEntryId === id);
  const followUp = data?.followUps.find(({ inboxEntryId }) => inboxEntryId === id);
  const judge = useAction(async (input: RoutineDecisionInput) => followUp && decideFollowUp(followUp, input), ['follow-ups']);
  const report = decision ?? followUp;
  if (report === undefined) return null;
  const issue = <a href={issueHref(report.issueWorkspaceId, report.issueId)}>Open the Issue</a>;
  if (decision) {
    return (
      <p class="judged">
        <b>{decisionWords(decision)}</b>{' '}
        <span class="small quiet">
          You decided {moment(decision.decidedAt)} · {issue}
        </span>
      </p>
    );
  }
  const { error } = judge;
  const cannotBeJudged =
    error instanceof ApiError && (error.status === 404 || error.answer['error'] === 'routine_follow_up_evidence_unavailable');
  return (
    <section class="card waits" aria-labelledby="judge">
      <h2 id="judge">Does the plan still stand?</h2>
      {cannotBeJudged ? (
        <p role="alert">The report or the schedule behind it is gone, so there is nothing left to judge.</p>
      ) : (
        <>
          <p class="quiet">You wanted to come back to this report. {issue}</p>
          <Problem error={error} />
        </>
      )}
      {isChanging && !cannotBeJudged ? (
        <form onSubmit={formHandler((form) => judge.mutate({ outcome: 'revise-plan', note: enteredText(form, 'note') }))}>
          <label>
            What has to change?
            <textarea name="note" rows={2} required maxLength={280} />
          </label>
          <Submit of={{ ...judge, error: null }} cancel={() => setChanging(false)}>
            Keep it
          </Submit>
        </form>
      ) : (
        <footer>
          {cannotBeJudged ? (
            <Button class="main" onClick={() => judge.mutate({ outcome: 'evidence-unavailable' })}>
              Put it away
            </Button>
          ) : (
            <>
              <Button onClick={() => setChanging(true)}>It has to change</Button>
              <Button class="main" disabled={judge.isPending} onClick={() => judge.mutate({ outcome: 'maintain-plan' })}>
                The plan stands
              </Button>
            </>
          )}
        </footer>
      )}
    </section>
  );
}
