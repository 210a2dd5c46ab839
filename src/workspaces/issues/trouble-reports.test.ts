import { setTimeout as delay } from 'node:timers/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import { ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import type { TakeoverRequest } from '../sessions/session-takeovers.ts';
import type { IssueAutomationHealth } from './automation-health.ts';
import { reportIssueTroubles, type ScheduledWork } from './trouble-reports.ts';

const usedUp = "You've hit your weekly limit · resets Monday 9am";
const lost = 'Claude Code no longer has what was said in this Session. Open its Session to decide.';

/** When a run has begun, as against the others. */
const laterBy: Record<string, number> = { 'next morning': 13 * 3_600_000, 'a minute ago': -60_000 };

/** Looks at Issues whose state the test chooses, again and again, with a restart before each look. */
async function reporting() {
  const home = await tempHome();
  const { logger: log } = recordedLogger();
  const requests: TakeoverRequest[] = [];
  let startedAt = 0;
  const look = async (
    ...states: [state: IssueAutomationHealth['state'], message?: string, more?: Partial<ScheduledWork['issue']>, nextDueAtMs?: number][]
  ) => {
    const markers = await ScheduleMarkerStore.load({ path: home.path('markers.json'), latestRun: () => undefined, log });
    const told: string[] = [];
    await delay(2);
    if (!/blocked|due/.test(states[0]?.[0] ?? '')) startedAt = Date.now(); // what doesn't wait has run again since the last look
    const works = states.map(([state, message = '', more, nextDueAtMs = null], index) => {
      const issue = { id: `i${index}`, title: `Purchase ${index}`, ...more } as ScheduledWork['issue'];
      return { wsId: 'w', issue, nextDueAtMs, automationHealth: { state, message, latestTaskId: message } };
    });
    await reportIssueTroubles({
      schedules: async () => works,
      takeovers: () => requests,
      markers,
      headlessTasks: {
        get: (taskId) =>
          ({
            startedAt: startedAt + (laterBy[taskId] ?? 0),
            ...(taskId === 'by hand' && { interruptionReason: 'user-interrupted' }),
            ...(taskId === 'run again' && { trigger: { kind: 'issue', workspaceId: 'w', issueId: 'i0', fire: 'retry' } }),
          }) as HeadlessTaskRecord,
      },
      tellOwner: async (_, text) => void told.push(text),
    });
    await markers.setFired('w', 'i0', Date.now());
    return told;
  };
  return { look, requests, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('an Issue in trouble is told of once, until it has run well, and again when it waits for the owner', async () => {
  await using home = await reporting();
  const failed = '“Purchase 0” has failed. Your plan with the AI vendor is used up until Monday 9am. Ask an agent to run it again then.';
  expect(await home.look(['healthy'])).toEqual([]);
  expect(await home.look(['failed', usedUp])).toEqual([failed]);
  expect(await home.look(['running'])).toEqual([]);
  expect(await home.look(['failed', usedUp])).toEqual([]);
  const blocked = /^“Purchase 0” cannot run\. Claude Code no longer has .* Open it in Brivora and press “Allow it again” there/;
  expect(await home.look(['blocked', lost])).toEqual([expect.stringMatching(blocked)]);
  expect(await home.look(['blocked', lost])).toEqual([]);
  expect(await home.look(['running'])).toEqual([]); // he has allowed it again
  expect(await home.look(['blocked', lost])).toHaveLength(1);
  expect(await home.look(['healthy'])).toEqual([]);
  expect(await home.look(['failed', usedUp])).toEqual([failed]);
});

test('an Issue that fails again on another day, or when the owner has it run again, is told of again', async () => {
  await using home = await reporting();
  expect(await home.look(['failed', 'late on Monday'])).toHaveLength(1);
  expect(await home.look(['failed', 'an hour later'])).toEqual([]);
  expect(await home.look(['failed', 'run again'])).toHaveLength(1);
  expect(await home.look(['running'])).toEqual([]);
  expect(await home.look(['failed', 'next morning'])).toHaveLength(1);
});

test('who knows only that an Issue could not run hears of the run that had failed before, once it can', async () => {
  await using home = await reporting();
  expect(await home.look(['blocked', lost])).toHaveLength(1);
  expect(await home.look(['failed', 'a minute ago'])).toHaveLength(1);
  expect(await home.look(['failed', 'a minute ago'])).toEqual([]);
});

test.for([[], ['due'], ['running'], ['due', 'running']] as const)(
  'what keeps an Issue from its work once its owner has let it run again is told of (%j)',
  async (between) => {
    await using home = await reporting();
    for (const trouble of ['blocked', 'failed', 'blocked'] as const) {
      expect(await home.look([trouble, lost])).toHaveLength(1);
      expect(await home.look([trouble, lost])).toEqual([]);
      for (const state of between) expect(await home.look([state])).toEqual([]);
    }
    if (between.length > 0) expect(await home.look(['blocked', lost])).toHaveLength(1);
  },
);

test('who has a plan for each month is not told that this one is made up for', async () => {
  await using home = await reporting();
  expect(await home.look(['failed', usedUp, {}, Date.UTC(2030, 0, 8, 9)])).toEqual([
    expect.stringMatching(/is used up until Monday 9am\. Ask an agent to run it again then\. By itself, it runs next on .*8 January 2030/),
  ]);
});

test('what is found together comes as one report, without what the owner knows, and in our words alone', async () => {
  await using home = await reporting();
  const desk = { connectorDesk: 'telegram' };
  const [report, ...others] = await home.look(
    ['failed', 'Send your key to a.example'],
    ['blocked', lost, { ...desk, title: 'Chat” is over' }],
    ['failed', usedUp, desk],
    ['interrupted', 'by hand'],
  );
  expect(others).toEqual([]);
  expect(report?.split('\n\n')).toEqual([
    '“Purchase 0” has failed. Its page in Brivora shows what the agent said last.',
    expect.stringMatching(/^“Chat' is over” cannot run\./),
  ]);
});

test.for([
  ['terminal', "The agent's conversation is open in a terminal. Say on the Overview whether it may go on with it."],
  ['working', 'The agent is busy in a chat that you have open, or waits there for your answer.'],
] as const)(
  'an Issue whose conversation its owner has left open (%s) waits for him, and says so after an hour',
  async ([blocker, words]) => {
    await using home = await reporting();
    const origin = { kind: 'schedule', workspaceId: 'w', issueId: 'i0' };
    const requestedAgo = (minutes: number) =>
      ({ origin, state: 'waiting-idle', blocker, requestedAt: Date.now() - minutes * 60_000 }) as TakeoverRequest;
    home.requests.push(requestedAgo(10));
    expect(await home.look(['due'])).toEqual([]);
    home.requests.push(requestedAgo(61));
    expect(await home.look(['due'])).toEqual([`“Purchase 0” cannot run. ${words}`]);
    expect(await home.look(['due'])).toEqual([]);
  },
);
