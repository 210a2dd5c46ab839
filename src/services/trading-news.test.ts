import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { RefusedCommit } from '@corvask/uta-protocol/ledger.ts';
import { expect, test } from 'vitest';
import { createTradingNews } from './trading-news.ts';

const stop = 'Sell 10 AAPL (share, USD) once the price falls to 80.00 USD, valid until the close → ended unfilled at the broker';
const quiet = { offlineReason: undefined, lastKnown: async () => null };
const sale = 'Sell 3 F (share, USD) at the market, valid until the close → refused: insufficient qty available';

test('the owner hears once of what has gone wrong since he decided, also after a restart', async () => {
  await using home = await tempHome();
  const clock = manualClock(Date.UTC(2030, 0, 7, 14, 30));
  const refused: RefusedCommit[] = [];
  const happens = (operation: string, outcome: NonNullable<RefusedCommit['outcomes']>[number], more: object = { isNews: true }) => {
    const timestamp = new Date(clock.now()).toISOString();
    refused.unshift({ hash: String(refused.length), message: '', timestamp, operations: [operation], outcomes: [outcome], ...more });
  };
  const reports: string[] = [];
  const restart = () =>
    createTradingNews({
      file: home.path('news.json'),
      accounts: async () => [{ ...quiet, id: 'a', label: 'Alpaca', isReal: false, status: async () => ({ refused }) as never }],
      tellOwner: async (body) => reports.push(body),
      clock,
    });
  const tell = restart();
  happens(sale, 'refused', {}); // the answer to his own press
  happens(stop, 'stopEnded');
  await tell();
  expect(reports).toEqual([]); // a stop that is moved at the broker is gone for a moment
  await clock.advance(90_000);
  for (const look of [tell, tell, restart()]) await look();
  expect(reports).toEqual([
    expect.stringMatching(
      /^A stop has ended: Sell 10 AAPL [^]*held without it\. Known since 7 January 2030 .*14:30[^]*Alpaca · paper money\.$/,
    ),
  ]);
  happens(sale, 'refused');
  happens(stop, 'expired');
  await clock.advance(90_000);
  for (const look of [restart(), restart()]) await look();
  expect(reports.splice(1)).toEqual([expect.stringMatching(/^Not carried out: Sell 3 F at the market/)]);
  const tellAgain = restart();
  happens('Your 1 BTC/USDT:USDT perpetual is gone → Probably liquidated by the exchange', 'positionChanged');
  await tellAgain();
  expect(reports.splice(1)).toEqual([expect.stringMatching(/^Your 1 BTC.* is gone\n\nProbably liquidated/)]);
  await clock.advance(1000);
  happens('100 AAPL', 'soldByOption');
  await tellAgain();
  expect(reports.splice(1)).toEqual([expect.stringMatching(/^You owe shares, .*: 100 AAPL\n\n.* Buy them back/)]);
  await clock.advance(1000);
  happens('Sell 2 SOL/USDT:USDT perpetual once the price falls to 80 USDT, then at 79 USDT or more → waits at the broker', 'stopPassed');
  await tellAgain();
  expect(reports.splice(1)).toEqual([expect.stringMatching(/^The price has passed a stop and its limit: Sell 2 SOL/)]);
  await clock.advance(1000);
  happens(stop, 'stopEnded');
  await clock.advance(1000);
  happens('Your 2 AAPL are gone → Probably split', 'positionChanged');
  await tellAgain();
  expect(reports).toHaveLength(1); // else the stop before it would never be told
  await clock.advance(90_000);
  await tellAgain();
  expect(reports.splice(1)).toEqual([expect.stringMatching(/^A stop has ended[^]*Your 2 AAPL are gone/)]);
  happens(sale, 'ended'); // as the exchange does before it liquidates
  await clock.advance(1000);
  happens('Your 1 BTC/USDT:USDT perpetual is gone → Probably liquidated by the exchange', 'positionChanged');
  await clock.advance(90_000);
  await tellAgain();
  expect(reports.slice(1)).toEqual([expect.stringMatching(/^Your 1 BTC[^]*An order has ended at the broker: Sell 3 F/)]);
});

