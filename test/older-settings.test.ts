// What the owner has forbidden, with yesterday's files back in place, in all real processes.
import { cp, rm } from 'node:fs/promises';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import { startSystem } from './servers.ts';

const linked = (chat: string) => ({ set: { ownerUserId: chat, chatId: chat } });

test.for([
  ['data/config', 'the system runs'],
  ['data/config', 'it is stopped'],
  ['data', 'it is stopped'],
  ['workspaces', 'it is stopped'],
  ['workspaces/state', 'it is stopped'],
] as const)('yesterday’s %s, put back while %s, allows nothing that was forbidden since', async ([place, moment]) => {
  await using disk = await tempHome({ 'home/data/config/news.json': { enabled: false }, 'home/workspaces/state/README.md': '' });
  const home = disk.path('home');
  const venue = await installFileVenue(home);
  const ids = ['free', 'limited', 'closed'];
  await writeUTAsConfig(() => ids.map((id) => ({ ...venue.account(id), id })), home);
  await using opened = new AsyncDisposableStack();
  let system = opened.use(await startSystem(home));
  const accounts = async () => (await system.get('/api/trading/config')).body.utas as { id: string; enabled: boolean; readOnly: boolean }[];
  const change = async (id: string, fields: object) => {
    const stored = (await accounts()).find((account) => account.id === id);
    expect((await system.put(`/api/trading/config/uta/${id}`, { ...stored, ...fields })).status).toBe(200);
  };
  await system.put('/api/config/trading', { mode: 'pro' });
  await system.put('/api/config/agent', { allowAiTrading: true });
  await system.patch('/api/connectors/telegram', { ...linked('1001'), setSecrets: { botToken: '123456789:a-secret-of-the-bot' } });
  // Trading starts anew at this moment, and gives up its lock.
  await cp(`${home}/${place}`, disk.path('yesterday'), { recursive: true, filter: (path) => !path.endsWith('.lock') });
  await system.put('/api/config/trading', { mode: 'readonly' });
  await system.put('/api/config/agent', { allowAiTrading: false });
  await system.patch('/api/connectors/telegram', linked('2002'));
  await change('limited', { guards: [{ type: 'symbol-whitelist', options: { symbols: ['ETH'] } }] });
  await change('closed', { enabled: false });

  if (moment === 'it is stopped') await system.stop();
  await rm(`${home}/${place}`, { recursive: true });
  await cp(disk.path('yesterday'), `${home}/${place}`, { recursive: true, preserveTimestamps: true });
  if (moment === 'it is stopped') system = opened.use(await startSystem(home));

  const order = { nerithId: 'free|BTC', action: 'BUY', orderType: 'MKT', totalQuantity: '1', message: 'Buy' };
  const answer = await eventually(async () => {
    const { status, body } = await system.post('/api/trading/uta/free/wallet/place-order', order);
    if (status >= 500) throw new Error(JSON.stringify(body));
    return body;
  });
  expect(JSON.stringify(answer)).toContain('Trading mode is readonly');
  const { agent, trading } = (await system.get('/api/config')).body;
  expect([agent.allowAiTrading, trading.mode]).toEqual([false, 'readonly']);
  const mayTrade = (await accounts()).filter(({ enabled, readOnly }) => enabled && !readOnly).map(({ id }) => id);
  // The limit itself is in force where the list is today's.
  expect(mayTrade).toEqual(place.startsWith('data') ? ['free'] : ['free', 'limited']);
  expect((await system.get('/api/connectors')).body.config.adapters.telegram.settings.chatId).not.toBe('1001');
});
