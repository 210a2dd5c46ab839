// Ships in the ports and straits of the world, as satellites count them.
import * as z from 'zod';
import { figureOf } from './figure.ts';
import { MarketDataError } from './market-data-error.ts';
import { namedFields, type FieldNames } from './named-fields.ts';
import { dayOf, daysBefore } from './periods.ts';
import { supply, type Provider, type ProviderCall, type Row } from './provider.ts';
import { optionalText, periodQuery, text } from './query-fields.ts';

const address = 'https://services9.arcgis.com/weJ1QsnbMYJlCHdG/arcgis/rest/services';
/** Of up to 1000 rows each. */
const maxPages = 20;

const place = z.looseObject({ portid: z.string(), portname: z.string() });
const dayRecord = place.extend({ year: z.number(), month: z.number(), day: z.number() });
interface Page<T> {
  features: { attributes: T }[];
  exceededTransferLimit?: boolean | undefined;
}
const pageSchema = <T>(attributes: z.ZodType<T>) =>
  z.object({ features: z.array(z.object({ attributes })), exceededTransferLimit: z.boolean().optional() });
const [places, days] = [pageSchema(place), pageSchema(dayRecord)];

/** A condition on the place. Whatever is no letter or digit stands for any sign, so that no word can end the condition. */
function placeCondition(words: string): string {
  const word = words.toLowerCase();
  if (/^(port|chokepoint)\d+$/.test(word)) return `portid = '${word}'`;
  return `LOWER(portname) LIKE '%${word.replace(/[^\p{L}\p{N}]/gu, '_')}%'`;
}

async function fetchAllPages<T>(
  service: string,
  query: Record<string, string>,
  page: z.ZodType<Page<T>>,
  call: ProviderCall,
): Promise<T[]> {
  const rows: T[] = [];
  for (let read = 0; read < maxPages; read += 1) {
    const params = { ...query, outFields: '*', returnGeometry: 'false', outSR: '4326', f: 'json', resultOffset: String(rows.length) };
    const url = `${address}/${service}/FeatureServer/0/query?${new URLSearchParams(params).toString()}`;
    const { features, exceededTransferLimit } = await call.json(url, page);
    rows.push(...features.map(({ attributes }) => attributes));
    if (!exceededTransferLimit || features.length === 0 || query['resultRecordCount'] !== undefined) return rows;
  }
  throw new MarketDataError('invalid_query', 'imf has too many rows for this: name one place, or a shorter time');
}

interface Days {
  start_date?: string | undefined;
  end_date?: string | undefined;
}

function fetchDays(service: string, words: string | undefined, { start_date, end_date }: Days, call: ProviderCall) {
  const where = [
    ...(words === undefined ? [] : [placeCondition(words)]),
    `date >= DATE '${start_date ?? daysBefore(Date.parse(end_date ?? '') || call.now(), 90)}'`,
    ...(end_date === undefined ? [] : [`date <= DATE '${end_date}'`]),
  ];
  return fetchAllPages(service, { where: where.join(' AND '), orderByFields: 'date,portname' }, days, call);
}

/** Its parts belong to no time zone. */
const dateOf = ({ year, month, day }: z.infer<typeof dayRecord>): string => dayOf(Date.UTC(year, month - 1, day));

const shipTypes = ['container', 'dry_bulk', 'general_cargo', 'roro', 'tanker'] as const;
/** Our name for a figure of each type of ship, by theirs. */
const fieldsByShipType = (ours: string, theirs: string): FieldNames =>
  Object.fromEntries(shipTypes.map((type) => [`${ours}_${type}`, `${theirs}_${type}`]));

const straitFields = { volume: 'capacity', ...fieldsByShipType('vessels', 'n'), ...fieldsByShipType('volume', 'capacity') };
const portFields = {
  country: 'country',
  port_calls: 'portcalls',
  import: 'import',
  export: 'export',
  ...fieldsByShipType('port_calls', 'portcalls'),
  ...fieldsByShipType('import', 'import'),
  ...fieldsByShipType('export', 'export'),
};
const portInfoFields = {
  port_id: 'portid',
  name: 'portname',
  full_name: 'fullname',
  country: 'country',
  country_code: 'ISO3',
  continent: 'continent',
  latitude: 'lat',
  longitude: 'lon',
  vessels_total: 'vessel_count_total',
  vessels_container: 'vessel_count_container',
  vessels_dry_bulk: 'vessel_count_dry_bulk',
  vessels_general_cargo: 'vessel_count_general_cargo',
  vessels_roro: 'vessel_count_RoRo',
  vessels_tanker: 'vessel_count_tanker',
  top_industry: 'industry_top1',
  share_of_country_import: 'share_country_maritime_import',
  share_of_country_export: 'share_country_maritime_export',
  locode: 'LOCODE',
};

/** All ships; nothing when those of a type are not told. */
function shipCount(row: Row): number | undefined {
  const total = figureOf(row['n_total']);
  const byTypes = shipTypes.flatMap((type) => figureOf(row[`n_${type}`]) ?? []);
  return total ?? (byTypes.length === shipTypes.length ? byTypes.reduce((sum, ships) => sum + ships) : undefined);
}

export const imf = (): Provider => ({
  name: 'imf',
  website: 'https://portwatch.imf.org',
  models: {
    ShippingChokepointVolume: supply(periodQuery.extend({ chokepoint: optionalText }), async ({ chokepoint, ...dates }, call) => {
      const rows = await fetchDays('Daily_Chokepoints_Data', chokepoint, dates, call);
      return rows.map((row) => ({
        date: dateOf(row),
        chokepoint: row.portname,
        chokepoint_id: row.portid,
        vessels_total: shipCount(row),
        ...namedFields(straitFields, row),
      }));
    }),

    ShippingPortInfo: supply(z.object({ port: optionalText }), async ({ port }, call) => {
      const query = {
        where: port === undefined ? '1=1' : placeCondition(port),
        orderByFields: 'vessel_count_total DESC',
        resultRecordCount: '50',
      };
      return (await fetchAllPages('PortWatch_ports_database', query, places, call)).map((row) => namedFields(portInfoFields, row));
    }),

    ShippingPortVolume: supply(periodQuery.extend({ port: text }), async ({ port, ...dates }, call) => {
      // It has two names, and which of them lasts is not confirmed by an answer yet.
      const rows = await fetchDays('Daily_Trade_Data', port, dates, call).catch((error: unknown) => {
        if (!(error instanceof MarketDataError) || error.code !== 'refused') throw error;
        return fetchDays('Daily_Ports_Data', port, dates, call);
      });
      return rows.map((row) => ({ date: dateOf(row), port: row.portname, port_id: row.portid, ...namedFields(portFields, row) }));
    }),
  },
});
