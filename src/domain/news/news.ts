import { errorMessage } from '@corvask/base/error-code.ts';
import type { NewsCollectorConfig } from '../../core/news-section.ts';
import type { StopList } from '../../core/stop-list.ts';
import { openNewsArchive, type NewsItem } from './news-archive.ts';
import { createNewsCollector } from './news-collector.ts';

interface NewsOptions {
  home: string;
  config: NewsCollectorConfig;
  fetch: typeof globalThis.fetch;
  stops: StopList;
  onProgress?: (done: number) => void;
}

/** The archive of the owner's feeds, and the way to begin collecting. Without an archive that can be read there is no news. */
export async function startNews({ home, config, fetch, stops, onProgress }: NewsOptions) {
  const archive = await openNewsArchive({ home, ...config, log: console.log, onProgress }).catch((error: unknown) =>
    console.warn(`news: the archive cannot be used, so no news is collected: ${errorMessage(error)}`),
  );
  if (!archive) return undefined;
  stops.add('news archive', () => archive.close());
  return {
    archive,
    collect(onIngested: (item: NewsItem) => Promise<void> | void = () => undefined): void {
      if (!config.enabled || config.feeds.length === 0) return;
      const intervalMs = config.intervalMinutes * 60_000;
      const collector = createNewsCollector({ archive, feeds: config.feeds, intervalMs, onIngested, fetch, log: console });
      collector.start();
      stops.add('news collector', () => collector.stop());
      const activeCount = config.feeds.filter(({ enabled }) => enabled).length;
      console.log(`news-collector: started (${activeCount}/${config.feeds.length} feeds active, every ${config.intervalMinutes}m)`);
    },
  };
}
