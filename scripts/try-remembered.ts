// Asks demo accounts for shares what their stand-ins hold from memory only. Each answer is printed beside what is remembered: where the two
// differ, the stand-in in packages/testing and its engine are to follow the broker.
import { systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { AlpacaClient } from '@corvask/uta-broker-alpaca/alpaca-client.ts';
import { configSchema as alpacaSettings } from '@corvask/uta-broker-alpaca/alpaca-settings.ts';
import { GatewayLink } from '@corvask/uta-broker-ibkr/gateway-link.ts';
import { clientIdFor, configSchema as gatewaySettings } from '@corvask/uta-broker-ibkr/gateway-settings.ts';
import { readOpenOrders } from '@corvask/uta-broker-ibkr/order-lists.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { EventName, type Contract as LibraryContract } from '@stoqey/ib';
import { Decimal } from 'decimal.js';

interface Trial {
  broker: IBroker;
  /** A share of which nothing is held or ordered. */
  contract: Contract;
  priceAt: (part: string) => Decimal;
}

function report(name: string, remembered: RegExp, answer: string): void {
  console.log(`       ${name}: ${answer}${remembered.test(answer) ? '' : ' (REMEMBERED OTHERWISE)'}`);
}

async function place({ broker, contract }: Trial, fields: Partial<Order>): Promise<string> {
  const {
    success,
    error,
    orderId = '',
  } = await broker.placeOrder(
    contract,
    copyOrder({ action: 'BUY', orderType: 'MKT', tif: 'DAY', totalQuantity: new Decimal(1), ...fields }),
  );
  if (!success) throw new Error(error);
  return orderId;
}

/** The keys are those of a paper account. */
export async function tryRememberedAtAlpaca(trial: Trial, settings: object): Promise<void> {
  const { broker, contract, priceAt } = trial;
  const purchases: [string, Partial<Order>][] = [
    ['a sale beside a purchase that waits', { orderType: 'LMT', lmtPrice: priceAt('0.8') }],
    ['a sale beside a purchase that waits for a higher price', { orderType: 'STP', auxPrice: priceAt('1.2') }],
  ];
  for (const [name, purchase] of purchases) {
    await place(trial, {});
    const waiting = await place(trial, purchase);
    const sold = await broker.closePosition(contract);
    report(name, /could trade with another one of yours/, sold.error ?? 'taken');
    await broker.cancelOrder(waiting);
    if (!sold.success) await broker.closePosition(contract);
  }
  const client = new AlpacaClient(alpacaSettings.parse(settings), { fetch, clock: systemClock });
  const assets = await client.read((api) => api.trading.assets.getV2Assets({ status: 'active' }));
  const closed = assets.find(({ tradable, _class: kind }) => !tradable && kind === 'us_equity');
  if (closed === undefined) return;
  const order = { symbol: closed.symbol, side: 'buy', type: 'limit', qty: '1', limitPrice: '0.01', timeInForce: 'day' } as const;
  const answer = client.sendChange((api) => api.trading.orders.postOrder({ createOrderRequest: order }));
  report(
    `an order for ${closed.symbol}, which is listed as not tradable`,
    /not tradable/,
    await answer.then(({ id: orderId = '' }) => broker.cancelOrder(orderId).then(() => 'taken'), errorMessage),
  );
}

/** The gateway is logged in to a paper account. */
export async function tryRememberedAtGateway(trial: Trial, settings: object): Promise<void> {
  const { broker, priceAt } = trial;
  const parsed = gatewaySettings.parse(settings);
  const link = new GatewayLink({ ...parsed, clientId: clientIdFor('another program') }, systemClock);
  try {
    const waiting = await place(trial, { orderType: 'LMT', lmtPrice: priceAt('0.8') });
    const order = (await readOpenOrders(link)).find(({ permId }) => waiting.startsWith(`${permId}!`));
    const { orderId: orderNumber = 0 } = order?.libraryOrder ?? {};
    const cancelled = link.ask<void>(({ api }) => void api.cancelOrder(orderNumber), { orderNumber });
    report('cancelling an order of another program', /not found/i, await cancelled.then(() => 'taken', errorMessage));
    await broker.cancelOrder(waiting);

    // Changes one euro into dollars, and back.
    const euro = { ...trial, contract: broker.resolveNativeKey('12087792') };
    await broker.getContractDetails(euro.contract);
    await place(euro, { action: 'SELL' });
    const rows = await link.ask<string[]>(({ api, on, end }) => {
      const positions: string[] = [];
      on(EventName.position, (_: string, { secType, localSymbol }: LibraryContract, size: number) => {
        if (String(secType) === 'CASH') positions.push(`${localSymbol} ${size}`);
      });
      on(EventName.positionEnd, () => end(positions));
      api.reqPositions();
    });
    report('positions that changed money leaves, beside the cash', /EUR/, rows.join(', ') || 'none');
    await place(euro, { action: 'BUY' });
  } finally {
    await link.close();
  }
}
