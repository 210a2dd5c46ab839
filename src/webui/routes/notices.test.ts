import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { routeClient } from '#test/route-client.ts';
import { noticeRoutes } from './notices.ts';

test('a notice that has come since the owner read the others stays', async () => {
  await using home = await tempHome();
  const notices = ownerNotices(home.root);
  const call = routeClient(noticeRoutes(notices, home.root));
  await notices.tell('One is damaged');
  const [, { notices: read }] = (await call('GET', '/')) as [number, { notices: { text: string }[] }];
  await notices.tell('Another is damaged');
  await call('POST', '/read', { texts: read.map(({ text }) => text) });
  expect((await call('GET', '/'))[1]).toMatchObject({ notices: [{ text: 'Another is damaged' }] });
});
