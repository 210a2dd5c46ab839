import { plain } from '@corvask/base/plain-words.ts';
import { isDollar, needsRate } from '@corvask/uta-protocol/currency-worth.ts';
import { useQuery } from '@tanstack/preact-query';
import { ratesQuery } from '../orders/order-queries.ts';

/** Beside what was reckoned from one of these currencies into another, at a rate of which nobody has told for days. */
export function OldRates({ of }: { of: readonly string[] }) {
  const currencies = new Set(of.map((currency) => (isDollar(currency) ? 'USD' : currency)));
  const { data = [] } = useQuery(ratesQuery(currencies.size < 2 ? '' : [...currencies].filter(needsRate).toSorted().join()));
  return data
    .filter(({ source, isOld, isUnknown }) => (isOld || source === 'default') && !isUnknown)
    .map(({ currency, rate, updatedAt }) => (
      <p key={currency} class="small quiet">
        {plain(`${currency}: using the rate ${rate} of ${updatedAt.slice(0, 10)}`)}
      </p>
    ));
}
