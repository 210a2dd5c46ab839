import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect } from 'vitest';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

browserTest('the owner makes two workspaces, takes one over into the other, and deletes it for good', async () => {
  await using owner = await openInterface();
  const page = await owner.open('/workspaces');
  const create = async (tag: string) => {
    await page.getByRole('button', { name: 'New workspace' }).click();
    await expect.poll(() => page.getByLabel('Made for').inputValue()).toBe('chat');
    await page.getByLabel('Name').fill(tag);
    await page.getByRole('button', { name: 'Make it' }).click();
    await page.getByRole('heading', { name: tag, exact: true }).waitFor();
    const { workspaces } = (await owner.system.get('/api/workspaces')).body as { workspaces: { tag: string; dir: string }[] };
    const { dir } = workspaces.find((workspace) => workspace.tag === tag)!;
    await writeFile(join(dir, 'plan.md'), `The plan of ${tag}`);
    await page.getByRole('link', { name: 'plan.md' }).waitFor();
    await page.getByRole('link', { name: 'All workspaces' }).click();
    return dir;
  };
  const issues = join(await create('old'), '.nerith/issues');
  await mkdir(issues, { recursive: true });
  await writeFile(join(issues, 'savings-plan.md'), '---\ntitle: Savings plan\nwhen: { kind: cron, cron: 0 9 1 * * }\n---\n\nBuy for 50\n');
  await create('new');
  await page.getByRole('link', { name: 'new', exact: true }).click();
  await page.getByRole('link', { name: 'Updates' }).click();
  await page.getByLabel(/Its files come here/).selectOption('old');
  await page.getByRole('button', { name: 'Show the plan' }).click();
  await page
    .getByRole('radio', { name: /Keep both/ })
    .first()
    .waitFor();
  await page.getByText(/Its schedules stop, .*: Savings Plan\./).waitFor();
  for (const choice of await page.getByRole('radio', { name: /Keep both/ }).all()) await choice.check();
  await pictured(page, 'absorb');
  expect(await faultsOf(page)).toEqual([]);
  await page.getByRole('button', { name: 'Apply' }).click();
  await page
    .getByRole('radio', { name: /Keep both/ })
    .first()
    .waitFor({ state: 'detached' });

  await page.getByRole('link', { name: 'All workspaces' }).click();
  await page.getByRole('button', { name: 'Delete for good' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete for good' }).click();
  await page.getByRole('heading', { name: 'Sent away' }).waitFor({ state: 'detached' });
  await page.getByRole('link', { name: 'new', exact: true }).click();
  await page.getByRole('link', { name: 'History' }).click();
  await page.getByText('1 file', { exact: true }).waitFor();

  // What a workspace brings along is opened on its own page.
  const [{ dir }] = ((await owner.system.get('/api/workspaces')).body as { workspaces: [{ dir: string }] }).workspaces;
  const program = `const { web } = JSON.parse(process.env.HARNESS_PORTS);
    require('http').createServer((_, answer) => answer.end('Three ideas')).listen(web, process.env.HARNESS_HOST)`;
  const studio = { command: ['node', '-e', program], ports: ['web'], entryPort: 'web', readinessPath: '/' };
  await writeFile(join(dir, 'harness.json'), JSON.stringify({ manifestVersion: 1, version: '1', capabilities: { studio } }));
  await page.reload();
  await page.getByRole('link', { name: 'Studio' }).click();
  await page.getByRole('button', { name: 'Start the Studio' }).click();
  await page.frameLocator('iframe').getByText('Three ideas').waitFor();
  await pictured(page, 'own-studio');
  await page.getByRole('button', { name: 'Stop' }).click();

  // A skill is taken from the agents of the workspace, and a group of commands.
  await page.getByRole('link', { name: 'Skills' }).click();
  const skill = page.getByRole('listitem').filter({ hasText: 'helmspar' });
  await skill.getByRole('button', { name: 'Take it away' }).click();
  await page.getByRole('button', { name: 'Apply' }).click();
  await skill.getByRole('button', { name: 'Give it back' }).waitFor();
  await page.getByLabel('sim', { exact: true }).uncheck();
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Saved.').waitFor();
  await page.reload();
  await page.getByLabel('sim', { exact: true }).waitFor();
  expect(await page.getByLabel('sim', { exact: true }).isChecked()).toBe(false);
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'skills');

  // A key that agents begin with here is deleted.
  const { post, put, get } = owner.system;
  const key = {
    vendor: 'anthropic',
    authType: 'api-key',
    apiKey: 'k',
    label: 'Old key',
    wires: { anthropic: 'https://api.anthropic.com' },
  };
  const { slug } = (await post('/api/config/credentials', key)).body as { slug: string };
  const settingsOf = async () =>
    ((await get('/api/workspaces')).body as { workspaces: [{ id: string; runtimeSettings?: object }] }).workspaces[0];
  const access = { defaultAgent: null, agents: { claude: { accessMode: 'vault', credentialSlug: slug } } };
  await put(`/api/workspaces/${(await settingsOf()).id}/runtime-settings`, { interactive: access, headless: access });
  await page.goto('/settings/ai');
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByRole('dialog').getByText('choose another key in their settings: new.').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete it' }).click();
  await page.getByText('Keys that you have from AI vendors').waitFor();
  await page.goto(`/workspaces/${(await settingsOf()).id}/settings`);
  await page.getByLabel(/cannot start here/).waitFor();
  await pictured(page, 'missing-access');
  await page.getByLabel(/cannot start here/).selectOption('its own login');
  expect(await faultsOf(page)).toEqual([]);
  await page.getByRole('button', { name: 'Save' }).last().click();
  await page.getByLabel(/cannot start here/).waitFor({ state: 'detached' });
  expect(await settingsOf()).toMatchObject({
    runtimeSettings: { runtime: { headless: { agents: { claude: { accessMode: 'native' } } } } },
  });
  expect(owner.problems).toEqual([]);
});
