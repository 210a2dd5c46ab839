/**
 * Keeps a fixed table of labour series that the search in `bls.ts` filters without asking the
 * service. A query's words are looked for in a row's id, title and extra words joined, and what
 * comes back is the id and title: the extra words decide what is found but are never shown. Words
 * that several rows share come from three constants, so such a group answers to the same terms.
 * Requests for data don't consult the table, so an id that it lacks can still be asked for.
 */
interface BlsSeries {
  symbol: string;
  title: string;
  /** Words that the title lacks. */
  searchWords?: string;
}

/**
 * The CPI titles say neither "inflation" nor "prices". With these words "Inflation gasoline" finds
 * CUUR0000SETB01: the first word matches here, the second in its title.
 */
const prices = 'inflation consumer prices';
/**
 * Shared by payrolls and earnings, so "wages" finds the head counts too.
 */
const pay = 'jobs employment wages';
/**
 * Shares "inflation" with the CPI rows, so that word finds both kinds, while "producer" leaves
 * just the PPI ones.
 */
const costs = 'inflation producer prices';

/** The series that are asked for most. Not all of the ids are confirmed by an answer yet. */
export const blsSeries: readonly BlsSeries[] = [
  { symbol: 'CUSR0000SA0', title: 'CPI, all items, seasonally adjusted', searchWords: prices },
  { symbol: 'CUUR0000SA0', title: 'CPI, all items, not adjusted', searchWords: prices },
  { symbol: 'CUSR0000SA0L1E', title: 'CPI less food and energy (core), seasonally adjusted', searchWords: prices },
  { symbol: 'CUUR0000SA0L1E', title: 'CPI less food and energy (core), not adjusted', searchWords: prices },
  { symbol: 'CUUR0000SAF1', title: 'CPI, food', searchWords: prices },
  { symbol: 'CUUR0000SETB01', title: 'CPI, gasoline', searchWords: prices },
  { symbol: 'CUUR0000SAH1', title: 'CPI, shelter', searchWords: `${prices} rent housing` },
  { symbol: 'CUUR0000SAM', title: 'CPI, medical care', searchWords: `${prices} health` },
  { symbol: 'LNS14000000', title: 'Unemployment rate', searchWords: 'jobs' },
  { symbol: 'LNS13327709', title: 'Unemployment, widest measure (U-6)', searchWords: 'jobs rate' },
  { symbol: 'LNS13000000', title: 'Unemployed persons, thousands', searchWords: 'jobs unemployment' },
  { symbol: 'LNS12000000', title: 'Employed persons, thousands', searchWords: 'jobs employment' },
  { symbol: 'LNS11000000', title: 'Labor force, thousands' },
  { symbol: 'LNS11300000', title: 'Labor force participation rate' },
  { symbol: 'LNS12300000', title: 'Employment-population ratio', searchWords: 'jobs' },
  { symbol: 'CES0000000001', title: 'Nonfarm payrolls, thousands', searchWords: pay },
  { symbol: 'CES0500000001', title: 'Private payrolls, thousands', searchWords: pay },
  { symbol: 'CES0500000003', title: 'Average hourly earnings, private', searchWords: pay },
  { symbol: 'JTS000000000000000JOL', title: 'JOLTS job openings, thousands', searchWords: 'jobs vacancies' },
  { symbol: 'JTS000000000000000HIL', title: 'JOLTS hires', searchWords: 'jobs' },
  { symbol: 'JTS000000000000000QUL', title: 'JOLTS quits', searchWords: 'jobs' },
  { symbol: 'JTS000000000000000TSL', title: 'JOLTS total separations', searchWords: 'jobs' },
  { symbol: 'JTS000000000000000LDL', title: 'JOLTS layoffs and discharges', searchWords: 'jobs' },
  { symbol: 'WPSFD4', title: 'PPI, final demand, seasonally adjusted', searchWords: costs },
  { symbol: 'WPUFD4', title: 'PPI, final demand, not adjusted', searchWords: costs },
  { symbol: 'PRS85006092', title: 'Productivity, nonfarm business, change in percent, yearly rate' },
  { symbol: 'PRS85006112', title: 'Unit labor costs, nonfarm business, change in percent, yearly rate', searchWords: 'wages' },
];
