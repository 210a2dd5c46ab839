import { ordersAfter, ordersLeftBehind, positionOf } from '@corvask/uta-protocol/holding.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { orderInWords, sentenceOf, wordsOf, type OperationWords } from '@corvask/uta-protocol/order-words.ts';
import type { UTAAccountSDK } from './uta-account-sdk.ts';

type WordedAccount = Pick<UTAAccountSDK, 'getOrders' | 'getPositions' | 'simulated'>;

/** What operations of an account do, in words, with the orders and positions that they concern. */
export async function wordedOperations(account: WordedAccount, operations: readonly JsonForm<Operation>[]): Promise<OperationWords[]> {
  const orderIds = operations.flatMap((operation) => ('orderId' in operation ? [operation.orderId] : []));
  const closes = operations.some(({ action }) => action === 'closePosition');
  const changes = operations.some(({ action }) => action === 'modifyOrder');
  const needsHeld =
    closes || changes || operations.some((operation) => 'order' in operation && (operation.order.action === 'SELL' || orderIds.length > 0));
  const needsOthers = needsHeld || operations.some((operation) => 'order' in operation);
  // A broker that does not answer keeps nobody from reading the rest; the words say what is missing.
  const [named, positions, open] = await Promise.all([
    orderIds.length === 0 ? [] : account.getOrders(orderIds).catch(() => []),
    needsHeld ? account.getPositions().catch(() => undefined) : undefined,
    needsOthers ? account.getOrders().catch(() => []) : [],
  ]);
  return operations.map((operation, index) => {
    const working = ordersAfter(open, operations.slice(0, index), positions);
    const isPaper = account.simulated;
    const order = 'orderId' in operation ? named.find(({ orderId }) => orderId === operation.orderId) : undefined;
    const contract = 'contract' in operation ? operation.contract : order?.contract;
    const position = positions && contract ? (positionOf(positions, contract) ?? null) : undefined;
    if (operation.action !== 'closePosition') {
      const words = wordsOf(operation, { isPaper, order, position, working, before: operations.slice(0, index) });
      const sized = 'order' in operation ? operation : 'changes' in operation && operation.changes.totalQuantity ? order : undefined;
      const mayOpenShort = sized?.order.action === 'SELL' && sized.contract.secType !== 'CRYPTO';
      return mayOpenShort && positions === undefined ? { ...words, isIncomplete: true } : words;
    }
    const words = wordsOf(operation, { isPaper, position });
    const left = ordersLeftBehind(working, operation, position ?? undefined);
    if (left.length === 0) return words;
    const text = `be refused, or leave behind what could open a new position, unless this is cancelled before: ${left.map((other) => orderInWords(other)).join('; ')}`;
    return { ...words, terms: [...words.terms, { name: 'may', text }] };
  });
}

const notFound = ' [unclear: the account shows no such order or position, or could not be read]';

/** What the owner reads of them, for the agent that prepares them. */
export const readByOwner = async (account: WordedAccount, operations: readonly JsonForm<Operation>[]): Promise<string[]> =>
  (await wordedOperations(account, operations)).map((words) => sentenceOf(words) + (words.isIncomplete ? notFound : ''));
