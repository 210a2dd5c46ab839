// Research on economies, shipping and central banks: each tool is one query of one provider.
import * as z from 'zod';
import type { MarketDataClient } from '../domain/market-data/clients/market-data-client.ts';
import { researchTool, wholeNumber } from './research-tool.ts';

/**
 * The base of the free-text arguments below. It checks neither length nor format, so an empty
 * string or a date such as 2026-13-40 fits the schema and goes into the query as written. Zod's
 * describe returns a new schema and leaves this one as it is, which is why so many fields can
 * start from it with different descriptions.
 */
const text = z.string();
/**
 * The name is in snake_case because it is also the name of the argument: the shapes below use the
 * shorthand, and the callbacks spread the input into the query under the same key. Renaming the
 * constant alone would rename the argument. Tools in which the start means something else, such as
 * BLS, where only the year counts, describe their own field instead.
 */
const start_date = text.optional().describe('Start date YYYY-MM-DD');
/**
 * Nothing here compares it with start_date, so an end before the start fits the schema. Several
 * tools, among them those for prices and rates by country, offer only a start, and their queries
 * then carry no end at all.
 */
const end_date = text.optional().describe('End date YYYY-MM-DD');
/**
 * Required wherever it is used as it stands. It is free text and not an enum, so "United States"
 * fits the schema as well as "united_states", and only the description asks for the right form.
 * economyLeadingIndicator has a field of its own because there the country may be left out or be a
 * group such as "g7".
 */
const country = text.describe('Country in snake_case, e.g. "united_states", "china", "germany"');
/**
 * For the keyword searches of FRED and BLS. The 100 stands only in the description: the schema
 * sets no default, so a call without a limit sends a query without one. economyFredSeries does not
 * share this field, since its limit counts the latest observations of each series and not the hits
 * of a search.
 */
const maxResults = wholeNumber.optional().describe('Max results to return (default: 100)');
/**
 * A whole sentence with its own full stop, placed in the descriptions of economyCountryCpi and
 * economyCountryRates. It informs the model and checks nothing. The description of
 * economyCountryRetail only says "The same countries" after naming economyCountryCpi, so it relies
 * on this sentence being in that one.
 */
const countries = 'About 36 countries, named in snake_case (united_states, united_kingdom, china, japan, ...).';

/**
 * Two clients, because the two EIA tools, for the energy outlook and the petroleum status, query
 * the commodity client. All the other tools below use economy.
 */
interface Clients {
  economy: MarketDataClient<'economy'>;
  commodity: MarketDataClient<'commodity'>;
}

/**
 * The position of the keys in each query matters. provider comes after the spread input, so an
 * argument can never replace it; the same holds for the monthly frequency of economyCountryCpi.
 * Defaults come before it, so that an argument does replace them: {country: 'china'} asks for
 * transform 'yoy', while {country: 'china', transform: 'index'} asks for 'index'.
 * economyCountryRates treats duration 'short' in the same way. Since the whole input is spread, a
 * field added to a shape reaches the client without a change to the callback, and has to carry the
 * name that the client expects.
 */
