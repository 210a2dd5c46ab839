/*
 * Searches Chinese shares by code or name in a list held in memory. A search that finds the list
 * missing or older than a day starts a background read, page by page, and does not wait for it: it
 * answers from the old list or says how far the read has come. The read collects pages in a store
 * of its own and replaces the list once all rows are in. A failure is remembered, so that searches
 * start no new read during the quiet time.
 */
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { readJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { quietMs, type AskEastmoney } from './eastmoney-requests.ts';
import { MarketDataError } from './market-data-error.ts';
import { dayMs } from './periods.ts';
import type { ProviderCall, Row } from './provider.ts';

const pageSize = 100;
const pauseMs = 1000;

/**
 * The least of one row per page matters: the loop in #read goes on until the rows reach the total,
 * and an empty page would keep it asking without end.
 */
const pageSchema = z.object({
  data: z.object({
    total: z.number().int().min(1).max(50_000),
    diff: z.array(z.object({ f12: z.string().regex(/^\d{6}$/), f13: z.literal([0, 1]), f14: z.string().min(1) })).min(1),
  }),
});
const listSchema = z.object({ readAt: z.number(), shares: z.array(z.object({ symbol: z.string(), name: z.string() })).min(1) });
type ShareList = z.infer<typeof listSchema>;

/** Names come with blanks and wide letters in them: "万  科Ａ". */
const plain = (text: string): string => text.normalize('NFKC').replace(/\s/g, '').toLowerCase();

/** The list of all shares comes in some 55 pages, so it is read in the background, and kept for a day, also on disk. */
export class EastmoneyShares {
  readonly #ask: AskEastmoney;
  readonly #file: string | undefined;
  #list: ShareList | undefined;
  /** What has come of the next list. It goes on there after a failure. */
  #coming = { names: new Map<string, string>(), page: 1, rows: 0, total: 0 };
  /**
   * Set while a read is running, so that searches at the same time share it.
   */
  #reading: Promise<void> | undefined;
  #failure: { error: unknown; at: number } | undefined;

  constructor(ask: AskEastmoney, directory: string | undefined) {
    this.#ask = ask;
    this.#file = directory && join(directory, 'eastmoney.json');
  }

  async search(query: string, call: ProviderCall): Promise<Row[]> {
    if (this.#list === undefined && this.#file !== undefined) {
      // A file that cannot be read or has another form counts as no list, and the shares are read
      // anew.
      this.#list = await readJson(this.#file, listSchema.optional(), undefined).catch(() => undefined);
    }
    // Without a time, since is -Infinity and the answer is false. So it is for a time ahead of the
    // clock, as after the clock was set back.
    const isWithin = (ms: number, since = -Infinity) => call.now() >= since && call.now() - since < ms;
    if (!isWithin(dayMs, this.#list?.readAt) && !isWithin(quietMs, this.#failure?.at)) this.#reading ??= this.#read(call);
    if (this.#list === undefined) {
      // No list and no read under way means that the last read failed less than quietMs ago, so
      // its error is told.
      if (this.#reading === undefined) throw this.#failure?.error;
      const { rows, total } = this.#coming;
      const progress = total === 0 ? '' : `, ${rows} of ${total} so far`;
      throw new MarketDataError('not_ready', `eastmoney's list of shares is being read${progress}: search again in two minutes`);
    }
    // "600519.ss" becomes "600519", because the codes are compared by their beginning and names
    // hold no suffix.
    const word = plain(query.replace(/\.(ss|sz)$/i, ''));
    return this.#list.shares
      .filter(({ symbol, name }) => symbol.startsWith(word) || plain(name).includes(word))
      .map(({ symbol, name }) => ({ symbol, name, exchange: symbol.endsWith('.SS') ? 'Shanghai' : 'Shenzhen' }));
  }

  /** Never fails: the next search tells why there is no list. */
  async #read(call: ProviderCall): Promise<void> {
    try {
      do {
        if (this.#coming.page > 1) await call.apart((own) => own.pause(pauseMs));
        await call.apart((own) => this.#readPage(own));
      } while (this.#coming.rows < this.#coming.total);
      const shares = [...this.#coming.names].map(([symbol, name]) => ({ symbol, name }));
      this.#list = { readAt: call.now(), shares };
      // Without fresh counters, the read of the next day would begin behind the last page.
      this.#coming = { names: new Map(), page: 1, rows: 0, total: 0 };
      this.#failure = undefined;
      if (this.#file !== undefined) await writeFileAtomic(this.#file, JSON.stringify(this.#list)).catch(() => undefined); // it only spares the next start two minutes
    } catch (error) {
      this.#failure = { error, at: call.now() };
    } finally {
      this.#reading = undefined;
    }
  }

  async #readPage(call: ProviderCall): Promise<void> {
    const coming = this.#coming;
    const query = { pn: String(coming.page), pz: String(pageSize), po: '1', np: '1', fltt: '2', fid: 'f12' };
    const kinds = { fs: 'm:0 t:6,m:0 t:80,m:1 t:2,m:1 t:23', fields: 'f12,f13,f14' };
    const { data } = await this.#ask(call, 'https://push2.eastmoney.com/api/qt/clist/get', { ...query, ...kinds }, pageSchema);
    for (const { f12: code, f13: market, f14: name } of data.diff) coming.names.set(`${code}.${market === 1 ? 'SS' : 'SZ'}`, name);
    // The counters move after the page has passed the schema, so a failed page is asked for again.
    // With 120 shares, page 1 brings rows to 100 and page 2 to 120, which ends the loop.
    coming.total = data.total;
    coming.rows += data.diff.length;
    coming.page += 1;
  }
}
