/*
 * Runs the eastmoney models through the real executor and providers against a local HTTP server
 * that plays the website. The server records the requests, so the tests check both the rows and
 * what was asked for. Time comes from a manual clock: pauses and quiet times pass when a test
 * advances it. Work in the background still needs real time, which is why some expectations are
 * polled.
 */
import { readdir } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createExecutor } from './executor.ts';
import { createProviders } from './providers.ts';

/**
 * Keyed by the klt code of the interval. The figures after the time are open, close, high, low,
 * volume and amount, so the close stands before the high. The second daily bar has "-" as its
 * close and still counts as a row.
 */
const bars = {
  101: ['2026-12-24,1500.00,1488.00,1505.00,1480.00,50000,7500000000.00', '2026-12-25,1488.00,-,1490.00,1470.00,10,1.00'],
  102: ['2026-12-25,1500.00,1488.00,1505.00,1480.00,50000,7500000000.00'],
  5: ['2026-12-25 09:35,1500.00,1488.00,1505.00,1480.00,3,450000.00'],
};
/**
 * 120 shares in all, so that the list takes two pages: 100 and 20.
 */
const shares = [
  { f12: '600519', f13: 1, f14: '贵州茅台' },
  { f12: '000002', f13: 0, f14: '万  科Ａ' },
  ...Array.from({ length: 118 }, (_, index) => ({ f12: String(601_000 + index), f13: 1, f14: `银行${index}` })),
];

/** The website, asked by a program whose clock stands still. `answer` may take its place. */
async function website(directory?: string) {
  // Tests change this object while the server runs; the next request sees the change.
  const state: { answer: ((url: URL) => unknown) | undefined } = { answer: undefined };
  const requests: URL[] = [];
  const peer = await httpPeer((request, response) => {
    const url = new URL(request.url ?? '', 'http://eastmoney');
    requests.push(url);
    const { searchParams: query } = url;
    const page = Number(query.get('pn'));
    // A path with /clist/ gets a page of shares, others get bars. A secid other than 1.600519 gets
    // null as its data, the form for an unknown share.
    const usual = url.pathname.includes('/clist/')
      ? { data: { total: shares.length, diff: shares.slice((page - 1) * 100, page * 100) } }
      : { data: query.get('secid') === '1.600519' ? { klines: bars[query.get('klt') as unknown as keyof typeof bars] } : null };
    const answer = state.answer === undefined ? usual : state.answer(url);
    // An answer of undefined cuts the connection without a response, which the provider takes for
    // a refusal.
    if (answer === undefined) request.socket.destroy();
    else response.end(typeof answer === 'string' ? answer : JSON.stringify(answer));
  });
  // Months count from 0 here, so this is noon UTC on 25 December 2026, a Friday.
  const clock = manualClock(Date.UTC(2026, 11, 25, 12));
  // Each start builds new providers with nothing in memory, but with the same clock, website and
  // directory. What a second start knows of the first comes from the disk.
  const start = () => {
    const { execute } = createExecutor({
      fetch: (input, init) => {
        // The host is dropped and path and search are kept, so requests meant for different hosts
        // all reach the local server.
        const { pathname, search } = new URL(input instanceof Request ? input.url : input);
        return fetch(peer.url + pathname + search, init);
      },
      clock,
      providers: createProviders(directory === undefined ? {} : { cacheDirectory: directory }),
    });
    // Errors become their messages, so a test can compare rows and failures in the same way.
    return (model: string, query: object) => execute('eastmoney', model, { ...query }, {}).catch((error: Error) => error.message);
  };
  return { state, requests, clock, start, [Symbol.asyncDispose]: () => peer[Symbol.asyncDispose]() };
}

// Volumes are lots times 100: 50000 gives 5,000,000 and 3 gives 300. The weekly bar of Friday the
// 25th is dated Monday the 21st, and the 5m bar that ends at 09:35 begins at 09:30.
test.for([
  ['600519.SS', '1d', '2026-12-24', 5_000_000, 2],
  ['600519.SS', '1w', '2026-12-21', 5_000_000, 1],
  ['600519.SS', '5m', '2026-12-25T09:30:00+08:00', 300, 1],
] as const)('%s has bars of %s, dated by their begin', async ([symbol, interval, date, volume, count]) => {
  await using site = await website();
  const rows = await site.start()('EquityPriceHistorical', { symbol, interval, start_date: '2026-12-20', end_date: '2026-12-25' });
  expect(rows).toHaveLength(count);
  const adjusted = interval === '1d' && { adj_close: 1488 };
  expect(rows[0]).toEqual({ date, open: 1500, high: 1505, low: 1480, close: 1488, volume, currency: 'CNY', ...adjusted });
  expect(Object.fromEntries(site.requests[0]?.searchParams ?? [])).toMatchObject({ secid: '1.600519', beg: '20261220', end: '20261225' });
});

