// Net positions of the primary dealers, from the bank in New York: by week, in millions of dollars.
import * as z from 'zod';
import { requireAnyAnswer } from './all-series.ts';
import { figureOf } from './figure.ts';
import { cachedFor } from './cached-for.ts';
import { MarketDataError } from './market-data-error.ts';
import { supply, type Supply } from './provider.ts';
import { periodQuery } from './query-fields.ts';

const address = 'https://markets.newyorkfed.org/api/pd';

/** How the keys of a kind of security begin. Not confirmed by an answer yet, and neither are the forms of the answers. */
const kinds = {
  treasury_total: /^PDPOS(GS|TIPS)/,
  agency_total: /^PDPOSFGS/,
  mbs_total: /^PDPOSMBS/,
  corporate_total: /^PDPOSCS/,
  abs_total: /^PDPOSABS/,
};

const listSchema = z.object({ pd: z.object({ timeseries: z.array(z.object({ keyid: z.string(), description: z.string() })).min(1) }) });
const seriesSchema = z.object({
  pd: z.object({ timeseries: z.array(z.object({ asofdate: z.string(), keyid: z.string(), value: z.unknown() })) }),
});

export function dealerPositions(): Supply {
  /** The keys that may be added up: the list also has their totals, and parts of them. */
  const netKeys = cachedFor(86_400_000, async (call) => {
    const { pd } = await call.json(`${address}/list/timeseries.json`, listSchema);
    const single = pd.timeseries.filter(({ description }) => /\bnet\b/i.test(description) && !/\btotal\b|of which/i.test(description));
    return [...new Set(single.map(({ keyid }) => keyid))];
  });

  return supply(periodQuery, async ({ start_date = '', end_date = '9999' }, call) => {
    const keys = await netKeys(call);
    const requestedSeries = Object.entries(kinds).flatMap(([kind, pattern]) => {
      const own = keys.filter((key) => pattern.test(key));
      return own.length === 0 ? [] : [{ kind, answer: call.json(`${address}/get/${own.join('_')}.json`, seriesSchema) }];
    });
    if (requestedSeries.length === 0) throw new MarketDataError('refused', 'federal_reserve lists no net positions of dealers any more');
    const answers = await requireAnyAnswer(requestedSeries.map(({ answer }) => answer));

    const weeks = new Map<string, Map<string, number>>();
    const counted = new Set<string>(); // what is told twice is no second position
    for (const [index, { kind }] of requestedSeries.entries()) {
      for (const { asofdate, keyid, value } of answers[index]?.pd.timeseries ?? []) {
        const amount = figureOf(value); // "*" is withheld
        if (asofdate < start_date || asofdate > end_date || amount === undefined || counted.has(`${asofdate} ${keyid}`)) continue;
        counted.add(`${asofdate} ${keyid}`);
        const week = weeks.get(asofdate) ?? new Map<string, number>();
        weeks.set(asofdate, week.set(kind, (week.get(kind) ?? 0) + amount));
      }
    }
    return [...weeks]
      .toSorted(([a], [b]) => a.localeCompare(b))
      .map(([date, totals]) => ({
        date,
        // A sum without one of its parts would be no sum.
        ...(totals.size === requestedSeries.length && {
          total_net_position: [...totals.values()].reduce((sum, amount) => sum + amount, 0),
        }),
        ...Object.fromEntries(totals),
      }));
  });
}
