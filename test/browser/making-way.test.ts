// Who protects what he buys each month presses once: his stop makes way for the purchase, and comes back for all that he holds then.
import { alpacaExchange, alpacaKeys } from '@corvask/testing/alpaca-exchange.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { outsideWorld } from '@corvask/testing/outside-world.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { browserTest, faultsOf, openInterface, pictured } from './owner-browser.ts';

browserTest('a purchase beside its stop goes out with one press, an agent’s and the owner’s own', async () => {
  const alpaca = alpacaExchange();
  await using world = await outsideWorld(alpaca.answer);
  await using home = await tempHome();
  await using owner = await openInterface({ home: home.root, env: world.env });
  const { system } = owner;
  const presetConfig = { mode: 'paper', ...alpacaKeys };
  const { id } = (await system.post('/api/trading/config/uta', { presetId: 'alpaca', presetConfig })).body as { id: string };
  await eventually(async () => expect((await system.get(`/api/trading/uta/${id}/account`)).status).toBe(200));
  const wallet = `/api/trading/uta/${id}/wallet`;
  const order = { nerithId: `${id}|AAPL`, message: 'Own', action: 'BUY', orderType: 'MKT', totalQuantity: '10', tif: 'GTC' };
  await system.post(`${wallet}/place-order`, order);
  await system.post(`${wallet}/place-order`, { ...order, action: 'SELL', orderType: 'STP', auxPrice: '80' });
  const stops = () => alpaca.orders.filter(({ type, status }) => type === 'stop' && status === 'new').map(({ qty }) => qty?.toFixed());

  const { totalQuantity: _, ...monthly } = { ...order, cashQty: '150', tif: 'DAY', by: '@agent' };
  await system.post(`${wallet}/stage-place-order`, monthly);
  await system.post(`${wallet}/commit`, { message: 'The month’s purchase', by: '@agent' });
  alpaca.setMarketOpen(false);
  const page = await owner.open('/orders');
  await page.getByText('and not overnight').waitFor();
  await pictured(page, 'making-way-closed');
  alpaca.setMarketOpen(true);
  await page.reload();
  await page.mouse.move(1, 1); // a button rests when the pointer comes into the page
  await page.getByText('for all whole shares').waitFor();
  await pictured(page, 'making-way');
  expect(await faultsOf(page)).toEqual([]);
  await page.getByRole('button', { name: /^Buy/ }).click();
  await page.getByText('Bought 1.5 AAPL').waitFor();
  await pictured(page, 'made-way');
  expect(stops()).toEqual(['11']);

  await page.goto(`/portfolio/${id}`);
  await page.getByText('Place an order').click();
  await page.getByLabel('What to trade').fill('AAPL');
  await page.getByRole('button', { name: 'Search' }).click();
  await page.getByRole('listitem').getByRole('button', { name: /^AAPL/ }).click();
  await page.getByLabel('Quantity').fill('2');
  await page.getByRole('button', { name: 'Check the order' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('The stop comes back right afterwards').waitFor();
  await pictured(page, 'making-way-own');
  await dialog.getByRole('button', { name: /^Buy/ }).click();
  await dialog.getByText('Bought 2 AAPL').waitFor();
  await pictured(page, 'made-way-own');
  expect(stops()).toEqual(['13']);
  await dialog.getByRole('button', { name: 'Done' }).click();

  await system.post(`${wallet}/place-order`, { ...order, nerithId: `${id}|F`, stopLoss: { price: '9' }, takeProfit: { price: '19' } });
  await page.reload();
  await page.getByRole('button', { name: 'F', exact: true }).click();
  await dialog.getByLabel('Quantity').fill('4');
  await dialog.getByRole('button', { name: 'Check the order' }).click();
  await dialog.getByText('The stop comes back right afterwards, as far as no other one guards').waitFor();
  await pictured(page, 'sell-a-part-with-exits');
  await dialog.getByRole('button', { name: 'Sell on paper' }).click();
  await dialog.getByText('Sold 4 F').waitFor();
  await pictured(page, 'sold-a-part-with-exits');
  expect(stops()).toEqual(['13', '6']);
  expect(owner.problems).toEqual([]);
});
