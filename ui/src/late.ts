import { useEffect, useRef, useState } from 'preact/hooks';

const PAGE_PATIENCE_MS = 2000;

/** True once `isWaiting` has been so for `patience` ms. */
export function useLate(patience = PAGE_PATIENCE_MS, isWaiting = true): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    setLate(false);
    if (!isWaiting) return undefined;
    const timer = setTimeout(() => setLate(true), patience);
    return () => clearTimeout(timer);
  }, [patience, isWaiting]);
  return isLate && isWaiting;
}

/**
 * Whether a page shows its parts. It waits until all have answered or failed, so that nothing moves, but not for long. Then it stays: a
 * part that has failed is asked again, and must not take the page away.
 */
export function useReady(isSettled: boolean): boolean {
  const isLate = useLate();
  const isReady = useRef(false);
  isReady.current ||= isLate || isSettled;
  return isReady.current;
}
