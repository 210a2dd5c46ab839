// The boards of market context. The hub is asked for each first; without it, they are made here from the providers.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { fetchSectorRotation } from '../../analysis/sector-rotation.ts';
import type { MarketDataClient } from '../clients/market-data-client.ts';
import type { MarketDataClients } from '../clients/market-data-clients.ts';
import { markLocal, type HubBoard } from '../hub.ts';
import { addDays, dayOf } from '../bars/day.ts';
import { cachedBoard } from './cached-board.ts';
import { fetchShipping, fetchTermStructure } from './flow-boards.ts';
import { fetchGlobalMacro } from './global-macro.ts';
import { fetchFedBoard, fetchMacroBoard, fetchValuationStrip } from './macro-boards.ts';
import type { ReferenceBoard } from './reference-board.ts';
import { settleAll, type SettledCalls } from './settled-calls.ts';

export interface ReferenceDataOptions {
  /** The equity client with the hub's calendars. */
  clients: Pick<MarketDataClients, 'equity' | 'economy' | 'derivatives' | 'index'>;
  /**
   * Gets the name of a board and resolves to null when the hub has none.
   */
  hubBoard: HubBoard;
  clock?: Pick<Clock, 'now'>;
}

/**
 * Derived from the function, so a board added to the returned object appears in the type by
 * itself.
 */
export type ReferenceBoardService = ReturnType<typeof createReferenceData>;

/** The boards that have nothing to show without a key, and who wants it. */
export const keyedBoards = { calendar: 'fmp', macro: 'federal_reserve' } as const;

const minute = 60_000;
const CALENDAR_DAYS = 14;

/**
 * Each call makes its own set of caches, which live as long as the returned object. Callers must
 * share one service to share its boards; building it fetches nothing.
 */
export function createReferenceData({ clients, hubBoard, clock = systemClock }: ReferenceDataOptions) {
  const { equity, economy, derivatives, index } = clients;
  // The local fetch starts only after the hub has answered with nothing, and the time is read
  // then, so `asOf` doesn't include the wait for the hub. The cache lies around both ways, so a
  // hub board is kept like a local one.
  const fetchBoard = async (name: string, fetchLocal: (now: number) => Promise<ReferenceBoard>) =>
    (await hubBoard(name)) ?? markLocal(await fetchLocal(clock.now()));
  // `name` is what the hub is asked for, and `minutes` is how long a complete board is kept.
  const board = (name: string, minutes: number, fetchLocal: (now: number) => Promise<ReferenceBoard>) =>
    cachedBoard(minutes * minute, () => fetchBoard(name, fetchLocal), clock);

  // Held apart from the returned object because its method adds a fallback around this cached one.
  // The calendar is held apart for a similar reason: its method chooses between the cache and a
  // new fetch.
  const movers = board('movers', 1, (now) => fetchMovers(equity, now));
  const calendar = board('calendar', 30, (now) => uncachedCalendar(equity, CALENDAR_DAYS, now));
  return {
    /** Without any answer and without an earlier board, an empty one: the next caller tries again. */
    movers: () =>
      movers().catch((error: unknown) => {
        // The cache rejects only when it has no earlier board. Each list then gets the same
        // message, and since the empty board is made outside the cache, it is never stored.
        const errors = Object.fromEntries(listNames.map((name) => [name, errorMessage(error)]));
        return markLocal(moversBoard({ answers: {}, errors }, equity, clock.now()));
      }),
    /** Another number of days than the usual 14 is fetched anew each time. */
    calendar: ({ days }: { days?: number | undefined } = {}) =>
      !days || days === CALENDAR_DAYS ? calendar() : uncachedCalendar(equity, days, clock.now()),
    macro: board('macro', 30, (now) => fetchMacroBoard(economy, now)),
    valuation: board('valuation', 6 * 60, (now) => fetchValuationStrip(index, now)),
    termStructure: board('term-structure', 2, (now) => fetchTermStructure(derivatives, now)),
    globalMacro: board('global-macro', 6 * 60, (now) => fetchGlobalMacro(economy, now)),
    shipping: board('shipping', 6 * 60, (now) => fetchShipping(economy, now)),
    fed: board('fed', 60, (now) => fetchFedBoard(economy, now)),
    /** Of sectors. Fetched anew each time: it follows the prices of the day. */
    rotation: () =>
      fetchBoard('rotation', async (now) => {
        const rotation = await fetchSectorRotation(equity, now);
        // The date comes from the rotation itself, since its prices may be older than the moment
        // of the request.
        return { ...rotation, meta: { provider: equity.providerOf('getHistorical'), asOf: rotation.asOf } };
      }),
  };
}

/**
 * The key names the list on the board and in `errors`; the value is the client's method that
 * fetches it. A new entry is enough to add a list.
 */
const lists = {
  gainers: 'getGainers',
  losers: 'getLosers',
  active: 'getActive',
  undervaluedGrowth: 'getUndervaluedGrowth',
  growthTech: 'getGrowthTech',
  smallCaps: 'getAggressiveSmallCaps',
  undervaluedLarge: 'getUndervaluedLargeCaps',
} as const;
type ListName = keyof typeof lists;
/**
 * `Object.keys` is typed as plain strings, hence the cast. The order is that of the entries above.
 */
const listNames = Object.keys(lists) as ListName[];
const MOVERS_LIMIT = 25;

async function fetchMovers(equity: MarketDataClient<'equity'>, now: number): Promise<ReferenceBoard> {
  // The calls all start while the list is built, so they run side by side. Each method is called
  // on `equity` itself and so keeps its `this`.
  return moversBoard(await settleAll(listNames.map((name) => [name, equity[lists[name]]()] as const)), equity, now);
}

/** An empty list may be a failure: then `errors` tells of it. */
const moversBoard = ({ answers, ...errors }: SettledCalls<ListName>, equity: MarketDataClient<'equity'>, now: number): ReferenceBoard => ({
  ...Object.fromEntries(listNames.map((name) => [name, (answers[name] ?? []).slice(0, MOVERS_LIMIT)])),
  ...errors,
  meta: { provider: equity.providerOf('getGainers'), asOf: new Date(now).toISOString() },
});

async function uncachedCalendar(equity: MarketDataClient<'equity'>, days: number, now: number): Promise<ReferenceBoard> {
  const start = dayOf(now);
  // The end is the start plus the days: 2030-03-01 and 14 give 2030-03-15.
  const end = addDays(start, days);
  const query = { provider: 'fmp', start_date: start, end_date: end };
  // The order matters when all three fail, as the error of the first is the one thrown.
  const { answers, ...errors } = await settleAll<'earnings' | 'ipos' | 'dividends'>([
    ['earnings', equity.getCalendarEarnings(query)],
    ['ipos', equity.getCalendarIpo(query)],
    ['dividends', equity.getCalendarDividend(query)],
  ]);
  // A failed call leaves its key out, so the default makes it an empty list. Only `errors` tells
  // that apart from a window in which nothing happens.
  const { earnings = [], ipos = [], dividends = [] } = answers;
  return { earnings, ipos, dividends, window: { start, end }, ...errors, meta: { provider: 'fmp', asOf: new Date(now).toISOString() } };
}