export const createEconomyTools = ({ economy, commodity }: Clients) => ({
  economyFredSearch: researchTool(
    'Search FRED for economic data series. Returns id, title, frequency, units and seasonal adjustment. This is how you find the id for economyFredSeries (unemployment → UNRATE, CPI → CPIAUCSL). Keywords match titles and tags, so a common term gives dozens of hits.',
    { query: text.describe('Keywords'), limit: maxResults },
    { query: 'unemployment' },
    (input) => economy.fredSearch({ ...input, provider: 'federal_reserve' }),
  ),

  economyFredSeries: researchTool(
    'Get the observations of one or more FRED series; several ids are merged into one result by date. start_date and end_date select a window; with a limit you get the latest N observations of it. Find ids with economyFredSearch.',
    {
      symbol: text.describe('FRED series id, or comma-separated ids for multi-series merge'),
      start_date,
      end_date,
      limit: wholeNumber.optional().describe('How many of the latest observations of each series'),
      frequency: text.optional().describe('Aggregate to a lower frequency: "m" (monthly), "q" (quarterly), "a" (annual), ...'),
    },
    { symbol: 'UNRATE', limit: 12 },
    (input) => economy.fredSeries({ ...input, provider: 'federal_reserve' }),
  ),

  economyFredRegional: researchTool(
    "Get a cross-section of US regions from FRED for one date: one row per region (about 50 states, DC and territories) with name, code and value. For one region over time use economyFredSeries with that region's own series id.",
    {
      symbol: text.describe('Regional series id, e.g. "WIPCPI" (per-capita personal income)'),
      date: text.optional().describe('Observation date YYYY-MM-DD (defaults to latest available)'),
      region_type: text.optional().describe('"state" (default), "msa" or "county"'),
      start_date: text.optional().describe('Start date for ranged queries (optional)'),
    },
    { symbol: 'WIPCPI' },
    (input) => economy.fredRegional({ ...input, provider: 'federal_reserve' }),
  ),

  economyBlsSearch: researchTool(
    'Search a small, hand-maintained catalogue of common BLS series (CPI, unemployment, payrolls, JOLTS, PPI, productivity). BLS itself offers no search, so a missing hit does not mean a missing series.',
    { query: text.describe('Keyword'), limit: maxResults },
    { query: 'CPI' },
    (input) => economy.getBlsSearch({ ...input, provider: 'bls' }),
  ),

  economyBlsSeries: researchTool(
    'Get BLS series in long form: one row per date and series id with one value column (FRED gives one row per date instead). Covers the last 10 years by default; unavailable observations are dropped.',
    {
      symbol: text.describe('BLS series id, or comma-separated ids for multi-series'),
      start_date: text.optional().describe('Start date YYYY-MM-DD (only year is used; default: 10 years ago)'),
      end_date: text.optional().describe('End date YYYY-MM-DD (only year is used; default: current year)'),
    },
    { symbol: 'LNS14000000' },
    (input) => economy.getBlsSeries({ ...input, provider: 'bls' }),
  ),

  economyEnergyOutlook: researchTool(
    'Get the EIA Short-Term Energy Outlook: about 10 years of monthly values. The forecast flag marks months that have not ended; the last month or two before may still be estimates.',
    {
      category: z.enum(['crude_oil_price', 'gasoline_price', 'natural_gas_price', 'crude_oil_production', 'petroleum_consumption']),
      start_date,
      end_date,
    },
    { category: 'crude_oil_price' },
    (input) => commodity.getEnergyOutlook({ ...input, provider: 'eia' }),
  ),

  economyPetroleumStatus: researchTool(
    'Get the EIA Weekly Petroleum Status Report: about 5 years of weekly realised values, published on Wednesdays, without forecasts.',
    {
      category: z.enum(['crude_oil_production', 'crude_oil_stocks', 'gasoline_stocks', 'distillate_stocks', 'refinery_utilization']),
      start_date,
      end_date,
    },
    { category: 'crude_oil_stocks' },
    (input) => commodity.getPetroleumStatus({ ...input, provider: 'eia' }),
  ),

  economyCountryCpi: researchTool(
    `Get a country's monthly consumer prices. ${countries} With transform "yoy" (default) the value is the year-over-year rate in percent (3.81 means +3.81%); "period" is month over month, "index" the index level.`,
    { country, transform: z.enum(['yoy', 'period', 'index']).optional(), start_date },
    { country: 'china' },
    (input) => economy.getCPI({ transform: 'yoy', ...input, frequency: 'monthly', provider: 'oecd' }),
  ),

  economyCountryRates: researchTool(
    `Get a country's interest rates: "short" (default) is the 3-month interbank rate, "long" the 10-year government bond yield. Values are decimal fractions (0.0372 means 3.72%). ${countries}`,
    { country, duration: z.enum(['short', 'long']).optional(), start_date },
    { country: 'japan', duration: 'long' },
    (input) => economy.getInterestRates({ duration: 'short', ...input, provider: 'oecd' }),
  ),

  economyLeadingIndicator: researchTool(
    'Get the OECD Composite Leading Indicator, monthly. It anticipates turning points of the economy by about 6 to 9 months; 100 is the long-term trend.',
    { country: text.optional().describe('Country in snake_case, or a group: "g20" (default), "g7"'), start_date },
    { country: 'united_states' },
    (input) => economy.getCompositeLeadingIndicator({ ...input, provider: 'oecd' }),
  ),

  economyPortSearch: researchTool(
    'Search the 1,802 ports of IMF PortWatch (from satellite AIS data): id, name, country, continent, coordinates and total vessel count. Needs no key.',
    { port: text.optional().describe('Port name fragment or id (omit for the busiest ports)') },
    { port: 'shanghai' },
    (input) => economy.getPortInfo({ ...input, provider: 'imf' }),
  ),

  economyPortVolume: researchTool(
    'Get the daily port calls by vessel type and the estimated imports and exports in metric tons. Updated weekly on Tuesdays, a few days behind. A name fragment matches every sub-port of a large harbour.',
    { port: text.describe('Port name fragment or id'), start_date, end_date },
    { port: 'rotterdam', start_date: '2026-05-01' },
    (input) => economy.getPortVolume({ ...input, provider: 'imf' }),
  ),

  economyChokepointVolume: researchTool(
    'Get the daily vessel counts by type and the trade volume in metric tons through the 24+ maritime chokepoints. Names such as suez, panama, hormuz, malacca, bab el-mandeb, bosporus, gibraltar, dover and cape of good hope match. Without a chokepoint you get all of them: use a short date range then.',
    { chokepoint: text.optional().describe('Name fragment or id (omit for all chokepoints)'), start_date, end_date },
    { chokepoint: 'suez', start_date: '2026-05-01' },
    (input) => economy.getChokepointVolume({ ...input, provider: 'imf' }),
  ),

  economyCountryRetail: researchTool(
    `Get a country's monthly index of retail prices, which is the index of economyCountryCpi for all items. The same countries.`,
    { country, start_date },
    { country: 'united_states' },
    (input) => economy.getRetailPrices({ ...input, provider: 'oecd' }),
  ),

  economyCountryHousePrices: researchTool(
    "Get a country's quarterly real house price index, 2015 = 100.",
    { country, start_date },
    { country: 'united_states' },
    (input) => economy.getHousePriceIndex({ ...input, provider: 'oecd' }),
  ),

  economyCountrySharePrices: researchTool(
    "Get a country's monthly share price index, 2015 = 100. Use it to compare countries, not for price levels.",
    { country, start_date },
    { country: 'japan' },
    (input) => economy.getSharePriceIndex({ ...input, provider: 'oecd' }),
  ),

  economyEuroAreaBop: researchTool(
    'Get the balance of payments of the euro area from the ECB: quarterly, in EUR millions (current account, goods, services, primary and secondary income).',
    { start_date },
    {},
    (input) => economy.getBalanceOfPayments({ ...input, provider: 'ecb' }),
  ),

  economyFomcDocuments: researchTool(
    "Get links to FOMC statements, minutes and projections {date, title, type, url}, newest first, from the Federal Reserve's calendar. Fetch the url yourself to read a document.",
    { start_date: text.optional().describe('Earliest meeting date YYYY-MM-DD (optional)') },
    {},
    (input) => economy.getFomcDocuments({ ...input, provider: 'federal_reserve' }),
  ),

  economyFedBalanceSheet: researchTool(
    "Get the Fed's weekly holdings (H.4.1 through FRED) in USD millions: Treasuries, MBS, agency debt, total assets. Needs a FRED key.",
    { date: text.optional().describe('Pin a specific week YYYY-MM-DD (optional; default recent history)') },
    {},
    (input) => economy.getCentralBankHoldings({ ...input, provider: 'federal_reserve' }),
  ),

  economyDealerPositioning: researchTool(
    'Get the net positions of the NY Fed primary dealers: weekly, in USD millions by asset class (treasury_total, mbs_total, corporate_total, abs_total, agency_total) and their sum total_net_position.',
    { start_date, end_date },
    { start_date: '2025-01-01' },
    (input) => economy.getPrimaryDealerPositioning({ ...input, provider: 'federal_reserve' }),
  ),
});
