// The balance of payments of the euro area with the rest of the world: by quarter, in millions of euros.
import * as z from 'zod';
import { daysBefore, quarterOf } from './periods.ts';
import { supply, type Provider, type ProviderCall } from './provider.ts';
import { optionalDate } from './query-fields.ts';
import { statisticsTable } from './statistics-table.ts';

const items = new Map([
  ['CA', 'current_account'],
  ['G', 'goods'],
  ['S', 'services'],
  ['IN1', 'primary_income'],
  ['IN2', 'secondary_income'],
]);

/** The euro area of 20 countries. It gets another code when a country joins. */
const usualArea = 'I9';

async function fetchRows(area: string, start: string, call: ProviderCall) {
  const key = `Q.N.${area}.W1.S1.S1.T.B.${[...items.keys()].join('+')}._Z._Z._Z.EUR._T._X.N.ALL`;
  const url = `https://data-api.ecb.europa.eu/service/data/BPS/${key}?startPeriod=${quarterOf(start)}&format=csvdata`;
  const found = await statisticsTable('ecb', url, ['REF_AREA', 'INT_ACC_ITEM'], call);
  return found.flatMap(({ REF_AREA: ofArea, INT_ACC_ITEM: item, date, value, power = 6 }) => {
    const field = items.get(item);
    return field !== undefined && ofArea.startsWith('I') ? [{ ofArea, date, field, value: value * 10 ** (power - 6) }] : [];
  });
}

export const ecb = (): Provider => ({
  name: 'ecb',
  website: 'https://data.ecb.europa.eu',
  models: {
    BalanceOfPayments: supply(z.object({ start_date: optionalDate }), async ({ start_date }, call) => {
      const start = start_date ?? daysBefore(call.now(), 3653);
      let values = await fetchRows(usualArea, start, call);
      const aYearAgo = daysBefore(call.now(), 365);
      if (start < aYearAgo && !values.some(({ date }) => date > aYearAgo)) {
        // The codes of areas are not confirmed by an answer yet.
        const all = await fetchRows('', start, call);
        const newest = all.toSorted((a, b) => b.date.localeCompare(a.date))[0];
        values = all.filter(({ ofArea }) => ofArea === newest?.ofArea);
      }
      const quarters = Map.groupBy(values, ({ date }) => date);
      return [...quarters]
        .toSorted(([a], [b]) => a.localeCompare(b))
        .map(([date, fields]) => ({ date, ...Object.fromEntries(fields.map(({ field, value }) => [field, value])) }));
    }),
  },
});
