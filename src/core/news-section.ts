import * as z from 'zod';
import { defaultNewsFeeds } from './news-feeds.ts';

const positiveInteger = z.number().int().positive();

export const feedSchema = z.object({
  name: z.string(),
  url: z.url({ protocol: /^https?$/ }),
  /** Stamped on every item of the feed. */
  source: z.string(),
  categories: z.array(z.string()).optional(),
  description: z.string().optional(),
  enabled: z.boolean().default(true),
});
export type NewsFeed = z.infer<typeof feedSchema>;

export const newsCollectorSchema = z.object({
  enabled: z.boolean().default(true),
  intervalMinutes: positiveInteger.default(10),
  maxInMemory: positiveInteger.default(2000),
  /** Older items stay in the archive file but are not loaded. */
  retentionDays: positiveInteger.default(7),
  feeds: z.array(feedSchema).prefault(defaultNewsFeeds),
});
export type NewsCollectorConfig = z.infer<typeof newsCollectorSchema>;