const timeOf = (time: number): string => new Date(time).toISOString();

test('what has happened right before the computer slept over a long weekend is told when it wakes', async () => {
  await using home = await tempHome();
  const clock = manualClock(Date.UTC(2030, 0, 4, 15));
  const refused: RefusedCommit[] = [];
  const happens = (operation: string) =>
    refused.push({
      hash: operation,
      message: '',
      timestamp: timeOf(clock.now()),
      operations: [operation],
      outcomes: ['positionChanged'],
      isNews: true,
    });
  const reports: string[] = [];
  /** As the ledger gives it. */
  const status = async ({ newsSince = '9' } = {}) => {
    const start = [newsSince, timeOf(clock.now() - 2 * 86_400_000)].toSorted()[0]!;
    return { refused: refused.filter(({ timestamp }) => timestamp >= start) } as never;
  };
  const look = createTradingNews({
    file: home.path('news.json'),
    accounts: async () => [{ ...quiet, id: 'a', label: 'IBKR', isReal: true, status }],
    tellOwner: async (body) => reports.push(body),
    clock,
  });
  for (const change of ['100 KO have come → Assigned', '400 AAPL have come → Assigned']) {
    happens(change);
    await clock.advance(3 * 86_400_000);
    await look();
  }
  expect(reports).toEqual([expect.stringMatching(/^100 KO/), expect.stringMatching(/^400 AAPL/)]);
});

test('what cannot be noted on a full disk is told once all the same', async () => {
  await using home = await tempHome({ full: '' });
  const timestamp = new Date(Date.now() - 120_000).toISOString();
  const refused = [{ hash: 'h', message: '', timestamp, operations: [stop], outcomes: ['stopEnded'], isNews: true }];
  const reports: string[] = [];
  const tell = createTradingNews({
    file: home.path('full/news.json'),
    accounts: async () => [{ ...quiet, id: 'a', label: 'Alpaca', isReal: true, status: async () => ({ refused }) as never }],
    tellOwner: async (body) => reports.push(body),
    clock: Date,
  });
  await expect(tell()).rejects.toThrow('full');
  await tell();
  expect(reports).toHaveLength(1);
});

test('a gateway that stays logged out is told once, by the second noon of a week, and never one that is back each day', async () => {
  await using home = await tempHome();
  const clock = manualClock(new Date(2030, 0, 6, 7).getTime()); // a Sunday
  const offlineReason =
    'TWS or IB Gateway does not answer at localhost:4001. Start it on this computer, log in, and allow API clients in its settings.';
  const known = { at: new Date(2030, 0, 6, 6, 55).toISOString(), positions: [{}] as never };
  const account = { isReal: true, status: async () => ({}) as never, lastKnown: async () => known };
  const reports: string[] = [];
  const restart = () =>
    createTradingNews({
      file: home.path('news.json'),
      accounts: async () => [
        { ...account, id: 'lost', label: 'Savings', offlineReason },
        { ...account, id: 'daily', label: 'Daily', offlineReason: new Date(clock.now()).getHours() === 15 ? undefined : offlineReason },
        { ...account, id: 'empty', label: 'Empty', offlineReason, lastKnown: async () => ({ at: '', positions: [] }) },
      ],
      tellOwner: async (body) => reports.push(body),
      clock,
    });
  let tell = restart();
  const passUntil = async (day: number, hour: number) => {
    for (; clock.now() < new Date(2030, 0, day, hour).getTime(); await clock.advance(60_000)) await tell();
  };
  await passUntil(8, 11);
  expect(reports).toEqual([]);
  await passUntil(8, 13);
  const told = [
    expect.stringMatching(/^Savings is not connected any more\n\nTWS [^]* log in[^]* is from 6 January 2030 at 06:55\.\n\nSavings\.$/),
  ];
  expect(reports).toEqual(told);
  tell = restart();
  await passUntil(14, 0);
  expect(reports).toEqual(told);
});
