import { chatWorld } from '@corvask/testing/chat-platform.ts';
import { Telegram } from '@corvask/testing/telegram.ts';
import { expect } from 'vitest';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

browserTest('the owner makes a bot in three steps, and is asked for its token before anything is switched on', async () => {
  await using telegram = await new Telegram().open();
  await using world = await chatWorld(telegram);
  await using owner = await openInterface({ env: world.env });
  const page = await owner.open('/connectors');
  const card = page.getByRole('region', { name: 'Telegram' });
  await card.getByText('Set it up').click();
  await card.getByRole('link', { name: 't.me/BotFather' }).waitFor();
  await pictured(page, 'connector-steps');
  const switchOn = card.getByRole('button', { name: 'Switch on' });
  await switchOn.click();
  expect((await owner.system.get('/api/connectors')).body.config.serviceEnabled).toBe(false); // there is no token yet
  await card.getByLabel('Bot token').fill('123456789:AAHnot-a_real/token');
  await switchOn.click();
  const [, code] = /\/link (\w+)/.exec((await card.getByText(/\/link \w+/).textContent()) ?? '') ?? [];
  expect(await telegram.say('1001', `/link ${code}`)).toEqual(['Telegram is linked to this Brivora installation.']);
  await card.getByText('connected').waitFor();
  expect(await faultsOf(page)).toEqual([]);
  await pictured(page, 'connector-linked');

  // What goes on without the chat is named where he switches that off.
  const { workspace } = (await owner.system.post('/api/workspaces', { tag: 'desk', template: 'chat' })).body;
  expect((await owner.system.post('/api/connectors/telegram/desk', { wsId: workspace.id })).status).toBe(201);
  await card.getByText('An agent answers there').waitFor();
  await page.getByRole('button', { name: 'Switch all off' }).click();
  await card.getByText('Its agent still looks for news').waitFor();
  expect(await card.getByText('does not answer').count()).toBe(0);
  await page.getByRole('button', { name: 'Switch it on' }).click();
  await card.getByText('connected').waitFor();
  await card.getByRole('button', { name: 'Switch off' }).click();
  await card.getByText('Its agent still looks for news').waitFor();
  await pictured(page, 'connector-off');
  await card.getByRole('button', { name: 'End it' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'End it' }).click();
  await card.getByText('Its agent still looks for news').waitFor({ state: 'detached' });
});
