// A ledger right on a simulated broker, without the account that stands between them: for tests.
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { PlaceOrderResult } from '@corvask/uta-protocol/broker.ts';
import type { GitState, Operation, PushResult } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import type { MockBroker } from '../brokers/mock/mock-broker.ts';
import type { LedgerFile } from './ledger-file.ts';
import { TradingGit, type TradingGitConfig } from './trading-git.ts';

export const stock = (symbol: string): Contract =>
  Object.assign(new Contract(), { nerithId: `sim|${symbol}`, symbol, secType: 'STK', exchange: 'MOCK', currency: 'USD' });

/** A market order, unless `order` says otherwise. */
export const placing = (action: 'BUY' | 'SELL', quantity: string | number, symbol = 'AAPL', order: Partial<Order> = {}) =>
  ({
    action: 'placeOrder',
    contract: stock(symbol),
    order: copyOrder({ action, orderType: 'MKT', tif: 'DAY', totalQuantity: new Decimal(quantity), ...order }),
  }) satisfies Operation;

export async function pushAll(git: TradingGit, ...operations: Operation[]): Promise<PushResult> {
  for (const operation of operations) git.add(operation);
  return git.push(git.commit('test').hash);
}

export async function stateOf(broker: MockBroker, pendingIds: string[]): Promise<GitState> {
  const [account, positions, orders] = await Promise.all([broker.getAccount(), broker.getPositions(), broker.getOrders(pendingIds)]);
  for (const { contract } of positions) contract.nerithId = `sim|${broker.getNativeKey(contract)}`;
  return { ...account, realizedPnL: account.realizedPnL ?? '0', positions, pendingOrders: orders };
}

/** `config` replaces parts of the wiring. */
export function simulatedLedger(
  broker: MockBroker,
  { savedState, ...file }: Partial<LedgerFile> = {},
  config: Partial<TradingGitConfig> = {},
) {
  const wiring: TradingGitConfig = {
    executeOperation: async (operation) => withFill(broker, await send(broker, operation)),
    getGitState: () =>
      stateOf(
        broker,
        git.getPendingOrderIds().map(({ orderId }) => orderId),
      ),
    ...file,
    ...config,
  };
  const git: TradingGit = savedState ? TradingGit.restore(savedState, wiring) : new TradingGit(wiring);
  return git;
}

function send(broker: MockBroker, operation: Operation): Promise<PlaceOrderResult> {
  switch (operation.action) {
    case 'placeOrder':
      return broker.placeOrder(operation.contract, operation.order);
    case 'modifyOrder':
      return broker.modifyOrder(operation.orderId, operation.changes);
    case 'closePosition':
      return broker.closePosition(operation.contract, operation.quantity);
    case 'cancelOrder':
      return broker.cancelOrder(operation.orderId);
    default:
      throw new Error(`Unknown operation action: ${operation.action}`);
  }
}

async function withFill(broker: MockBroker, answer: PlaceOrderResult) {
  const settled = ['Filled', 'Cancelled'].includes(answer.orderState?.status ?? '');
  const found = settled && answer.orderId !== undefined ? await broker.getOrder(answer.orderId) : undefined;
  if (!found || !isSetDecimal(found.order.filledQuantity)) return answer;
  return { ...answer, filledQty: found.order.filledQuantity.toFixed(), filledPrice: found.avgFillPrice };
}
