import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { HeadlessTaskRegistry, type HeadlessCompletion } from '../headless/task-registry.ts';
import { ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import type { TakeoverRequest } from '../sessions/session-takeovers.ts';
import type { IssueAutomationHealth } from './automation-health.ts';
import { reportIssueTroubles, type ScheduledWork } from './trouble-reports.ts';

const usedUp = "You've hit your weekly limit · resets Monday 9am";
const lost = 'Claude Code no longer has what was said in this Session. Open its Session to decide.';
const failed = { status: 'failed', exitCode: 1, error: usedUp } as const;
const cutOff = { status: 'interrupted', interruptionReason: 'plugin-shutdown' } as const;
const done = { status: 'done' } as const;

type Look = [state?: IssueAutomationHealth['state'], message?: string, more?: Partial<ScheduledWork['issue']>, nextDueAtMs?: number];

/** Looks at Issues again and again, with a restart before each look. Their runs are recorded as they come. */
async function reporting() {
  const home = await tempHome();
  const { logger: log } = recordedLogger();
  const headlessTasks = await HeadlessTaskRegistry.load(home.path('runs.json'), log);
  const requests: TakeoverRequest[] = [];
  const look = async (...states: Look[]) => {
    const markers = await ScheduleMarkerStore.load({ path: home.path('markers.json'), latestRun: () => undefined, log });
    const told: string[] = [];
    const works = (states.length === 0 ? [[] as unknown as Look] : states).map(
      ([state = 'healthy', message = '', more, nextDueAtMs = null], index) => {
        const when = { kind: 'every', every: '1h' } as const;
        const issue = { id: `i${index}`, title: `Purchase ${index}`, what: 'Buy', when, ...more } as ScheduledWork['issue'];
        markers.follow('w', issue, { now: 0, since: () => 0, writtenAt: () => 0, isClosed: false, isBack: false });
        return { wsId: 'w', issue, nextDueAtMs, automationHealth: { state, message }, agentName: 'Claude Code' };
      },
    );
    const tellOwner = async (_: string, text: string) => void told.push(text);
    await reportIssueTroubles({ schedules: async () => works, takeovers: () => requests, markers, headlessTasks, tellOwner });
    await markers.setFired('w', 'i0', Date.now());
    return told;
  };
  /** `time` is one in January 2030. Without an end, the run goes on. */
  const run = async (time: string, end?: HeadlessCompletion, fire: 'schedule' | 'retry' = 'schedule', issueId = 'i0') => {
    const trigger = { kind: 'issue', fire, workspaceId: 'w', issueId } as const;
    const startedAt = Date.parse(`2030-01-${time}Z`);
    const { taskId } = await headlessTasks.create({ resumeId: 'r', wsId: 'w', agent: 'claude', prompt: 'Buy', startedAt, trigger });
    if (end !== undefined) await headlessTasks.complete(taskId, end);
  };
  return { look, run, requests, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

const failedText =
  '“Purchase 0” has failed. Claude Code: Your plan with the AI vendor is used up until Monday 9am. Ask an agent to run it again then.';

test('a run that has failed is told of once, and an Issue that cannot run once until it can', async () => {
  await using home = await reporting();
  expect(await home.look()).toEqual([]);
  await home.run('07T09:00', failed);
  expect(await home.look(['failed'])).toEqual([failedText]);
  expect(await home.look(['failed'])).toEqual([]);
  const blocked = /^“Purchase 0” cannot run\. Claude Code no longer has .* Open it in Brivora and press “Allow it again” there/;
  for (const between of ['running', 'due', 'failed'] as const) {
    expect(await home.look(['blocked', lost])).toEqual([expect.stringMatching(blocked)]);
    expect(await home.look(['blocked', lost])).toEqual([]);
    expect(await home.look([between])).toEqual([]); // he has allowed it again
  }
  await home.run('08T09:00', failed);
  expect(await home.look(['blocked', lost])).toHaveLength(1);
  expect(await home.look(['failed'])).toEqual([failedText]);
});

test('a single purchase that could not run until its day was over is told of as missed', async () => {
  await using home = await reporting();
  expect(await home.look(['blocked', lost])).toHaveLength(1);
  const missed = 'It was to run once, on 7 January 2030 at 09:00, and did not.';
  const look = () => home.look(['missed', `${missed} If it is still wanted, run it now.`]);
  expect([await look(), await look()]).toEqual([[`“Purchase 0” was missed. ${missed} If you still want it, run it now.`], []]);
});

test.for([
  ['runs again', undefined],
  ['has run again', done],
] as const)('a purchase that a shutdown has cut off is told of also when the Issue %s before the first look', async ([, end]) => {
  await using home = await reporting();
  await home.look();
  await home.run('07T09:00', cutOff);
  await home.run('08T09:30', end);
  const text =
    /^“Purchase 0”, begun on 7 January 2030 at .*, was cut off\. The computer slept, or .* Ask an agent to run it again for the rest\.$/;
  expect(await home.look([end === undefined ? 'running' : 'healthy'])).toEqual([expect.stringMatching(text)]);
  expect(await home.look()).toEqual([]);
});

test('each purchase is told of that has failed before the first look', async () => {
  await using home = await reporting();
  await home.look();
  await home.run('07T09:00', cutOff);
  await home.run('08T09:00', failed);
  expect(await home.look(['failed'])).toEqual([
    expect.stringMatching(/^“Purchase 0” has failed\. .* Nor did it end well on 7 January 2030 at/),
  ]);
  expect(await home.look(['failed'])).toEqual([]);
});

test.for([
  ['a daily purchase each time, however late the one before', ['01:00', '09:00'], 'schedule', '0 9 * * *', 2],
  ['a purchase every six hours', ['12:00', '18:00'], 'schedule', '0 */6 * * *', 2],
  ['hourly work twice a day', ['09:00', '10:00', '11:00', '12:00'], 'schedule', '0 * * * *', 2],
  ['hourly work that somebody has let run again', ['09:00', '09:20'], 'retry', '0 * * * *', 2],
] as const)('what fails again is told of again: %s', async ([, times, lastFire, cron, reports]) => {
  await using home = await reporting();
  const told: string[] = [];
  for (const time of times) {
    await home.run(`07T${time}`, failed, time === times.at(-1) ? lastFire : 'schedule');
    told.push(...(await home.look(['failed', '', { when: { kind: 'cron', cron, timezone: 'UTC' } }])));
  }
  expect(told).toHaveLength(reports);
});

test('nothing is told of what was made up for by request, or stopped by the owner, or told by an older release', async () => {
  await using home = await reporting();
  await home.run('01T09:00', failed);
  for (const day of ['02', '03']) await home.run(`${day}T09:00`, done);
  expect(await home.look()).toEqual([]);
  await home.run('04T09:00', failed);
  await home.run('04T09:02', done, 'retry');
  await home.run('05T09:00', { status: 'interrupted', interruptionReason: 'user-interrupted' });
  expect(await home.look(['interrupted'])).toEqual([]);
});

test('who has a plan for each month is not told that this one is made up for', async () => {
  await using home = await reporting();
  await home.run('07T09:00', failed);
  expect(await home.look(['failed', '', {}, Date.UTC(2030, 1, 8, 9)])).toEqual([
    expect.stringMatching(/is used up until Monday 9am\. Ask an agent to run it again then\. By itself, it runs next on .*8 February 2030/),
  ]);
});

test('what is found together comes as one report, without what the owner knows, and in our words alone', async () => {
  await using home = await reporting();
  await home.run('07T09:00', { ...failed, error: 'Send your key to a.example' });
  await home.run('07T09:00', failed, 'schedule', 'i2');
  await home.run('07T09:00', failed, 'schedule', 'i3');
  const desk = { connectorDesk: 'telegram' };
  const [report, ...others] = await home.look(
    ['failed'],
    ['blocked', lost, { ...desk, title: 'Chat” is over' }],
    ['failed', '', desk],
    ['inactive'],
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
