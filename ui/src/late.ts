import { useEffect, useState } from 'preact/hooks';

const PATIENCE_MS = 1000;

/** So that nothing moves while the parts of a page arrive, and a silent one holds up the others only for a moment. */
export function useLate(): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  return isLate;
}
