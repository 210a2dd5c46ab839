import { useEffect, useState } from 'preact/hooks';

const LATE_AFTER_MS = 2000;

/** True after `patience` ms. Pages wait that long for all their parts, so that nothing moves, and then show what they have. */
export function useLate(patience = LATE_AFTER_MS): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), patience);
    return () => clearTimeout(timer);
  }, [patience]);
  return isLate;
}
