import { execFileSync } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { createInboxStore } from '#src/core/inbox-store.ts';
import { recordedLogger } from '../recorded-logger.ts';
import { tradingDesk } from '../trading-desk.ts';
import { browserTest, faultsOf, openBrowser, openInterface, pictured } from './owner-browser.ts';

const [wsId, issueId] = ['desk', 'look'];
const issue = '---\ntitle: Look at the market\nstatus: todo\nwhen:\n  kind: every\n  every: 24h\n---\n\nWrite a report.\n';
const eventFields = { schemaVersion: 1, taskId: 'task', at: Date.now() };
const conversation = [
  {
    ...eventFields,
    eventId: 'asked',
    type: 'conversation.dispatched',
    source: { kind: 'workspace', workspaceId: wsId },
    target: { workspaceId: wsId, resumeId: 'calm-otter', agent: 'claude' },
    requestedTarget: { kind: 'workspace', workspaceId: wsId },
    resolution: { mode: 'exact' },
    prompt: { original: 'What do rates do?', delivered: 'What do rates do?', mode: 'plain' },
  },
  { ...eventFields, eventId: 'answered', type: 'conversation.completed', status: 'done', assistantText: 'They **fall**.' },
];

/** The workspace of the Issue. */
async function makeDesk(home: Awaited<ReturnType<typeof tempHome>>): Promise<void> {
  const dir = home.path(wsId);
  execFileSync('git', ['init', '-q'], { cwd: dir });
  const workspaces = [{ id: wsId, tag: wsId, dir, createdAt: new Date().toISOString(), template: 'chat' }];
  await mkdir(home.path('workspaces'), { recursive: true });
  await writeFile(home.path('workspaces/workspaces.json'), JSON.stringify({ version: 1, workspaces }));
}

browserTest('the owner comes back to a report, puts it aside for a day, judges it, and reads what agents asked one another', async () => {
  await using home = await tempHome({
    [`${wsId}/.nerith/issues/${issueId}.md`]: issue,
    'workspaces/state/agent-conversations.jsonl': conversation.map((line) => `${JSON.stringify(line)}\n`).join(''),
  });
  await makeDesk(home);
  const inbox = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  await inbox.append({ workspaceId: wsId, body: '# The first of all' });
  for (let count = 0; count < 250; count += 1) await inbox.append({ workspaceId: wsId, body: `# Report ${count}` });
  await inbox.append({ workspaceId: wsId, body: '# Rates fall', origin: { kind: 'headless', issueWorkspaceId: wsId, issueId } });
  await inbox.close();

  await using owner = await openInterface({ home: home.root });
  const page = await owner.open('/inbox');
  await page.getByRole('link', { name: 'Rates fall' }).click();
  await page.getByRole('button', { name: 'Come back to it' }).click();
  await page.getByRole('heading', { name: 'Does the plan still stand?' }).waitFor();
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'come-back');

  await page.goto('/office');
  const today = page.getByRole('region', { name: 'Today', exact: true });
  const duty = today.getByRole('listitem').filter({ hasText: 'Does the plan of “Look at the market” stand?' });
  await duty.getByRole('button', { name: 'Seen for today' }).click();
  await duty.getByText('comes back tomorrow').waitFor();
  await today.getByText('1 of 4 done, 1 more waits').waitFor(); // all reports are one
  await page.getByText('What do rates do?').click();
  await page.getByText('They fall.').waitFor();
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'office');

  await page.goto('/inbox');
  await page.getByRole('link', { name: 'Rates fall' }).click();
  await page.getByRole('button', { name: 'It has to change' }).click();
  await page.getByLabel('What has to change?').fill('Look at the euro, too.');
  await page.getByRole('button', { name: 'Keep it' }).click();
  await page.getByText('The plan changes: Look at the euro, too.').waitFor();
  const { comments } = (await owner.system.get(`/api/issues/${wsId}/${issueId}/comments`)).body;
  expect(comments).toMatchObject([{ author: 'human', markdown: 'The plan has to change: Look at the euro, too.' }]);
  await page.getByRole('button', { name: 'Older reports' }).click();
  await page.getByRole('link', { name: 'Report 100' }).waitFor();
  await page.getByRole('button', { name: 'Older reports' }).click();
  await page.getByRole('link', { name: 'The first of all' }).click();
  await page.getByRole('heading', { name: 'The first of all' }).waitFor();
  expect(await page.getByRole('button', { name: 'Older reports' }).count()).toBe(0);
  expect(owner.problems).toEqual([]);
});

browserTest('what is done in the day counts while an Issue that failed runs once more, and that Issue does not', async () => {
  await using home = await tempHome({ [`${wsId}/.nerith/issues/${issueId}.md`]: issue });
  await makeDesk(home);
  const inbox = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  const { id } = await inbox.append({ workspaceId: wsId, body: '# Rates fall' });
  await inbox.close();
  await using owner = await openInterface({ home: home.root });
  const page = await owner.open('/market');
  let state = 'failed';
  await page.route(/\/api\/issues(\?|$)/, async (route) => {
    const response = await route.fetch();
    const text = (await response.text()).replace(/("automationHealth":\{"state":")\w+/, `$1${state}`);
    await route.fulfill({ response, body: text });
  });
  await page.goto('/office');
  const today = page.getByRole('region', { name: 'Today', exact: true });
  await today.getByText('0 of 2 done').waitFor();
  state = 'running';
  await owner.system.put(`/api/inbox/${id}/read`, {});
  await page.reload();
  await today.getByText('1 of 2 done').waitFor({ timeout: 15_000 });
});

browserTest('the owner stops an agent that hangs where the notice sends him, and gives its work a time limit', async () => {
  await using desk = await tradingDesk();
  await desk.write(`.nerith/issues/${issueId}.md`, issue);
  await desk.system.post(`/api/issues/${wsId}/${issueId}/run`);
  await desk.nextAgent();
  const owner = await openBrowser(desk.system.url);
  await using _ = owner.browser;
  const page = await owner.open('/');
  await page.getByRole('region', { name: 'At work' }).getByRole('link', { name: 'Look at the market', exact: true }).click();
  await page.getByRole('button', { name: 'Options' }).click();
  await page.getByRole('button', { name: 'Interrupt' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Interrupt' }).click();
  await page.getByRole('button', { name: 'Allow it again' }).waitFor();
  await page.goto(`/issue/${wsId}/${issueId}`);
  await page.getByText('You stopped it.').first().waitFor();
  const limit = async () => (await desk.system.get(`/api/issues/${wsId}/${issueId}`)).body.issue.timeout;
  await page.getByLabel('Time limit').selectOption('30 minutes');
  await eventually(async () => expect(await limit()).toBe('30m'));
  await page.getByLabel('Time limit').selectOption('None');
  await eventually(async () => expect(await limit()).toBeUndefined());
  expect(await faultsOf(page)).toEqual([]);
});
