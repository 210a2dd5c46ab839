import { execFileSync } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { openInboxStore } from '#src/core/inbox-store.ts';
import { recordedLogger } from '../recorded-logger.ts';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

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

browserTest('the owner comes back to a report, puts it aside for a day, judges it, and reads what agents asked one another', async () => {
  await using home = await tempHome({
    [`${wsId}/.nerith/issues/${issueId}.md`]: issue,
    'workspaces/state/agent-conversations.jsonl': conversation.map((line) => `${JSON.stringify(line)}\n`).join(''),
  });
  const dir = home.path(wsId);
  execFileSync('git', ['init', '-q'], { cwd: dir });
  const createdAt = new Date().toISOString();
  await writeFile(
    home.path('workspaces/workspaces.json'),
    JSON.stringify({ version: 1, workspaces: [{ id: wsId, tag: wsId, dir, createdAt, template: 'chat' }] }),
  );
  const inbox = await openInboxStore({ home: home.root, log: recordedLogger().logger });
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
  await page.getByRole('button', { name: 'Older reports' }).click();
  await page.getByRole('link', { name: 'Report 100' }).waitFor();
  await page.getByRole('button', { name: 'Older reports' }).click();
  await page.getByRole('link', { name: 'The first of all' }).click();
  await page.getByRole('heading', { name: 'The first of all' }).waitFor();
  expect(await page.getByRole('button', { name: 'Older reports' }).count()).toBe(0);
  expect(owner.problems).toEqual([]);
});
