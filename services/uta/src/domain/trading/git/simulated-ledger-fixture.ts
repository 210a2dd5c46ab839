// A ledger right on a simulated broker, without the account that stands between them: for tests.
import { systemClock } from '@corvask/base/clock.ts';
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import type { GitState, Operation, PushResult } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import { brokerDispatcher } from '../broker-dispatcher.ts';
import { Holdings } from '../holdings.ts';
import { OrdersBeside } from '../orders-beside.ts';
import type { MockBroker } from '../brokers/mock/mock-broker.ts';
import type { LedgerFile } from './ledger-file.ts';
import { TradingGit, type TradingGitConfig } from './trading-git.ts';

export const stock = (symbol: string): Contract =>
  Object.assign(new Contract(), { nerithId: `sim|${symbol}`, symbol, secType: 'STK', exchange: 'MOCK', currency: 'USD' });

/** A market order, unless `order` says otherwise. */
export const placeOperation = (action: 'BUY' | 'SELL', quantity: string | number, symbol = 'AAPL', order: Partial<Order> = {}) =>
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
    executeOperation: brokerDispatcher({
      ordersBeside: new OrdersBeside(broker, systemClock),
      broker,
      clock: systemClock,
      readPositions: () => broker.getPositions(),
      assertMaySend: () => undefined,
      holdings: new Holdings(systemClock),
      mayHaveOrders: () => false,
    }),
    getGitState: () =>
      stateOf(
        broker,
        git.getPendingOrderIds().map(({ orderId }) => orderId),
      ),
    readPositions: () => broker.getPositions(),
    readOrder: (orderId) => broker.getOrder(orderId),
    ...file,
    ...config,
  };
  const git: TradingGit = savedState ? TradingGit.restore(savedState, wiring) : new TradingGit(wiring);
  return git;
}
