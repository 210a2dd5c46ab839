import type { NewsItem } from './news-archive.ts';

/** The log that gets the activity. */
interface Journal {
  registerFamily(family: { family: string; types: readonly string[] }): {
    record(type: string, payload: Record<string, unknown>): Promise<unknown>;
  };
}

export function recordNewsActivity(journal: Journal): (item: NewsItem) => Promise<void> {
  const activity = journal.registerFamily({ family: 'news', types: ['news.ingested'] });
  return async ({ id, title, time, metadata: { dedupKey, source, link, ingestSource } }) => {
    await activity.record('news.ingested', {
      newsItemId: id,
      dedupKey,
      title,
      ...(source && { source }),
      ...(link && { link }),
      publishedAt: time.getTime(),
      ingestSource: ingestSource ?? 'rss',
    });
  };
}
