import { endedWell } from '../workspaces/headless/run-failure.ts';
import { isStoppedByOwner } from '../workspaces/issues/issue-runs.ts';
import { isScheduledRun, type HeadlessTaskRecord, type HeadlessTaskRegistry } from '../workspaces/headless/task-registry.ts';

/**
 * The failed runs of Issues since then, the newest first, each with the later one that somebody has asked for and that succeeded. None that the
 * owner has stopped: an agent that makes up for failures would make the purchase after all.
 */
export function failedIssueRuns(tasks: Pick<HeadlessTaskRegistry, 'each'>, since: number) {
  const failed = (['failed', 'interrupted'] as const).flatMap((status) => runsSince(tasks.each({ status }), since));
  const runsOfIssues = new Map<string, HeadlessTaskRecord[]>();
  return failed
    .filter((run) => !isStoppedByOwner(run))
    .toSorted((a, b) => b.startedAt - a.startedAt)
    .flatMap((run) => {
      if (run.trigger === undefined) return [];
      const { workspaceId, issueId } = run.trigger;
      const key = `${workspaceId}/${issueId}`;
      const runs = runsOfIssues.get(key) ?? runsSince(tasks.each({ issue: { workspaceId, issueId } }), since);
      runsOfIssues.set(key, runs);
      const place = runs.findIndex(({ taskId }) => taskId === run.taskId);
      const goodRun = runs.slice(0, place).findLast((one) => endedWell(one) && !isScheduledRun(one));
      return [{ run, madeGoodBy: goodRun?.taskId }];
    });
}

/** Of a list with the newest first. */
function runsSince(newestFirst: Iterable<HeadlessTaskRecord>, since: number): HeadlessTaskRecord[] {
  const runs: HeadlessTaskRecord[] = [];
  for (const run of newestFirst) {
    if (run.startedAt < since) break;
    runs.push(run);
  }
  return runs;
}
