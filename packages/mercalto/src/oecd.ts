// Statistics of countries. Each model is one table, and asks for all countries at once, since only 60 requests an hour are allowed.
import * as z from 'zod';
import { MarketDataError } from './market-data-error.ts';
import { unknownFormError } from './provider-requests.ts';
import { supply, type Provider, type ProviderCall, type Row } from './provider.ts';
import { optionalChoice, optionalDate, texts } from './query-fields.ts';
import { statisticsTable } from './statistics-table.ts';

// Not confirmed by an answer yet, as a whole.
const countryCodes = new Map(
  (
    'australia AUS austria AUT belgium BEL brazil BRA canada CAN chile CHL china CHN colombia COL costa_rica CRI czech_republic CZE ' +
    'denmark DNK estonia EST finland FIN france FRA germany DEU greece GRC hungary HUN iceland ISL india IND indonesia IDN ireland IRL ' +
    'israel ISR italy ITA japan JPN south_korea KOR latvia LVA lithuania LTU luxembourg LUX mexico MEX netherlands NLD new_zealand NZL ' +
    'norway NOR poland POL portugal PRT russia RUS saudi_arabia SAU slovak_republic SVK slovenia SVN south_africa ZAF spain ESP ' +
    'sweden SWE switzerland CHE turkey TUR united_kingdom GBR united_states USA'
  )
    .match(/\S+ \S+/g)
    ?.map((pair) => pair.split(' ') as [slug: string, code: string]),
);
const countryGroups = new Map([
  ['g20', 'G20'],
  ['g7', 'G7'],
]);

const priceTable = 'OECD.SDD.TPS,DSD_PRICES@DF_PRICES_ALL,1.0';
const financeTable = 'OECD.SDD.STES,DSD_STES@DF_FINMARK,'; // without a number, the newest version
const cycleTable = 'OECD.SDD.STES,DSD_STES@DF_CLI,';
const housePriceTable = 'OECD.ECO.MPD,DSD_AN_HOUSE_PRICES@DF_HOUSE_PRICES,1.0';

/** The rest of a key after country and frequency. The order of its places is not confirmed by an answer yet. */
const consumerPrices = { yoy: 'N.CPI.PA._T.N.GY', index: 'N.CPI.IX._T.N._Z', period: 'N.CPI.PC._T.N.G1' };
const rates = { short: 'IR3TIB.PA.....', long: 'IRLT.PA.....' };

const query = z.object({ country: texts, start_date: optionalDate });
type Query = z.infer<typeof query>;

interface Table {
  flow: string;
  key: string;
  frequency?: 'M' | 'Q';
  scale?: number;
  areas?: ReadonlyMap<string, string>;
}

async function fetchRows({ country, start_date }: Query, table: Table, call: ProviderCall): Promise<Row[]> {
  const { flow, key, frequency = 'M', scale = 1, areas = countryCodes } = table;
  const names = new Map(country.map((slug) => [codeOf(slug, areas), nameOf(slug)]));
  // Australia and New Zealand count consumer prices by the quarter.
  const often = flow === priceTable && (names.has('AUS') || names.has('NZL')) ? 'M+Q' : frequency;
  const since = start_date === undefined ? '' : `startPeriod=${start_date.slice(0, 7)}&`;
  const url = `https://sdmx.oecd.org/public/rest/data/${flow}/${[...names.keys()].join('+')}.${often}.${key}?${since}dimensionAtObservation=AllDimensions&format=csvfile`;
  const found = await statisticsTable('oecd', url, ['REF_AREA', 'FREQ'], call);
  const monthly = new Set(found.filter(({ FREQ }) => FREQ === 'M').map(({ REF_AREA }) => REF_AREA));
  const rows = new Map<string, { country: string; date: string; value: number }>();
  for (const { REF_AREA: area, FREQ, date, value } of found) {
    const name = names.get(area);
    if (name === undefined || (FREQ !== 'M' && monthly.has(area))) continue;
    const row = { country: name, date, value: value / scale };
    const known = rows.get(`${area} ${date}`);
    // The open places of a key may let in another measure: nothing tells which of the two was meant.
    if (known !== undefined && known.value !== row.value) throw unknownFormError('oecd', undefined, `two values for ${name} in ${date}`);
    rows.set(`${area} ${date}`, row);
  }
  return [...rows.values()].toSorted((a, b) => a.date.localeCompare(b.date));
}

function codeOf(slug: string, areas: ReadonlyMap<string, string>): string {
  const code = areas.get(slug.toLowerCase());
  if (code !== undefined) return code;
  throw new MarketDataError('invalid_query', `oecd knows no country "${slug}". It knows ${[...areas.keys()].join(', ')}.`);
}

/** "united_states" as "United States". */
const nameOf = (slug: string): string =>
  slug.toLowerCase().replace(/(^|_)([a-z])/g, (_, gap, letter: string) => (gap && ' ') + letter.toUpperCase());

const tableSupply = (table: Table) => supply(query, (wanted, call) => fetchRows(wanted, table, call));

export const oecd = (): Provider => ({
  name: 'oecd',
  website: 'https://data-explorer.oecd.org',
  models: {
    Cpi: supply(
      query.extend({ transform: optionalChoice(['yoy', 'index', 'period']), frequency: optionalChoice(['monthly']) }),
      ({ transform = 'index', ...wanted }, call) => fetchRows(wanted, { flow: priceTable, key: consumerPrices[transform] }, call),
    ),
    /** Consumer prices are the retail prices of a country: there is no other table of them. */
    RetailPrices: tableSupply({ flow: priceTable, key: consumerPrices.index }),
    InterestRates: supply(query.extend({ duration: optionalChoice(['short', 'long']) }), ({ duration = 'short', ...wanted }, call) =>
      fetchRows(wanted, { flow: financeTable, key: rates[duration], scale: 100 }, call),
    ),
    SharePriceIndex: tableSupply({ flow: financeTable, key: 'SHARE.IX.....' }),
    CompositeLeadingIndicator: supply(query.extend({ country: texts.default(['g20']) }), (wanted, call) =>
      fetchRows(wanted, { flow: cycleTable, key: 'LI...AA...H', areas: new Map([...countryGroups, ...countryCodes]) }, call),
    ),
    HousePriceIndex: tableSupply({ flow: housePriceTable, key: 'RHP.IX', frequency: 'Q' }),
  },
});
