import { useQuery } from '@tanstack/preact-query';
import { moment, money } from '../format.ts';
import { MoneyTag } from '../money-tag.tsx';
import type { Account } from '../trading-queries.ts';
import { curveQuery } from './worth-queries.ts';

/** In the place of what the owner has, while an account is slow to say so. */
export function PendingWorth({ accounts }: { accounts: readonly Account[] }) {
  const last = useQuery(curveQuery()).data?.at(-1);
  if (accounts.length === 0) return null;
  return (
    <section class="card wide" aria-label="What you own">
      {[true, false].map((isReal) => {
        const values = accounts.filter((account) => account.isReal === isReal).map(({ id }) => Number(last?.accounts[id]));
        if (values.length === 0) return null;
        const total = values.reduce((sum, value) => sum + value, 0); // no number while one of them isn't known
        return (
          <div key={isReal}>
            <p>
              <MoneyTag of={{ isReal }} /> <span class="quiet">is being asked</span>
            </p>
            {last && Number.isFinite(total) && (
              <p class="figure">
                {money(String(total))} <small>USD, last known {moment(Date.parse(last.timestamp))}</small>
              </p>
            )}
          </div>
        );
      })}
    </section>
  );
}
