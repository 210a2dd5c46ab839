import { manualClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch, type PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { createMarketDataClient } from './clients/market-data-client.ts';
import { createHubFetcher, probeHub, withHubCalendars } from './hub.ts';

const hub = { enabled: true, baseUrl: 'http://hub.example/' };
const down = () => Promise.reject(new Error('down'));

test.for<[answer: () => unknown, board: object | null]>([
  [() => ({ rows: [1], meta: { provider: 'x', origin: 'local' } }), { rows: [1], meta: { provider: 'x', origin: 'hub' } }],
  [() => [1], null],
  [() => ({ rows: [] }), null],
  [() => new Response('<p>'), null],
  [() => Response.json({ rows: ['x'.repeat(20_000_000)], meta: {} }), null],
  [() => Response.json({ meta: {} }, { status: 500 }), null],
])('an answer such as %o makes the board %o, and the next one is asked for', async ([answer, board]) => {
  const { fetch, requests } = peerFetch(answer);
  const hubBoard = createHubFetcher({ hub, fetch });
  expect([await hubBoard('macro'), await hubBoard('macro')]).toEqual([board, board]);
  expect(requests.map(({ url }) => url.href)).toEqual(Array(2).fill('http://hub.example/api/reference/macro'));
});

test('a board that cannot be reached is left alone for a minute, others are not', async () => {
  const clock = manualClock();
  const { fetch, requests } = peerFetch(down);
  const hubBoard = createHubFetcher({ hub, fetch, clock });
  for (const name of ['macro', 'macro', 'fed']) expect(await hubBoard(name)).toBeNull();
  expect(requests).toHaveLength(2);
  await clock.advance(60_000);
  await hubBoard('macro');
  expect(requests).toHaveLength(3);
});

test('without an address or switched off, nobody is asked', async () => {
  const { fetch, requests } = peerFetch(down);
  const off = { enabled: false, baseUrl: hub.baseUrl };
  for (const settings of [off, { enabled: true, baseUrl: '' }])
    expect(await createHubFetcher({ hub: settings, fetch })('macro')).toBeNull();
  expect(await probeHub({ hub: off, fetch }, 'http://other.example//')).toEqual({
    enabled: false,
    baseUrl: 'http://other.example',
    reachable: false,
  });
  expect(requests).toEqual([]);
});

function calendars(answer: (request: PeerRequest) => unknown) {
  const clock = manualClock();
  const { fetch, requests } = peerFetch(answer);
  const local: string[] = [];
  const execute = async (_provider: string, model: string) => {
    local.push(model);
    return [{ local: true }];
  };
  const client = createMarketDataClient('equity', { executor: { execute, suppliersOf: () => [] }, credentials: {}, defaultProvider: 'p' });
  return { client: withHubCalendars(client, { hub, fetch, clock }), clock, requests, local };
}
const window = { start_date: '2030-01-01', end_date: '2030-01-08', provider: 'fmp' };

test('the hub answers for the whole market between two days, the client for everything else', async () => {
  const { client, requests, local } = calendars(() => [{ symbol: 'A' }]);
  expect(await client.getCalendarIpo(window)).toEqual([{ symbol: 'A' }]);
  expect(requests[0]?.url.href).toBe('http://hub.example/api/data/ipos-calendar?from=2030-01-01&to=2030-01-08');
  for (const query of [undefined, { ...window, symbol: undefined }, { ...window, end_date: 7 }, { start_date: '2030-01-01' }]) {
    expect(await client.getCalendarIpo(query)).toEqual([{ local: true }]);
  }
  await client.getCalendarSplits(window);
  expect([requests.length, local.length]).toEqual([1, 5]);
});

test.for([down, () => ({}), () => Response.json([], { status: 503 })])(
  'after a bad answer, all calendars come from the client for a minute',
  async (answer) => {
    const { client, clock, requests, local } = calendars(answer);
    await client.getCalendarEarnings(window);
    await client.getCalendarDividend(window);
    expect([requests.length, local]).toEqual([1, ['EquityCalendarEarnings', 'EquityCalendarDividend']]);
    await clock.advance(60_000);
    await client.getCalendarDividend(window);
    expect(requests).toHaveLength(2);
  },
);
