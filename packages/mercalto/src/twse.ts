// The shares of Taiwan, listed and over the counter. Both exchanges answer the whole market at once, so their lists are kept.
import * as z from 'zod';
import { requireAnyAnswer } from './all-series.ts';
import { figureOf, fractionOf } from './figure.ts';
import { cachedFor } from './cached-for.ts';
import { namedFields } from './named-fields.ts';
import { unknownFormError } from './provider-requests.ts';
import { supply, type Provider, type Row, type Supply } from './provider.ts';
import { symbolQuery, text } from './query-fields.ts';

const listLifeMs = 6 * 3_600_000;
const cell = z.unknown().transform((value) => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''));
const rowsSchema = z.array(z.record(z.string(), cell)).min(1);

/** The rows of a market by the number of their share. */
const table = (url: string, code: string) =>
  cachedFor(listLifeMs, async (call) => {
    const rows = (await call.json(url, rowsSchema)).flatMap((row) => {
      const number = row[code];
      return number ? [[number, row] as const] : [];
    });
    if (rows.length === 0) throw unknownFormError('twse', undefined, `no field ${code}`);
    return new Map(rows);
  });

const exchangeAddress = 'https://openapi.twse.com.tw/v1';
const otcAddress = 'https://www.tpex.org.tw/openapi/v1';

/** What the two exchanges call the same things. The second's addresses and names are not confirmed by an answer yet. */
const markets = () =>
  [
    {
      suffix: '.TW',
      exchange: 'TWSE',
      quotes: table(`${exchangeAddress}/exchangeReport/STOCK_DAY_ALL`, 'Code'),
      name: 'Name',
      metrics: table(`${exchangeAddress}/exchangeReport/BWIBBU_ALL`, 'Code'),
      metricFields: {
        pe_ratio: ['PEratio', figureOf],
        dividend_yield: ['DividendYield', fractionOf],
        price_to_book: ['PBratio', figureOf],
      },
      companies: table(`${exchangeAddress}/opendata/t187ap03_L`, '公司代號'),
      companyFields: {
        name: '公司名稱',
        short_name: '公司簡稱',
        english_name: '英文簡稱',
        address: '住址',
        chairman: '董事長',
        ceo: '總經理',
        founded: ['成立日期', isoDay],
        listed: ['上市日期', isoDay],
        paid_in_capital: '實收資本額',
        website: '網址',
      },
    },
    {
      suffix: '.TWO',
      exchange: 'TPEx',
      quotes: table(`${otcAddress}/tpex_mainboard_quotes`, 'SecuritiesCompanyCode'),
      name: 'CompanyName',
      metrics: table(`${otcAddress}/tpex_mainboard_peratio_analysis`, 'SecuritiesCompanyCode'),
      metricFields: {
        pe_ratio: ['PriceEarningRatio', figureOf],
        dividend_yield: ['YieldRatio', fractionOf],
        price_to_book: ['PriceBookRatio', figureOf],
      },
      companies: table(`${otcAddress}/mopsfin_t187ap03_O`, 'SecuritiesCompanyCode'),
      companyFields: {
        name: 'CompanyName',
        short_name: 'CompanyAbbreviation',
        address: 'Address',
        chairman: 'Chairman',
        website: 'WebAddress',
      },
    },
  ] as const;

/** "20260313", or "1150313" in years of the Republic. */
function isoDay(written: unknown): string | undefined {
  const [, year, month, day] = /^(\d{3,4})\/?(\d\d)\/?(\d\d)$/.exec(String(written)) ?? [];
  return year && `${year.length === 4 ? year : Number(year) + 1911}-${month}-${day}`;
}

const codeOf = (symbol: string): string => symbol.trim().replace(/\.two?$/i, '');

/** `prices` are those of a provider that knows the same symbols: the exchange itself gives one month of one share at a time. */
export function twse(prices: Supply): Provider {
  const both = markets();
  const marketOf = (symbol: string) => (/\.two$/i.test(symbol) ? both[1] : both[0]);
  return {
    name: 'twse',
    website: 'https://www.twse.com.tw',
    vendorMeta: {
      coverage: 'Shares and funds of Taiwan, listed and over the counter.',
      howToUse: 'Search by number (2330) or Chinese name (台積電). Symbols read 2330.TW or 6488.TWO. Bars are those of yfinance.',
    },
    models: {
      EquitySearch: supply(z.object({ query: text }), async ({ query }, call) => {
        const word = codeOf(query).toLowerCase();
        const answers = await requireAnyAnswer(both.map(({ quotes }) => quotes(call)));
        return both.flatMap(({ suffix, exchange, name: field }, index) =>
          [...(answers[index] ?? [])].flatMap(([code, row]): Row[] => {
            const name = row[field] || code;
            // Longer codes are warrants.
            const isFound = code.length <= 6 && `${code}\n${name}`.toLowerCase().includes(word);
            return isFound ? [{ symbol: code + suffix, name, exchange }] : [];
          }),
        );
      }),

      EquityPriceHistorical: prices,

      EquityProfile: supply(symbolQuery, async ({ symbol }, call) => {
        const { companies, companyFields } = marketOf(symbol);
        const company = (await companies(call)).get(codeOf(symbol));
        return company === undefined ? [] : [{ symbol, ...namedFields(companyFields, company) }];
      }),

      EquityFundamentalMetrics: supply(symbolQuery, async ({ symbol }, call) => {
        const { metrics, metricFields } = marketOf(symbol);
        const figures = namedFields(metricFields, (await metrics(call)).get(codeOf(symbol))); // a company with a loss has "-" for a ratio
        return Object.keys(figures).length === 0 ? [] : [{ symbol, ...figures }];
      }),
    },
  };
}
