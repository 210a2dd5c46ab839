import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { sentenceOf, wordsOf, type OperationWords } from '@corvask/uta-protocol/order-words.ts';
import type { UTAAccountSDK } from './uta-account-sdk.ts';

type WordedAccount = Pick<UTAAccountSDK, 'getOrders' | 'getPositions' | 'simulated'>;

/** What operations of an account do, in words, with the orders and positions that they concern. */
export async function wordedOperations(account: WordedAccount, operations: readonly JsonForm<Operation>[]): Promise<OperationWords[]> {
  const orderIds = operations.flatMap((operation) => ('orderId' in operation ? [operation.orderId] : []));
  const closes = operations.some(({ action }) => action === 'closePosition');
  // A broker that does not answer keeps nobody from reading the rest; the words say what is missing.
  const [orders, positions] = await Promise.all([
    orderIds.length === 0 ? [] : account.getOrders(orderIds).catch(() => []),
    closes ? account.getPositions().catch(() => []) : [],
  ]);
  return operations.map((operation) =>
    wordsOf(operation, {
      isPaper: account.simulated,
      order: 'orderId' in operation ? orders.find(({ orderId }) => orderId === operation.orderId) : undefined,
      position:
        operation.action === 'closePosition'
          ? positions.find(({ contract }) => contract.nerithId === operation.contract.nerithId)
          : undefined,
    }),
  );
}

/** What the owner reads of them, for the agent that prepares them. */
export const readByOwner = async (account: WordedAccount, operations: readonly JsonForm<Operation>[]): Promise<string[]> =>
  (await wordedOperations(account, operations)).map(sentenceOf);
