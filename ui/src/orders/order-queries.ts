// What an order means for its account, from what the page has read of it.
import type { AccountInfo, OpenOrder, Quote } from '@corvask/uta-protocol/broker.ts';
import { dollarRatesOf } from '@corvask/uta-protocol/currency-worth.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { sentenceOf } from '@corvask/uta-protocol/order-words.ts';
import { readingWith, type Reading } from '@corvask/uta-protocol/reading.ts';
import {
  endedPositionsTextOf,
  currenciesIn,
  fractionalCloseIds,
  instrumentsToPrice,
  quantityStepOf,
  type AccountReadings,
  type JsonOperation,
} from '@corvask/uta-protocol/account-readings.ts';
import { weigh, type Weighed } from '@corvask/uta-protocol/weigh.ts';
import { useQueries, useQuery } from '@tanstack/preact-query';
import { every, get, post, queryClient, SOON } from '../api.ts';
import { wordFormats } from '../format.ts';
import { accountPath, instrumentDetailsQuery, positionsQuery, usePositions, type Account, type JsonPosition } from '../trading-queries.ts';
import { useGet } from '../use-get.ts';

export type JsonOrder = JsonForm<OpenOrder>;

export const worthQuery = (id: string) => ({
  queryKey: ['trading', 'account', id],
  queryFn: () => get<JsonForm<AccountInfo>>(`${accountPath(id)}/account`),
});
export const useWorth = (id: string) => useQuery(worthQuery(id));

export const workingOrdersQuery = (id: string) => ({
  queryKey: ['trading', 'orders', id],
  queryFn: () => get<{ orders: JsonOrder[] }>(`${accountPath(id)}/orders`),
  refetchInterval: every(SOON),
});
export const useWorkingOrders = (id: string) => useQuery(workingOrdersQuery(id));

export const quoteQuery = (accountId: string, nerithId: string | undefined) => ({
  queryKey: ['quote', accountId, nerithId],
  queryFn: () => post<JsonForm<Quote>>(`${accountPath(accountId)}/quote`, { nerithId }),
  enabled: nerithId !== undefined,
});

/** The orders that operations cancel or change, whatever has become of them. */
function useNamedOrders(accountId: string, operations: readonly JsonOperation[]) {
  const ids = operations.flatMap((operation) => ('orderId' in operation ? [operation.orderId] : [])).join();
  return useGet<{ orders: JsonOrder[] }>(
    ['trading', 'order', accountId, ids],
    `${accountPath(accountId)}/orders?ids=${encodeURIComponent(ids)}`,
    { enabled: ids !== '' },
  );
}

/** Gives the order that an operation cancels or changes. */
export function useOrderOf(accountId: string, operations: readonly JsonOperation[]) {
  const { data } = useNamedOrders(accountId, operations);
  return (operation: JsonOperation): JsonOrder | undefined =>
    'orderId' in operation ? data?.orders.find(({ orderId }) => orderId === operation.orderId) : undefined;
}

/** For so long an answer still counts while the next ones fail. */
const maxAgeAfterFailureMs = 60_000;

interface QueryState<T> {
  data: T | undefined;
  isError: boolean;
  dataUpdatedAt: number;
  errorUpdateCount: number;
}

function readingOf<T, R>({ data, isError, dataUpdatedAt, errorUpdateCount }: QueryState<T>, read: (data: T) => R): Reading<R> {
  if (data !== undefined && (!isError || Date.now() - dataUpdatedAt < maxAgeAfterFailureMs)) return readingWith(read(data));
  // What has failed counts as failed while it is asked for again: else the card would change with each attempt.
  return errorUpdateCount > 0 ? { state: 'failed' } : { state: 'coming' };
}

/** What currencies are worth, which are named with commas between them. */
export const useRates = (currencies: string) =>
  useQuery({
    queryKey: ['rates', currencies],
    queryFn: async () =>
      dollarRatesOf((await get<{ rates: Parameters<typeof dollarRatesOf>[0] }>(`/trading/fx-rates?currencies=${currencies}`)).rates),
    enabled: currencies !== '',
  });

/** The operations as the owner reads them before he decides. */
export function useWeighed(account: Account, operations: readonly JsonOperation[]): Weighed {
  const context = {
    namedOrders: readingOf(useNamedOrders(account.id, operations), ({ orders }) => orders),
    openOrders: readingOf(useWorkingOrders(account.id), ({ orders }) => orders),
  };
  const ids = instrumentsToPrice(operations, context).map(({ nerithId = '' }) => nerithId);
  const quotes = useQueries({ queries: ids.map((id) => quoteQuery(account.id, id)) });
  const positions = readingOf(usePositions(account.id), (answer) => answer.positions);
  const fractions = fractionalCloseIds(operations, positions);
  const details = useQueries({
    queries: fractions.map((nerithId) => ({ ...instrumentDetailsQuery(nerithId), select: quantityStepOf })),
  });
  const readings: Omit<AccountReadings, 'rates'> = {
    ...context,
    positions,
    quantitySteps: new Map(details.map((step, index) => [fractions[index] ?? '', readingOf(step, (data) => data)])),
    accountInfo: readingOf(useWorth(account.id), (info) => info),
    quotes: new Map(quotes.map((quote, index) => [ids[index] ?? '', readingOf(quote, (data) => data)])),
    limits: account.guards,
    isPaper: account.simulated === true,
    now: Date.now(),
    formats: wordFormats(),
  };
  const currencies = currenciesIn(operations, readings).join();
  const rates = useRates(currencies);
  return weigh(operations, { ...readings, rates: currencies === '' ? readingWith(new Map()) : readingOf(rates, (data) => data) });
}

/** What must stay the same before the owner's click counts. Amounts move with the price, the words and warnings don't. */
export const decisionFingerprint = ({ operations, isLoading, failedReadings }: Weighed): string =>
  JSON.stringify([
    isLoading,
    failedReadings,
    operations.map(({ words, warnings }) => [sentenceOf(words), warnings.join().replaceAll(/[\d.,]+/g, '')]),
  ]);

/** The owner can get out also while positions can't be read: then they are waited for no longer than this. */
const maxWaitMs = 3000;

/** Throws when what is closed is known to have changed since the owner has read it. */
export async function assertUnchanged(accountId: string, { operations, endedPositionsText }: Weighed): Promise<void> {
  if (!endedPositionsText) return;
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, maxWaitMs));
  const held = get<{ positions: JsonPosition[] }>(`${accountPath(accountId)}/positions?fresh`).catch(() => undefined);
  const answer = await Promise.race([held, late]);
  const now =
    answer &&
    endedPositionsTextOf(
      operations.map(({ operation }) => operation),
      readingWith(answer.positions),
    );
  if (now === undefined || now === endedPositionsText) return;
  queryClient.setQueryData(positionsQuery(accountId).queryKey, answer);
  throw new Error('The position has changed meanwhile, and nothing was sent. Read once more what you would send.');
}
