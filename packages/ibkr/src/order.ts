import { UNSET_DECIMAL } from './unset.ts';

/** Empty where nobody tells what an order does. */
type OrderAction = 'BUY' | 'SELL' | '';

/** A new record is empty: texts "", decimals `UNSET_DECIMAL`, ids 0. */
export class Order {
  orderId = 0;
  parentId = 0;
  action: OrderAction = '';
  orderType = '';
  tif = '';
  totalQuantity = UNSET_DECIMAL;
  cashQty = UNSET_DECIMAL;
  lmtPrice = UNSET_DECIMAL;
  auxPrice = UNSET_DECIMAL;
  trailStopPrice = UNSET_DECIMAL;
  trailingPercent = UNSET_DECIMAL;
  filledQuantity = UNSET_DECIMAL;
  goodTillDate = '';
  ocaGroup = '';
  outsideRth = false;
}

/** A full order from one that may lack fields. */
export const copyOrder = (order: Partial<Order>): Order => Object.assign(new Order(), order);

export interface OrderState {
  status: string;
  rejectReason?: string;
  warningText?: string;
  /** The orders that the text says to cancel or to change, and how much each may be for. */
  ordersToChange?: { orderId: string; totalQuantity?: string }[];
}
