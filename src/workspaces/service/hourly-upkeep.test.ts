import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import type { ScheduledWork } from '../issues/trouble-reports.ts';
import { startHourlyUpkeep } from './hourly-upkeep.ts';

test('conversations of schedules are kept before any agent starts, also on a computer that is never on for an hour', async () => {
  const kept: string[] = [];
  const issue = { status: 'todo', assignee: '@a', when: { kind: 'cron', cron: '0 9 1 * *' } } as ScheduledWork['issue'];
  const upkeep = startHourlyUpkeep({
    headlessLogsDir: '',
    scheduledWork: async () => [{ wsId: 'w', issue, nextDueAtMs: null, automationHealth: { state: 'healthy', message: '' } }],
    resumeRegistry: { get: () => ({ agent: 'claude', agentSessionId: 'c-1' }) as never },
    adapters: { get: () => ({ keepConversation: (id: string) => kept.push(id) }) as never },
    webHost: { unused: () => [] },
    sessionRegistry: { findById: () => undefined },
    pauseSession: () => expect.unreachable(),
    log: { warn: (event) => expect.unreachable(event) },
    clock: manualClock(),
  });
  await upkeep.stop();
  expect(kept).toEqual(['c-1']);
});
