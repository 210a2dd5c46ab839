/*
 * Fetches the release manifest of a channel, checks it and keeps the answer for a while. A caller
 * goes through `fetchLatestRelease`, which returns the remembered answer while it is young enough
 * and otherwise asks the network. What goes wrong in the request or in the checks comes back as an
 * answer with an `error` text, not as a rejection. Each feed made by `createReleaseFeed` has its
 * own memory, with one entry per channel.
 */
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import * as z from 'zod';
import { DOWNLOAD_HOST } from '@corvask/base/download-host.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { releaseVersions } from '@corvask/base/version-order.ts';

export type FeedChannel = 'stable' | 'beta';

export interface LatestRelease {
  version: string;
  url: string;
  body: null;
  publishedAt: string;
}

/** What the feed said, or why it said nothing. */
export type FeedAnswer = { result: LatestRelease; error: null } | { result: null; error: string };

const endpoints: Record<FeedChannel, string> = { stable: `${DOWNLOAD_HOST}/manifest.json`, beta: `${DOWNLOAD_HOST}/beta/manifest.json` };
const successLifeMs = 60 * 60_000;
const errorLifeMs = 5 * 60_000;

function parseReleaseManifest(value: unknown, channel: FeedChannel): LatestRelease {
  const manifest = z.record(z.string(), z.unknown()).safeParse(value);
  const fail = (problem: string) => new Error(`${channel} release manifest ${problem}`);
  // An array is refused by its own test, whatever the record schema makes of it.
  if (!manifest.success || Array.isArray(value)) throw fail('is not an object');
  const { channel: declared, version, releaseNotesUrl, publishedAt } = manifest.data;
  // Must match the channel asked for, so a beta manifest served at the stable address is an error.
  if (declared !== channel) throw fail(`declares channel ${String(declared)}`);
  if (typeof version !== 'string' || !releaseVersions[channel].test(version)) {
    throw fail(`advertises out-of-channel version ${String(version)}`);
  }
  if (!isHttpUrl(releaseNotesUrl)) throw fail('has an invalid releaseNotesUrl');
  if (!isDate(publishedAt)) throw fail('has an invalid publishedAt');
  return { version, url: releaseNotesUrl, body: null, publishedAt };
}

/**
 * `URL.parse` gives null for text that is no URL; the empty fallback then fails the pattern.
 */
export const isHttpUrl = (value: unknown): value is string =>
  typeof value === 'string' && /^https?:$/.test(URL.parse(value)?.protocol ?? '');
const isDate = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '' && !Number.isNaN(Date.parse(value));

/** The release feeds with a memory of their last answers, whose age no change of the machine's clock alters. */
export function createReleaseFeed({
  request = fetch,
  clock = systemClock,
}: { request?: typeof fetch; clock?: Pick<Clock, 'elapsed'> } = {}) {
  const answers = new Map<FeedChannel, { began: number; answer: FeedAnswer }>();

  const fetchManifest = async (channel: FeedChannel): Promise<FeedAnswer> => {
    try {
      // The ten seconds cover reading the body too, as the signal stays tied to the response.
      const response = await request(endpoints[channel], { headers: { Accept: 'application/json' }, signal: AbortSignal.timeout(10_000) });
      if (!response.ok) throw new Error(`Brivora ${channel} manifest ${response.status} ${response.statusText}`);
      return { result: parseReleaseManifest(await response.json(), channel), error: null };
    } catch (error) {
      return { result: null, error: errorMessage(error) };
    }
  };

  return {
    /** The channel's newest release; asks again only when the last answer is old, or `force` says so. */
    async fetchLatestRelease(channel: FeedChannel, { force = false }: { force?: boolean } = {}): Promise<FeedAnswer> {
      const began = clock.elapsed();
      const last = answers.get(channel);
      // Age counts from before the request. A failure that began at 0 is returned up to 299,999
      // ms; at 300,000 the feed is asked again.
      if (!force && last !== undefined && began - last.began < (last.answer.result ? successLifeMs : errorLifeMs)) return last.answer;
      const answer = await fetchManifest(channel);
      // Failures are stored as well, and a forced answer replaces the remembered one.
      answers.set(channel, { began, answer });
      return answer;
    },
  };
}

export type ReleaseFeed = ReturnType<typeof createReleaseFeed>;
