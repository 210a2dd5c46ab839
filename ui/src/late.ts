import { useEffect, useState } from 'preact/hooks';

const PATIENCE_MS = 1000;

/** So that nothing moves while the parts of a page arrive, and a silent one holds up the others only for a moment. */
export function useLate(patience = PATIENCE_MS): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), patience);
    return () => clearTimeout(timer);
  }, [patience]);
  return isLate;
}
