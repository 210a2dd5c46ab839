// What every page does while the server has not answered, or not any more.
import { useQueryClient, type UseQueryResult } from '@tanstack/preact-query';
import type { ComponentChildren, JSX } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { Starting } from './api.ts';
import { clock } from './format.ts';
import { Warning } from './warning.tsx';

/** Shows what a query has brought; old content stays when the server no longer answers. */
export function Answer<T>({ of, children }: { of: UseQueryResult<T>; children: (data: T) => ComponentChildren }): JSX.Element {
  if (of.data !== undefined) return <>{children(of.data)}</>;
  return of.error ? <Problem error={of.error} /> : <Outline />;
}

/** Shows itself when loading takes longer than the owner notices. */
export const Outline = (): JSX.Element => <div class="outline" role="status" aria-label="Loading" />;

/** Stands beside what failed, with the server's own sentence. */
export const Problem = ({ error }: { error: Error | null | undefined }): JSX.Element | null =>
  error ? <p role="alert">{error.message}</p> : null;

/** On a busy computer. */
const USUAL_START_MS = 60_000;

/** One line for the whole page, while any part of what it shows is no longer kept up to date. */
export function Staleness(): JSX.Element | null {
  const cache = useQueryClient().getQueryCache();
  const oldest = () => {
    const old = cache.findAll({ type: 'active' }).filter(({ state }) => state.status === 'error' && state.dataUpdatedAt > 0);
    return old.toSorted((a, b) => a.state.dataUpdatedAt - b.state.dataUpdatedAt)[0]?.state;
  };
  const [found, setFound] = useState(oldest);
  useEffect(() => cache.subscribe(() => setFound(oldest())), [cache]);
  if (found === undefined) return null;
  const { error, dataUpdatedAt } = found;
  if (error instanceof Starting && Date.now() - dataUpdatedAt < USUAL_START_MS) {
    return (
      <p role="status" class="quiet">
        {error.title}
      </p>
    );
  }
  return (
    <div class="stale" role="status">
      <Warning>
        {error?.message} What you see of it is from {clock(dataUpdatedAt)}; it goes on by itself as soon as it can.
      </Warning>
    </div>
  );
}
