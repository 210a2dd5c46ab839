import { useQueries, useQuery } from '@tanstack/preact-query';
import { moment, money } from '../format.ts';
import { MoneyTag } from '../money-tag.tsx';
import { worthQuery } from '../orders/order-queries.ts';
import type { Account } from '../trading-queries.ts';
import { curveQuery } from './worth-queries.ts';

/** In the place of what the owner has, while an account is slow to say so. The others are asked by themselves: the sum of all waits for it. */
export function PendingWorth({ accounts }: { accounts: readonly Account[] }) {
  const last = useQuery(curveQuery()).data?.at(-1);
  const answers = useQueries({ queries: accounts.map(({ id }) => worthQuery(id)) });
  if (accounts.length === 0) return null;
  const current = accounts.map(({ id, isReal }, index) => {
    const { netLiquidation, baseCurrency } = answers[index]?.data ?? {};
    return { id, isReal, worth: baseCurrency === 'USD' ? Number(netLiquidation) : NaN };
  });
  return (
    <section class="card wide" aria-label="What you own">
      {[true, false].map((isReal) => {
        const ofKind = current.filter((account) => account.isReal === isReal);
        if (ofKind.length === 0) return null;
        const isPending = ofKind.some(({ worth }) => Number.isNaN(worth));
        // No number while one of them was never known.
        const total = ofKind.reduce((sum, { id, worth }) => sum + (isPending ? Number(last?.accounts[id]) : worth), 0);
        return (
          <div key={isReal}>
            <p>
              <MoneyTag of={{ isReal }} /> {isPending && <span class="quiet">is being asked</span>}
            </p>
            {Number.isFinite(total) && (
              <p class="figure">
                {money(String(total))} <small>USD{isPending && last && `, last known ${moment(Date.parse(last.timestamp))}`}</small>
              </p>
            )}
          </div>
        );
      })}
    </section>
  );
}
