// The data hub: an optional service that has boards, calendars and rates ready. No request waits long for it or fails because of it.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { bodyUpTo } from '@corvask/base/response-body.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import type { MarketDataConfig } from '../../core/config-sections.ts';
import type { MarketDataClient, Query } from './clients/market-data-client.ts';
import type { BoardMeta, ReferenceBoard } from './reference/reference-board.ts';

export type HubSettings = MarketDataConfig['hub'];

export interface HubOptions {
  hub: HubSettings;
  fetch: typeof fetch;
  clock?: Pick<Clock, 'elapsed'>;
}

/** Gives a finished board, or null when the hub has none to give. */
export type HubBoard = (name: string) => Promise<ReferenceBoard | null>;

/** Whether the owner has one. */
export const isHubSet = ({ enabled, baseUrl }: HubSettings): boolean => enabled && baseUrl !== '';

const timeLimitMs = 5000;
const probeLimitMs = 3000;
const BREAKER_MS = 60_000;
const maxBytes = 20_000_000;

const address = (baseUrl: string, path: string): string => baseUrl.replace(/\/+$/, '') + path;

/** What the hub answers; undefined for a refusal, for too much or for something that is no JSON. Throws when it cannot be reached in time. */
async function askHub(fetch: HubOptions['fetch'], url: string, limitMs: number): Promise<unknown> {
  const response = await fetch(url, { headers: { Accept: 'application/json' }, signal: AbortSignal.timeout(limitMs) });
  const body = await bodyUpTo(maxBytes, response);
  return response.ok && body !== undefined ? jsonValue(body.toString()) : undefined;
}

/** A board that could not be fetched in time is not asked for again for a minute. */
export function createHubFetcher({ hub, fetch, clock = systemClock }: HubOptions): HubBoard {
  const downUntil = new Map<string, number>();
  return async (name) => {
    if (!isHubSet(hub) || clock.elapsed() < (downUntil.get(name) ?? 0)) return null;
    try {
      const board = await askHub(fetch, address(hub.baseUrl, `/api/reference/${name}`), timeLimitMs);
      if (!isRecord(board) || !isRecord(board['meta'])) return null;
      return { ...board, meta: { ...(board['meta'] as unknown as BoardMeta), origin: 'hub' } };
    } catch {
      downUntil.set(name, clock.elapsed() + BREAKER_MS);
      return null;
    }
  };
}

/** The board as one that this runtime has made. */
export const markLocal = (board: ReferenceBoard): ReferenceBoard => ({ ...board, meta: { ...board.meta, origin: 'local' } });

type SDKEquityClient = MarketDataClient<'equity'>;

const CALENDAR_DATASETS = {
  getCalendarEarnings: 'earnings-calendar',
  getCalendarIpo: 'ipos-calendar',
  getCalendarDividend: 'dividends-calendar',
} as const;
/** The hub knows the whole market between two days, and nothing finer. */
const KNOWN_PARAMS = new Set(['provider', 'start_date', 'end_date']);

/** The client with its market-wide calendars taken from the hub, as long as the hub has them. */
export function withHubCalendars(client: SDKEquityClient, { hub, fetch, clock = systemClock }: HubOptions): SDKEquityClient {
  if (!isHubSet(hub)) return client;
  let downUntil = 0;

  const calendar =
    (method: keyof typeof CALENDAR_DATASETS) =>
    async (query: Query = {}) => {
      const { start_date: from, end_date: to } = query;
      const served = Object.keys(query).every((name) => KNOWN_PARAMS.has(name));
      if (served && typeof from === 'string' && typeof to === 'string' && clock.elapsed() >= downUntil) {
        const url = address(hub.baseUrl, `/api/data/${CALENDAR_DATASETS[method]}?${new URLSearchParams({ from, to }).toString()}`);
        const rows = await askHub(fetch, url, timeLimitMs).catch(() => undefined);
        if (Array.isArray(rows)) return rows as Row[];
        downUntil = clock.elapsed() + BREAKER_MS;
      }
      return client[method](query);
    };
  const methods = (Object.keys(CALENDAR_DATASETS) as (keyof typeof CALENDAR_DATASETS)[]).map((method) => [method, calendar(method)]);
  return { ...client, ...Object.fromEntries(methods) } as SDKEquityClient;
}

/** Whether a hub answers at the configured address, or at another one that the owner may enter. */
export async function probeHub({ hub, fetch }: HubOptions, otherUrl?: string) {
  const baseUrl = address(otherUrl || hub.baseUrl, '');
  if (!hub.enabled || baseUrl === '') return { enabled: hub.enabled, baseUrl, reachable: false };
  const table = await askHub(fetch, address(baseUrl, '/api/data/fx-rates'), probeLimitMs).catch(() => undefined);
  return { enabled: true, baseUrl, reachable: isRecord(table) && 'meta' in table };
}
