import { Hono } from 'hono';
import { HttpError } from '../../core/http-error.ts';
import { safeHttpImageUrl } from '../../domain/news/feed.ts';
import { parseInstant, type NewsItem, type INewsProvider } from '../../domain/news/news-archive.ts';

const DEFAULT_LOOKBACK = '24h';
const VALID_LOOKBACKS = ['1h', '2h', '12h', '24h', '1d', '2d', '7d', '30d'];
const defaultLimit = 50;
const maxItems = 200;

/** The latest news of the owner's feeds, the oldest first. */
export const createNewsRoutes = (newsProvider: INewsProvider | undefined) =>
  new Hono().get('/', async (c) => {
    if (newsProvider === undefined) throw new HttpError(503, 'News provider not available');
    const query = c.req.query();
    const startTime = instantOf(query, 'startTime');
    const endTime = instantOf(query, 'endTime') ?? new Date();
    if (startTime !== undefined && startTime >= endTime) throw new HttpError(400, 'startTime must be before endTime');
    const lookback = query['lookback'] || DEFAULT_LOOKBACK;
    if (startTime === undefined && !VALID_LOOKBACKS.includes(lookback)) {
      throw new HttpError(400, `Invalid lookback "${lookback}". Valid: ${VALID_LOOKBACKS.join(', ')}`);
    }
    const limit = parseLimit(query['limit']);
    const found = await newsProvider.getNewsV2({ endTime, ...(startTime === undefined ? { lookback } : { startTime }) });
    const items = found.filter(matchesNewsFilters(query)).toSorted(compareNewsItems).slice(-limit).map(newsRow);
    const { failedFeeds } = newsProvider;
    return c.json({
      items,
      count: items.length,
      lookback: startTime === undefined ? lookback : null,
      ...(failedFeeds.length > 0 && { failedFeeds }),
    });
  });

type Query = Readonly<Record<string, string | undefined>>;

function instantOf(query: Query, name: 'startTime' | 'endTime'): Date | undefined {
  const text = query[name];
  if (text === undefined) return undefined;
  const instant = parseInstant(text);
  if (instant === undefined) throw new HttpError(400, `Invalid ${name}; expected an ISO timestamp`);
  return instant;
}

function parseLimit(text = ''): number {
  const limit = text.trim() === '' ? Number.NaN : Math.trunc(Number(text));
  return Number.isFinite(limit) ? Math.min(Math.max(limit, 1), maxItems) : defaultLimit;
}

function matchesNewsFilters({ source = '', keyword = '', symbol = '' }: Query): (item: NewsItem) => boolean {
  const sources = new Set(
    source
      .split(',')
      .map((name) => name.trim().toLowerCase())
      .filter((name) => name !== ''),
  );
  const words = [keyword, symbol].map((word) => word.trim().toLowerCase());
  return ({ title, content, metadata }) => {
    if (sources.size > 0 && !sources.has((metadata['source'] ?? '').toLowerCase())) return false;
    const text = `${title}\n${content}\n${metadata['categories'] ?? ''}`.toLowerCase();
    return words.every((word) => text.includes(word));
  };
}

const compareNewsItems = (a: NewsItem, b: NewsItem): number => a.time.getTime() - b.time.getTime() || a.id - b.id;

export const newsRow = ({ time, title, content, metadata }: NewsItem) => ({
  time,
  title,
  content,
  source: metadata['source'] ?? null,
  link: metadata['link'] ?? null,
  categories: metadata['categories'] ?? null,
  image: safeHttpImageUrl(metadata['image'] ?? undefined) ?? null,
});
