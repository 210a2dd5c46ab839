import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { number, price } from './format.ts';

export type ShownOperation = JsonForm<Operation>;

const validity: Record<string, string> = { DAY: 'good today', GTC: 'good till cancelled', IOC: 'immediate or cancel', FOK: 'fill or kill' };

const changeNames: Record<string, string> = {
  totalQuantity: 'quantity',
  lmtPrice: 'limit',
  auxPrice: 'stop',
  trailStopPrice: 'trailing stop',
  trailingPercent: 'trailing by %',
  orderType: 'kind',
  tif: 'valid',
  goodTillDate: 'until',
};

/** An operation in words; "Every field" beside it shows what these leave out. */
export function inWords(operation: ShownOperation): string {
  switch (operation.action) {
    case 'placeOrder':
    case 'observeExternalOrder': {
      const { contract, order, ...more } = operation;
      const {
        action,
        totalQuantity,
        cashQty,
        orderType,
        lmtPrice,
        auxPrice,
        trailStopPrice,
        trailingPercent,
        tif,
        goodTillDate,
        outsideRth,
      } = order;
      const size = totalQuantity ? number(totalQuantity) : cashQty ? `${number(cashQty)} ${contract.currency} of` : '';
      const name = contract.localSymbol || contract.symbol;
      const tpsl = 'tpsl' in more ? more.tpsl : undefined;
      return [
        `${action === 'SELL' ? 'Sell' : 'Buy'} ${size} ${name}`.replace(/ {2,}/g, ' '),
        orderType === 'MKT' && 'at the market',
        lmtPrice && `limit ${price(lmtPrice)}`,
        auxPrice && `${orderType.startsWith('TRAIL') ? 'trailing by' : 'stop'} ${price(auxPrice)}`,
        trailStopPrice && `trailing stop ${price(trailStopPrice)}`,
        trailingPercent && `trailing by ${number(trailingPercent)} %`,
        goodTillDate ? `good until ${goodTillDate}` : (validity[tif] ?? tif),
        outsideRth && 'also outside trading hours',
        tpsl?.takeProfit && `take profit ${price(tpsl.takeProfit.price)}`,
        tpsl?.stopLoss && `stop loss ${price(tpsl.stopLoss.price)}`,
        tpsl?.stopLoss?.limitPrice && `then limit ${price(tpsl.stopLoss.limitPrice)}`,
      ]
        .filter(Boolean)
        .join(', ');
    }
    case 'closePosition':
      return `Close ${operation.quantity ? number(operation.quantity) : 'all'} of ${operation.contract.localSymbol || operation.contract.symbol}`;
    case 'cancelOrder':
      return `Cancel order ${operation.orderId}`;
    case 'modifyOrder':
      return `Change order ${operation.orderId}: ${Object.entries(operation.changes)
        .map(([field, value]) => `${changeNames[field] ?? field} ${value}`)
        .join(', ')}`;
    case 'reconcileBalance':
      return `Book a difference of ${number(operation.quantityDelta)} in ${operation.nerithId}`;
    case 'syncOrders':
      break;
  }
  return 'Look up orders';
}

/** The whole record as it will be sent, without numbers that were never set. */
export const everyField = (record: object): string =>
  JSON.stringify(record, (_, value: unknown) => ((typeof value === 'number' && value > 1e300) || value === '' ? undefined : value), 2);
