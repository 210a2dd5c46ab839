/*
 * Starts upkeep on a clock that nothing here moves on, and looks at what the pass at the start has
 * kept.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import type { ScheduledWork } from '../issues/trouble-reports.ts';
import { startHourlyUpkeep } from './hourly-upkeep.ts';

function monthlyWork(assignee: string): ScheduledWork {
  const issue = { status: 'todo', assignee, when: { kind: 'cron', cron: '0 9 1 * *' } } as ScheduledWork['issue'];
  return { wsId: 'w', issue, nextDueAtMs: null, automationHealth: { state: 'healthy', message: '' } };
}

test('conversations of schedules are kept before any agent starts, also on a computer that is never on for an hour', async () => {
  const kept: string[] = [];
  const keepConversation = (id: string) => {
    // The failing conversation comes first in the schedule, so 'resume-own' is reached only if the
    // error ends neither the loop nor the job.
    if (id === 'resume-root') throw new Error('EPERM');
    kept.push(id);
  };
  const upkeep = startHourlyUpkeep({
    headlessLogsDir: '',
    scheduledWork: async () => [monthlyWork('@resume-root'), monthlyWork('@resume-own')],
    resumeRegistry: { get: (resumeId) => ({ agent: 'claude', agentSessionId: resumeId }) as never },
    adapters: { get: () => ({ keepConversation }) as never },
    webHost: { unused: () => [] },
    sessionRegistry: { findById: () => undefined },
    // Nothing is unused here, so a pause would be a mistake, as would a warning: the failure above
    // stays unlogged.
    pauseSession: () => expect.unreachable(),
    log: { warn: (event) => expect.unreachable(event) },
    clock: manualClock(),
  });
  // Stopping waits for the pass at the start, so `kept` is complete afterwards.
  await upkeep.stop();
  expect(kept).toEqual(['resume-own']);
});
