import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect } from 'vitest';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

browserTest('the owner makes two workspaces, takes one over into the other, and deletes it for good', async () => {
  await using owner = await openInterface();
  const page = await owner.open('/workspaces');
  const create = async (tag: string) => {
    await page.getByRole('button', { name: 'New workspace' }).click();
    await page.getByLabel('Name').fill(tag);
    await page.getByRole('button', { name: 'Make it' }).click();
    await page.getByRole('heading', { name: tag, exact: true }).waitFor();
    const { workspaces } = (await owner.system.get('/api/workspaces')).body as { workspaces: { tag: string; dir: string }[] };
    await writeFile(join(workspaces.find((workspace) => workspace.tag === tag)!.dir, 'plan.md'), `The plan of ${tag}`);
    await page.getByRole('link', { name: 'plan.md' }).waitFor();
    await page.getByRole('link', { name: 'All workspaces' }).click();
  };
  await create('old');
  await create('new');
  await page.getByRole('link', { name: 'new', exact: true }).click();
  await page.getByRole('link', { name: 'Updates' }).click();
  await page.getByLabel(/Its files come here/).selectOption('old');
  await page.getByRole('button', { name: 'Show the plan' }).click();
  await page
    .getByRole('radio', { name: /Keep both/ })
    .first()
    .waitFor();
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
  await page.getByText('1 file is not committed').waitFor();
  expect(owner.problems).toEqual([]);
});
