import { rename, writeFile } from 'node:fs/promises';
import { plainWords } from '@corvask/base/plain-words.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createInboxStore } from '#src/core/inbox-store.ts';
import { headlessService } from '#test/headless-service.ts';
import { ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import { ScheduleScanner } from '../schedule/schedule-scanner.ts';
import { createAgentDetection } from './agent-availability.ts';
import { createIssueHooks, createIssueRuns } from './issue-hooks.ts';
import { createIssueViews } from './issue-views.ts';

const every4h = 'when: { kind: every, every: 4h }';
const issue = (settings: string, what = 'echo session: n-1') => `---\n${settings}\n---\n\n${what}\n`;

async function openViews(files: Record<string, string | object>) {
  const home = await tempHome({ 'lab/README.md': '', 'desk/README.md': '', ...files });
  const service = await headlessService(home.root);
  const { log, registry, adapters } = service;
  const markers = await ScheduleMarkerStore.load({ path: home.path('state/markers.json'), latestRun: () => undefined, log });
  const scanner = new ScheduleScanner({ registry, markers, log, tellOwner: () => undefined, ...createIssueHooks(service) });
  const inboxStore = await createInboxStore({ home: home.root, log });
  const detection = createAgentDetection({
    adapters,
    env: { BRIVORA_ONBOARDING_TEST: '1', BRIVORA_AGENT_RUNTIME_INSTALLS: 'only:claude' },
  });
  return Object.assign(createIssueViews({ ...service, markers, detection, inboxStore }), {
    home,
    service,
    scanner,
    inboxStore,
    runs: createIssueRuns({ ...service, scanner, tellOwner: async () => undefined }),
    async [Symbol.asyncDispose]() {
      await service.dispatches.waitUntilSettled();
      await home[Symbol.asyncDispose]();
    },
  });
}

test('an Issue is found by its name whichever form its umlauts have on the disk', async () => {
  await using views = await openViews({ [`desk/.nerith/issues/${'täglich'.normalize('NFD')}.md`]: issue('title: Gold') });
  expect(await views.resolveIssuesByName('Täglich')).toMatchObject([{ wsId: 'desk', title: 'Gold' }]);
});

test('the board shows the Issues of all workspaces, and whether their schedules will run', async () => {
  await using views = await openViews({
    'desk/.nerith/issues/chat.md': issue(`title: Chat\nconnectorDesk: telegram\n${every4h}`),
    'desk/.nerith/issues/half.md': '---',
    'desk/.nerith/issues/other.md': issue(`title: Other\nagent: pi\n${every4h}`),
    'desk/.nerith/issues/plain.md': issue('title: " Plain "'),
    'desk/.nerith/issues/typo.md': issue(`title: Typo\nagent: claude-code\n${every4h}`), // which claude does
    'desk/.nerith/issues/week.md': issue(`title: Week\n${every4h}`),
    'desk/.nerith/settings.json': 'no settings', // the agent of its Issues is unknown then
    'lab/.nerith/issues/plain.md': issue(`title: plain\nassignee: "@resume-gone"\n${every4h}`),
  });
  const { workspaces, duplicateNames } = await views.issuesSnapshot();
  const rows = workspaces.flatMap(({ wsId, issues }) =>
    issues.map((row) => [wsId, row.id, row.automationHealth?.state, row.agentName, row.nameCollision]),
  );
  expect(rows).toEqual([
    ['desk', 'other', 'blocked', 'pi', undefined],
    ['desk', 'plain', undefined, undefined, true],
    ['desk', 'typo', 'due', 'claude', undefined],
    ['desk', 'week', 'due', undefined, undefined],
    ['lab', 'plain', 'blocked', undefined, true],
  ]);
  expect(workspaces.map(({ unread }) => unread?.map(({ id }) => id))).toEqual([['half'], undefined]);
  expect(duplicateNames).toEqual(['Plain']);
  expect(await views.resolveIssuesByName(' PLAIN ')).toEqual([
    { wsId: 'desk', wsTag: 'desk', id: 'plain', title: ' Plain ' },
    { wsId: 'lab', wsTag: 'lab', id: 'plain', title: 'plain' },
  ]);
  expect(await views.resolveIssuesByName(' ')).toEqual([]);
});

test('a second desk of a chat, which never runs, is no work that could be in trouble', async () => {
  const desk = issue(`title: Chat\nconnectorDesk: telegram\nassignee: "@resume-gone"\n${every4h}`);
  await using views = await openViews({ 'desk/.nerith/issues/chat.md': desk, 'lab/.nerith/issues/chat.md': desk });
  expect(await views.scheduledWork()).toMatchObject([{ wsId: 'desk', automationHealth: { state: 'blocked' } }]);
});

test('a schedule that a damaged file has ended is in trouble, and one that was over is not', async () => {
  const yearly = 'when: { kind: cron, cron: 0 9 1 1 * }';
  await using views = await openViews({
    'desk/.nerith/issues/exit-at-stop.md': issue(`title: T\n${yearly}`),
    'desk/.nerith/issues/done.md': issue(`title: T\nstatus: done\n${yearly}`),
    'desk/.nerith/issues/never-read.md': '---',
  });
  await views.scanner.scan();
  for (const id of ['exit-at-stop', 'done'])
    await writeFile(views.home.path(`desk/.nerith/issues/${id}.md`), issue('title: T\nwhen: { kind: cron, cron: */5 * * * * }'));
  const [trouble, ...others] = await views.scheduledWork();
  expect(trouble).toMatchObject({ issue: { title: 'Exit At Stop' }, automationHealth: { state: 'blocked' } });
  expect(plainWords(trouble!.automationHealth.message)).toBe('Its file is damaged. Ask an agent in Chat to repair this Issue.');
  expect(others).toEqual([]);
});

test('nobody is asked for a new time of a purchase that was made once, though its Issue could not be marked as done', async () => {
  const issues = '.nerith/issues';
  const settings = `title: T\nwhen: { kind: at, at: ${new Date(Date.now() - 1000).toISOString()} }`;
  await using views = await openViews({ [`desk/${issues}/buy.md`]: issue(settings, `mv ${issues}/buy.md ${issues}/bought.md; echo Done`) });
  await views.scanner.scan();
  await views.service.dispatches.waitUntilSettled();
  await rename(views.home.path(`desk/${issues}/bought.md`), views.home.path(`desk/${issues}/buy.md`));
  const [{ automationHealth: health } = expect.fail()] = await views.scheduledWork();
  expect(plainWords(health.message)).toMatch(/^It was to run once, and has done so, or may have\. /);
});

test.for([1, 72])(
  'a purchase of %i hours ago may have been made after the backup that was put back, and isn’t called missed',
  async (hours) => {
    await using views = await openViews({
      'state/markers.json': { version: 2, savedAt: Date.now() - 86_400_000, markers: {} },
      'desk/.nerith/issues/buy.md': issue(`title: T\nwhen: { kind: at, at: ${new Date(Date.now() - hours * 3_600_000).toISOString()} }`),
    });
    await views.scanner.scan();
    const [{ automationHealth: health } = expect.fail()] = await views.scheduledWork();
    expect(plainWords(health.message)).toMatch(/^It was to run once, and has done so, or may have\. /);
  },
);

test('schedules that stand still since their workspace is away are in trouble', async () => {
  await using views = await openViews({
    'desk/.nerith/issues/purchase.md': issue('title: T\nwhen: { kind: cron, cron: 0 9 1 1 * }'),
    'desk/.nerith/issues/done.md': issue(`title: T\nstatus: done\n${every4h}`),
  });
  await views.scanner.scan();
  await rename(views.home.path('desk'), views.home.path('drive'));
  for (let scans = 0; scans < 3; scans += 1) await views.scanner.scan();
  const troubles = (await views.scheduledWork()).map(({ issue: { title }, automationHealth }) => [
    title,
    plainWords(automationHealth.message),
  ]);
  expect(troubles).toEqual([['Purchase', 'Its workspace can’t be read, as when its drive is away.']]);
  await rename(views.home.path('drive'), views.home.path('desk'));
  expect(await views.scheduledWork()).toMatchObject([{ issue: { id: 'done' } }, { automationHealth: { state: 'not_started' } }]);
});

test('the next run of an Issue whose schedule was just changed, or that was just switched on, is none that has passed', async () => {
  const when = { kind: 'cron', cron: '0 * * * *' };
  const marker = { fired: Date.now() - 86_400_000, schedule: JSON.stringify(when) };
  const farMonth = ((new Date().getMonth() + 6) % 12) + 1;
  const changed = { ...marker, schedule: JSON.stringify({ ...when, cron: `0 9 1 ${farMonth} *` }) }; // it was not due by that either
  await using views = await openViews({
    'state/markers.json': { markers: { 'desk due': marker, 'desk moved': changed, 'desk on': { ...marker, isClosed: true } } },
    ...Object.fromEntries(
      ['due', 'moved', 'on'].map((id) => [`desk/.nerith/issues/${id}.md`, issue(`title: T\nwhen: ${JSON.stringify(when)}`)]),
    ),
  });
  const [board] = (await views.issuesSnapshot()).workspaces;
  expect(board?.issues.map(({ id, automationHealth }) => [id, automationHealth?.state])).toEqual([
    ['due', 'due'],
    ['moved', 'not_started'],
    ['on', 'not_started'],
  ]);
});

test('an Issue waits for its owner no longer than he has stopped its conversation for', async () => {
  await using views = await openViews({
    'desk/.nerith/issues/a.md': issue(`title: T\nassignee: "@new-then-resume"\n${every4h}`, 'exit 1'),
  });
  const { service, runs } = views;
  const { taskId } = await runs.runNow('desk', 'a');
  await service.dispatches.waitUntilSettled();
  await service.executions.admission.addCooldown(service.headlessTasks.get(taskId)!.resumeId, 'e', { kind: 'user', entry: 'headless-api' });
  expect(await views.scheduledWork()).toMatchObject([{ automationHealth: { state: 'failed' } }]);
});

const statusesOf = (rows: { wsId: string; status: string }[]) => rows.map(({ wsId, status }) => `${wsId} ${status}`);

test('a workspace whose Issues cannot be listed is told, one without Issues is empty', async () => {
  await using views = await openViews({ 'desk/.nerith/issues': 'no directory' });
  expect(statusesOf((await views.issuesSnapshot()).workspaces)).toEqual(['desk invalid', 'lab ok']);
  expect(statusesOf((await views.scheduleSnapshot()).workspaces)).toEqual(['desk invalid', 'lab absent']);
  expect(await views.issueDetail('desk', 'a')).toBeUndefined();
});

test('an Issue is shown with its runs, its Session, its reports and who changed it', async () => {
  await using views = await openViews({ 'desk/.nerith/issues/a.md': issue(`title: T\n${every4h}`, 'exit 1') });
  const { runs, service, inboxStore, home } = views;
  expect(await views.issueDetail('desk', 'a')).toMatchObject({ runs: [], issue: { automationHealth: { state: 'due' } } });
  const { taskId } = await runs.runNow('desk', 'a');
  await service.dispatches.waitUntilSettled();
  await writeFile(home.path('desk/.nerith/issues/a.md'), issue(`title: T\nassignee: "@human"`));
  const { resumeId } = service.headlessTasks.get(taskId)!;
  await inboxStore.append({
    workspaceId: 'desk',
    workspaceLabel: 'desk',
    body: 'Done',
    origin: { kind: 'headless', runId: taskId, issueId: 'a' },
  });
  await inboxStore.append({ workspaceId: 'lab', workspaceLabel: 'lab', body: 'Other', origin: { kind: 'headless', issueId: 'a' } });
  expect(await views.issueDetail('desk', 'a')).toMatchObject({
    issue: { assignee: '@human', what: 'echo session: n-1' },
    runs: [{ taskId, failure: { kind: 'process_exit' }, resumable: false }],
    inboxReports: [{ body: 'Done', origin: { resumeId } }],
    provenance: [{ action: 'updated', origin: { kind: 'unknown', reason: 'direct-file-edit' } }],
    activity: [{ kind: 'change' }],
  });
  expect(await views.issueDetail('desk', 'none')).toBeUndefined();
});
