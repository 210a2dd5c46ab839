import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { ScrollbackStore } from '../terminal/scrollback-store.ts';
import { createRecentMessages } from './recent-messages.ts';

test('the end of a chat can be read without its agent, with what a background run added', async () => {
  await using home = await tempHome();
  const { logger: log } = recordedLogger();
  const said = createRecentMessages({ scrollbackStore: new ScrollbackStore({ stateDirectory: home.root, log }), log });
  const chat = { wsId: 'desk', id: 'r1' };
  const answer = { role: 'user', content: 'And gold?' } as const;
  await said.add(chat, [answer]);
  expect(await said.read(chat)).toBeUndefined(); // it was never a chat
  const messages = Array.from({ length: 10 }, (_, index) => ({ role: 'user' as const, content: `${index}\n`.padEnd(200_000, 'x') }));
  await said.save(chat, messages);
  await said.save(chat, []);
  await said.add(chat, [answer]);
  const [notice, ...kept] = (await said.read(chat)) ?? [];
  expect(notice).toMatchObject({ role: 'notice' }); // what came before is left out
  expect(kept.length).toBeGreaterThan(3);
  expect(kept).toEqual([...messages, answer].slice(-kept.length));
  const long = { type: 'text', text: '€"\0'.repeat(300_000) } as const;
  await said.save(chat, [answer, { role: 'assistant', content: [long, long], timestamp: 0 }]);
  expect(await said.read(chat)).toMatchObject([
    answer,
    { role: 'assistant', content: [{ type: 'text' }, { text: expect.stringMatching(/^€.*…$/s) }] },
  ]);
  await Promise.all([said.save(chat, messages), said.remove(chat)]); // the end of a chat saves it while its Session is being deleted
  expect(await said.read(chat)).toBeUndefined();
});
