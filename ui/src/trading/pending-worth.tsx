import { LoadingOutline } from '../answer.tsx';
import { useLate } from '../late.ts';
import { MoneyTag } from '../money-tag.tsx';
import type { Account } from '../trading-queries.ts';

/** In the place of what the owner has, while an account is slow to say so. */
export function PendingWorth({ accounts }: { accounts: readonly Account[] }) {
  const isLate = useLate();
  if (!isLate) return <LoadingOutline />;
  return (
    <section class="card wide" aria-label="What you own">
      {[true, false]
        .filter((isReal) => accounts.some((account) => account.isReal === isReal))
        .map((isReal) => (
          <p key={isReal}>
            <MoneyTag of={{ isReal }} /> <span class="quiet">is being asked</span>
          </p>
        ))}
    </section>
  );
}
