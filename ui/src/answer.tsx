// What every page does while the server has not answered, or not any more.
import { useQueryClient, type Query, type QueryState, type UseQueryResult } from '@tanstack/preact-query';
import type { ComponentChildren, JSX } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { ApiError, StartingError } from './api.ts';
import { Button } from './button.tsx';
import { clock } from './format.ts';
import { useLate } from './late.ts';
import { LinkedWords } from './linked-words.tsx';
import { Warning } from './warning.tsx';

/**
 * Why a query has brought nothing yet. It forgets that whenever it asks again, and a service that is silent keeps it waiting for half a minute.
 * The time of the failure, which it keeps, tells it from another query in its place.
 */
export function useFailure({ data, error, errorUpdatedAt: at }: Pick<UseQueryResult, 'data' | 'error' | 'errorUpdatedAt'>): Error | null {
  const last = useRef({ error, at });
  if (error || at !== last.current.at) last.current = { error, at };
  return data === undefined ? last.current.error : null;
}

/** Shows what a query has brought; old content stays when the server no longer answers. */
export function Answer<T>({ of, children }: { of: UseQueryResult<T>; children: (data: T) => ComponentChildren }): JSX.Element {
  const error = useFailure(of);
  if (of.data !== undefined) return <>{children(of.data)}</>;
  return error ? <Failure error={error} isFetching={of.isFetching} refetch={of.refetch} /> : <LoadingOutline />;
}

/** What a whole service keeps from the page, one line says for all of its parts. */
function Failure({ error, isFetching, refetch }: { error: Error } & Pick<UseQueryResult, 'isFetching' | 'refetch'>) {
  const isSaidAbove = useStalest()?.error?.message === error.message;
  if (error instanceof StartingError) return isSaidAbove ? <LoadingOutline /> : <Problem error={error} />;
  if (isSaidAbove) return <p class="quiet">Not known now.</p>;
  return (
    <div class="failed">
      <Problem error={error} />
      <Button disabled={isFetching} onClick={() => void refetch()}>
        Try again
      </Button>
    </div>
  );
}

/** Shows itself when loading takes longer than the owner notices. */
export const LoadingOutline = (): JSX.Element => <div class="outline" role="status" aria-label="Loading" />;

/** Stands beside what failed, with the server's own sentence. */
export function Problem({ error }: { error: Error | null | undefined }): JSX.Element | null {
  if (!error) return null;
  const message = (
    <p role="alert">
      <LinkedWords text={error.message} />
    </p>
  );
  return error instanceof StartingError ? <WhenLate title={error.title}>{message}</WhenLate> : message;
}

/** On a busy computer. */
const USUAL_START_MS = 60_000;

/** What is starting is no trouble, and needs no more than a word until it takes too long. */
const WhenLate = ({ title, children }: { title: string; children: ComponentChildren }): JSX.Element =>
  useLate(USUAL_START_MS) ? (
    <>{children}</>
  ) : (
    <p role="status" class="quiet">
      {title}
    </p>
  );

/** Whether the query is about an account that can't be read. Its own page and the list of troubles say so already. */
const isOfAccount = ({ queryKey, state: { error } }: Query): boolean =>
  error instanceof ApiError && (queryKey[0] === 'quote' || 'health' in error.answer || 'transient' in error.answer);

/** Of what the page shows and is no longer kept up to date, the oldest. */
function useStalest(): QueryState<unknown, Error> | undefined {
  const cache = useQueryClient().getQueryCache();
  const findStalest = () => {
    const active = cache.findAll({ type: 'active' });
    const answeredAt = Math.max(...active.map(({ state }) => state.dataUpdatedAt));
    // What waits for a slow broker is no sign that Brivora is still out of reach.
    const isAskedAgain = ({ state }: Query) => state.fetchStatus === 'fetching' && state.errorUpdatedAt < answeredAt;
    const old = active.filter(
      (query) => query.state.status === 'error' && query.state.dataUpdatedAt > 0 && !isOfAccount(query) && !isAskedAgain(query),
    );
    return old.toSorted((a, b) => a.state.dataUpdatedAt - b.state.dataUpdatedAt)[0]?.state;
  };
  const [stalest, setStalest] = useState(findStalest);
  useEffect(() => cache.subscribe(() => setStalest(findStalest())), [cache]);
  return stalest;
}

/** One line for the whole page, while any part of what it shows is no longer kept up to date. */
export function Staleness(): JSX.Element | null {
  const stalest = useStalest();
  if (stalest === undefined) return null;
  const { error, dataUpdatedAt } = stalest;
  const warning = (
    <Warning>
      {error?.message.replace(/[^.!?]$/, '$&.')} You see how things stood at {clock(dataUpdatedAt)}.
      {!(error instanceof StartingError || (error instanceof ApiError && error.status === 404)) && ' This page goes on by itself.'}
    </Warning>
  );
  return (
    <div class="stale" role="status">
      {error instanceof StartingError ? <WhenLate title={error.title}>{warning}</WhenLate> : warning}
    </div>
  );
}
