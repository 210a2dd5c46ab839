import { rename } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { assertSameAgent } from './called-off.ts';
import { createIssue } from './issue-changes.ts';

test('a workspace whose disk is away calls nothing off', async () => {
  await using home = await tempHome({ 'desk/x': '' });
  const created = await createIssue(home.path('desk'), { title: 'Gold' });
  if (!created.ok) throw new Error('no Issue');
  const asked = () => assertSameAgent(home.path('desk'), created.issue);
  await rename(home.path('desk'), home.path('elsewhere'));
  await expect(asked()).rejects.toThrow('ENOENT');
  await rename(home.path('elsewhere'), home.path('desk'));
  await asked();
  await rename(home.path('desk/.nerith'), home.path('gone'));
  await expect(asked()).rejects.toMatchObject({ code: 'called_off' });
});
