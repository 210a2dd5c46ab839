// What agents may send, with all real processes: they run the real commands.
import { readFile, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tradingDesk } from './trading-desk.ts';

test('what the owner forbids in a settings file counts at once, for agents and on every page', async () => {
  await using desk = await tradingDesk();
  const { system } = desk;
  await desk.allow(true);
  await desk.start();
  const agent = await desk.nextAgent();
  const edit = async (name: string, change: object) => {
    const file = desk.home.path('data/config', name);
    const before = await readFile(file, 'utf8');
    await writeFile(file, JSON.stringify({ ...JSON.parse(before), ...change }));
    return () => writeFile(file, before);
  };
  const shown = async () => {
    const { agent: settings, trading } = (await system.get('/api/config')).body;
    return [settings.allowAiTrading, trading.mode ?? 'pro', (await system.get('/api/trading/status')).body.mode];
  };
  await agent.sh(`${desk.buy(1, 'AAPL')} --commit-message "Buy 1 AAPL"`);

  const takeBack = await edit('agent.json', { allowAiTrading: false });
  expect((await agent.sh('nerith-uta git push')).text).toContain('Push requires manual approval');
  expect(await shown()).toEqual([false, 'pro', 'pro']);
  await takeBack(); // as an agent can
  expect((await agent.sh('nerith-uta git push')).text).toContain('Push requires manual approval');

  await desk.allow(true);
  const allowOrders = await edit('trading.json', { mode: 'readonly' });
  expect((await agent.sh('nerith-uta git push')).text).toContain('Trading mode is readonly');
  expect(await shown()).toEqual([true, 'readonly', 'readonly']);
  expect(await desk.held()).toEqual({});
  await allowOrders();
  expect((await agent.sh('nerith-uta git push')).text).toContain('pushed committed operations');
  expect(await desk.held()).toEqual({ AAPL: '1' });
});
