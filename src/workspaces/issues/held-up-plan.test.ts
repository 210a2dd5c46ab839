/*
 * Stores one run of a plan as the origin of a waiting order, adds later runs, and checks what
 * heldUpPlan says of that order. The order's hash leads through its provenance record to the first
 * run, whose trigger names the Issue file written here. Later runs then decide the answer.
 */
import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import { heldUpPlan } from './held-up-plan.ts';

const DAY = 86_400_000;

// The numbers are days after the first run. A negative one is a run that failed: -7 starts on day
// 7 but ends as failed, so it is not counted.
test.for([
  ['that was not due since', '0 9 * * 1', [], undefined],
  ['that was due twice since', '0 9 * * 1', [7, 14], { title: 'Savings plan', count: 2 }],
  ['whose run since has failed, and is told by itself', '0 9 * * 1', [-7], undefined],
  ['that looks at prices each hour', '0 * * * *', [1], undefined],
] as const)('the waiting order of a plan %s', async ([, cron, days, expected]) => {
  const settings = `title: Savings plan\nwhen: { kind: cron, cron: "${cron}", timezone: UTC }`;
  await using at = await manualAgents({ 'desk/.nerith/issues/plan.md': `---\n${settings}\n---\n\nBuy.` });
  const { headlessTasks, provenanceStore, clock } = at;
  const trigger = { kind: 'issue', fire: 'schedule', workspaceId: 'desk', issueId: 'plan' } as const;
  const run = async (day: number) => {
    const startedAt = clock.now() + Math.abs(day) * DAY;
    const { taskId } = await headlessTasks.create({ resumeId: 'r', wsId: 'desk', agent: 'claude', prompt: 'Buy.', startedAt, trigger });
    await headlessTasks.complete(taskId, day < 0 ? { status: 'failed' } : { status: 'done' });
    return taskId;
  };
  // Day 0 is the run that prepared the order. Only runs that started strictly later count, so days
  // 7 and 14 give 2, not 3.
  const execution = { kind: 'headless', taskId: await run(0) } as const;
  await provenanceStore.append({
    artifact: { kind: 'trade-decision', accountId: 'ibkr', decisionId: 'h' },
    action: 'decided',
    origin: { kind: 'session', workspaceId: 'desk', resumeId: 'r', agent: 'claude', execution },
    at: clock.now(),
  });
  for (const day of days) await run(day);
  const found = await heldUpPlan(at, { accountId: 'ibkr', hash: 'h' });
  expect(found && { title: found.title, count: found.count }).toEqual(expected);
  // No record has this hash, so there is no run to start from.
  expect(await heldUpPlan(at, { accountId: 'ibkr', hash: 'other' })).toBeUndefined();
});
