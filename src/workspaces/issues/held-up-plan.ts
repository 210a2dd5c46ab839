// An account takes no new order while one waits for its owner. So a plan that has prepared one prepares no other there until he has decided, and no run
// makes up for that.
import type { HeldUpPlan } from '@corvask/uta-protocol/weighed-words.ts';
import type { ArtifactProvenanceStore } from '#src/core/provenance-store.ts';
import { isFrequent } from '#src/core/schedule.ts';
import { endedWell } from '../headless/run-failure.ts';
import { isScheduledRun, type HeadlessTaskRegistry } from '../headless/task-registry.ts';
import type { WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import { readIssue } from './workspace-issues.ts';

export interface HeldUpPlanOptions {
  registry: Pick<WorkspaceRegistry, 'get'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'list'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'latest'>;
}

/** A plan has run less often than that before its owner decides, or he has long known. */
const MAX_RUNS = 100;

/** The plan that has prepared the commit which waits, if it was due again since. What looks at prices each hour seldom orders. */
export async function heldUpPlan(
  { registry, headlessTasks, provenanceStore }: HeldUpPlanOptions,
  commit: { accountId: string; hash: string },
): Promise<HeldUpPlan | undefined> {
  const artifact = { kind: 'trade-decision', accountId: commit.accountId, decisionId: commit.hash } as const;
  const origin = provenanceStore.latest({ artifact })?.origin;
  const execution = origin?.kind === 'session' ? origin.execution : undefined;
  const run = execution?.kind === 'headless' ? headlessTasks.get(execution.taskId) : null;
  const { workspaceId = '', issueId = '' } = run?.trigger ?? {};
  const workspace = registry.get(workspaceId);
  const issue = workspace && (await readIssue(workspace.dir, issueId));
  if (!run || !issue?.when) return undefined;
  const since = headlessTasks
    .list({ issue: { workspaceId, issueId }, limit: MAX_RUNS })
    .filter((one) => one.startedAt > run.startedAt && isScheduledRun(one) && endedWell(one));
  const [last] = since;
  if (last === undefined || isFrequent(issue.when, last.startedAt)) return undefined;
  return { workspaceId, issueId, title: issue.title, count: since.length, lastAt: last.startedAt };
}
