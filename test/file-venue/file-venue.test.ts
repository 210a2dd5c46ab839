import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { copyOrder } from '@corvask/ibkr/order.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { createBroker } from './broker-pack.ts';
import { installFileVenue } from './file-venue.ts';

const buyOne = copyOrder({ action: 'BUY', orderType: 'MKT', totalQuantity: new Decimal(1) });

async function openVenue() {
  const home = await tempHome();
  const venue = await installFileVenue(home.root);
  const { presetConfig } = venue.account('a');
  const broker = createBroker({ id: 'a', label: 'a', brokerConfig: presetConfig });
  const buy = () => broker.placeOrder(broker.resolveNativeKey('BTC'), buyOne);
  return { venue, broker, buy, presetConfig, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('a call fails once, before or after the exchange has done its part', async () => {
  await using opened = await openVenue();
  const { venue, broker, buy } = opened;
  const events: unknown[] = [];
  broker.setConnectionStateListener?.((event) => events.push(event.state));
  venue.fail({ method: 'placeOrder', act: 'drop' });
  await expect(buy()).rejects.toMatchObject({ code: 'ECONNRESET' });
  expect([events, venue.book().orders.length]).toEqual([['dead'], 0]);
  venue.fail({ method: 'placeOrder', act: 'timeout', when: 'after' });
  await expect(buy()).rejects.toMatchObject({ code: 'ETIMEDOUT' });
  expect(venue.book().orders).toHaveLength(1);
  expect(await buy()).toMatchObject({ success: true });
});

test('a waiting order fills in parts at the price of the moment', async () => {
  await using opened = await openVenue();
  const { venue, broker } = opened;
  const limit = copyOrder({ action: 'SELL', orderType: 'LMT', totalQuantity: new Decimal('0.3'), lmtPrice: new Decimal(90) });
  const { orderId = '' } = await broker.placeOrder(broker.resolveNativeKey('BTC'), limit);
  venue.fill(orderId, '0.1');
  venue.setPrice('BTC', '130');
  venue.fill(orderId);
  expect(venue.book().positions).toEqual({ BTC: { quantity: '-0.3', avgCost: '120' } });
  expect(await broker.getOrder(orderId)).toMatchObject({ orderState: { status: 'Filled' }, avgFillPrice: '120' });
});

test('a call hangs until the exchange is healed', async () => {
  await using opened = await openVenue();
  const { venue, buy } = opened;
  venue.fail({ method: '*', act: 'hang' });
  const bought = buy();
  expect(await Promise.race([bought, pause(40, 'waiting')])).toBe('waiting');
  venue.heal();
  expect(await bought).toMatchObject({ success: true });
});

test('an order that kills its sender has arrived', async () => {
  await using opened = await openVenue();
  const { venue, presetConfig } = opened;
  venue.fail({ method: 'placeOrder', act: 'die', when: 'after' });
  const script = `
    const { createBroker } = await import(${JSON.stringify(import.meta.resolve('./broker-pack.ts'))});
    const broker = createBroker({ id: 'a', label: 'a', brokerConfig: ${JSON.stringify(presetConfig)} });
    const { Order } = await import('@corvask/ibkr/order.ts');
    const { Decimal } = await import('decimal.js');
    const order = Object.assign(new Order(), { action: 'BUY', orderType: 'MKT', totalQuantity: new Decimal(1) });
    await broker.placeOrder(broker.resolveNativeKey('BTC'), order);`;
  const child = spawn(process.execPath, ['--input-type=module', '--eval', script], { cwd: import.meta.dirname });
  expect(await once(child, 'exit')).toEqual([null, 'SIGKILL']);
  expect([venue.book().orders.length, venue.book().positions['BTC']?.quantity]).toEqual([1, '1']);
});
