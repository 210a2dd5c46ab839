import type { ComponentChildren, JSX } from 'preact';
import { useStoredAccounts, useTradingMode } from '../trading-queries.ts';

/** Stands where an account would be. While trading is switched off there may be some that nobody sees. */
export function NoAccount({ children }: { children: ComponentChildren }): JSX.Element {
  const { data: stored = [] } = useStoredAccounts();
  const { data: policy } = useTradingMode();
  if (policy?.mode !== 'lite' || stored.length === 0) return <>{children}</>;
  return (
    <p>
      Trading is switched off, so your accounts are not connected. <a href="/settings/trading">Change that</a>
    </p>
  );
}
