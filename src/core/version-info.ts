// Which release runs here, who updates it, and whether there is a newer one.
import { readFileSync } from 'node:fs';
import { DESKTOP_DEV_PROFILE, DESKTOP_LAUNCHER, DESKTOP_PACKAGED_PROFILE } from '@corvask/base/launch-profile.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import { installSourceUpdateChannel, parseInstallSource } from '@corvask/cli/install-record.ts';
import { createReleaseFeed, type ReleaseFeed } from './release-feed.ts';
import { compareVersions, releaseChannelForVersion } from '@corvask/base/version-order.ts';
import { getCurrentVersion } from './version.ts';

export type UpdateChannel = 'stable' | 'beta' | 'dev' | 'pinned' | 'custom';
export type UpdateAuthority = 'source' | 'desktop' | 'service' | 'cli' | 'none';

export interface UpdateContext {
  channel: UpdateChannel;
  authority: UpdateAuthority;
  error: string | null;
}

export interface VersionInfo {
  current: string;
  channel: UpdateChannel;
  updateAuthority: UpdateAuthority;
  latest: string | null;
  hasUpdate: boolean;
  releaseUrl: string | null;
  releaseNotes: null;
  publishedAt: string | null;
  error: string | null;
}

type Env = Record<string, string | undefined>;
type ReadTextFile = (path: string) => string;
const readText: ReadTextFile = (path) => readFileSync(path, 'utf8');

function readInstalledChannel(path: string, readTextFile: ReadTextFile): UpdateChannel | undefined {
  const source = parseInstallSource(ifPossible((): unknown => JSON.parse(readTextFile(path))));
  if (source === null) return undefined;
  const channel = installSourceUpdateChannel(source);
  return channel === 'development' ? 'dev' : channel;
}

export function resolveUpdateContext(env: Env, readTextFile: ReadTextFile, currentVersion: string): UpdateContext {
  const profile = env['BRIVORA_RUNTIME_PROFILE']?.trim() || env['BRIVORA_LAUNCHER']?.trim() || '';
  if (['dev', DESKTOP_DEV_PROFILE, DESKTOP_LAUNCHER].includes(profile)) return { channel: 'dev', authority: 'source', error: null };
  const path = env['BRIVORA_INSTALL_SOURCE']?.trim() || undefined;
  const installed = path === undefined ? undefined : readInstalledChannel(path, readTextFile);
  const channel = installed ?? (path === undefined ? releaseChannelForVersion(currentVersion) : 'custom');
  const error = path !== undefined && installed === undefined ? 'Installed Brivora update metadata is invalid' : null;
  const authorityOfProfile = (): UpdateAuthority => {
    if (profile === DESKTOP_PACKAGED_PROFILE) return 'desktop';
    if (profile === 'docker') return 'service';
    if (path === undefined) return 'source';
    return channel === 'pinned' || channel === 'custom' ? 'none' : 'cli';
  };
  return { channel, authority: authorityOfProfile(), error };
}

const processFeed = createReleaseFeed();

export interface VersionInfoOptions {
  /** Answer without asking the release feed. */
  currentOnly?: boolean;
  /** Ask the release feed even when its last answer is recent. */
  force?: boolean;
  env: Env;
  readTextFile?: ReadTextFile;
  feed?: ReleaseFeed;
}

/** Never fails: what is wrong stands in `error`. Only an answer that needs the release feed takes time. */
export function getVersionInfo({
  currentOnly = false,
  force = false,
  env,
  readTextFile = readText,
  feed = processFeed,
}: VersionInfoOptions): VersionInfo | Promise<VersionInfo> {
  const current = getCurrentVersion();
  const { channel, authority, error } = resolveUpdateContext(env, readTextFile, current);
  const known = { current, channel, updateAuthority: authority };
  const none = { latest: null, hasUpdate: false, releaseUrl: null, releaseNotes: null, publishedAt: null };
  const hasFeed = channel === 'stable' || channel === 'beta';
  if (currentOnly || error !== null || authority === 'service' || authority === 'none' || !hasFeed) return { ...known, ...none, error };
  return feed.fetchLatestRelease(channel, { force }).then(({ result, error: problem }) => {
    if (result === null) return { ...known, ...none, error: problem };
    const { version, url, publishedAt } = result;
    const hasUpdate = compareVersions(version, current) > 0;
    return { ...known, latest: version, hasUpdate, releaseUrl: url, releaseNotes: null, publishedAt, error: null };
  });
}