test('a share of Hong Kong has five digits, one that is unknown no bars, and one from elsewhere those of another source', async () => {
  await using site = await website();
  const ask = site.start();
  expect(await ask('EquityPriceHistorical', { symbol: '0700.HK' })).toEqual([]);
  // The code 0700 is filled up to 00700 behind the market id 116.
  expect(site.requests[0]?.searchParams.get('secid')).toBe('116.00700');
  await ask('EquityPriceHistorical', { symbol: 'AAPL' });
  // A symbol without a known suffix goes to the other source. Its result is not looked at, just
  // the path that was asked.
  expect(site.requests[1]?.pathname).toBe('/v8/finance/chart/AAPL');
});

test('a damaged answer says what is wrong, and a closed connection is not tried again at once', async () => {
  await using site = await website();
  const ask = site.start();
  const prices = () => ask('EquityPriceHistorical', { symbol: '600519.SS' });
  // The bar lacks five of its six figures, so the schema refuses it before a row is made.
  site.state.answer = () => ({ data: { klines: ['2026-12-24,1500.00'] } });
  expect(await prices()).toBe('eastmoney answered in an unknown form (data.klines.0: no bar)');
  site.state.answer = () => ({ data: { klines: [bars[101][0]] } });
  // A day without a time passes the schema, but a bar of 5m needs the minute at which it ended, so
  // dateOf refuses it.
  expect(await ask('EquityPriceHistorical', { symbol: '600519.SS', interval: '5m' })).toMatch('(a bar of 5m at "2026-12-24")');
  site.state.answer = () => '<html>';
  expect(await prices()).toMatch('a web page in place of data');
  site.state.answer = () => undefined;
  const closed = /^RATE_LIMITED: eastmoney has closed the connection, probably after too many requests/;
  expect(await prices()).toMatch(closed);
  site.state.answer = undefined;
  // The website would answer again, yet the quiet time still holds and no request goes out.
  expect(await prices()).toMatch(closed);
  // Three damaged answers and one closed connection.
  expect(site.requests).toHaveLength(4);
  // Exactly quietMs: the wait is over once the time since the closing is no longer below it.
  await site.clock.advance(180_000);
  expect(await prices()).toHaveLength(2);
});

test('the list of shares is read in the background, goes on after a closed connection, and serves the next start', async () => {
  await using home = await tempHome();
  await using site = await website(home.root);
  const ask = site.start();
  const search = (query: string) => ask('EquitySearch', { query });
  // The pause of 1000 ms between pages shows up on the clock once a page has been counted, so
  // waiting for it makes the progress certain.
  const isRead = async () => {
    while (!site.clock.waiting().includes(1000)) await pause(5);
  };
  // No page has come yet and the total is 0, so the message has no progress in it.
  expect(await search('茅台')).toBe("eastmoney's list of shares is being read: search again in two minutes");
  await isRead();
  expect(await search('茅台')).toBe("eastmoney's list of shares is being read, 100 of 120 so far: search again in two minutes");
  site.state.answer = () => undefined;
  // Ends the pause before page 2, which then meets a closed connection.
  await site.clock.advance(1000);
  await expect.poll(() => search('茅台')).toMatch(/^RATE_LIMITED: /);
  site.state.answer = undefined;
  await site.clock.advance(180_000);
  // The quiet time is over, so this search starts the read again. It pauses first, as it goes on
  // at page 2, and that is what isRead waits for.
  await search('茅台');
  await isRead();
  await site.clock.advance(1000);

  const moutai = [{ symbol: '600519.SS', name: '贵州茅台', exchange: 'Shanghai' }];
  await expect.poll(() => search('茅台')).toEqual(moutai);
  expect(await search('600519.ss')).toEqual(moutai);
  // The wide letter and the blanks of the name are evened out for the comparison, while the row
  // keeps the name as it came.
  expect(await search('万科A')).toEqual([{ symbol: '000002.SZ', name: '万  科Ａ', exchange: 'Shenzhen' }]);
  // Page 2 is asked for twice and page 1 once: the failure did not lose the first 100 rows.
  expect(site.requests.map(({ searchParams }) => searchParams.get('pn'))).toEqual(['1', '2', '2']);

  // The file is written after the list is already in use, so it may appear a little later.
  await expect.poll(() => readdir(home.root)).toEqual(['eastmoney.json']);
  expect(await site.start()('EquitySearch', { query: '茅台' })).toEqual(moutai);
  // The second start answers from the file, which is minutes old by the clock, without a further
  // request.
  expect(site.requests).toHaveLength(3);
});
