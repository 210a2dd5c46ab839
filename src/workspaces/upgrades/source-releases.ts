// The releases that workspaces of a template can be moved to: those that the template names, and others of the same repository.
import { join } from 'node:path';
import type { StructuredLogger } from '#src/core/logger.ts';
import { compareVersions } from '@corvask/base/version-order.ts';
import type { Git } from '../git.ts';
import type { TemplateMeta, TemplateRegistry } from '../lifecycle/template-registry.ts';
import { GIT_LIMITS } from './managed-files.ts';

const KEPT_MS = 10 * 60_000;
const BUNDLED = 'bundled:';

export interface HarnessRelease {
  version: string;
  commit: string;
  /** The template names it. */
  verified: boolean;
}

/** Where git finds a template's repository. One that ships with the template is named by a file beside it. */
export const repositoryPlace = ({ templateDir }: Pick<TemplateMeta, 'templateDir'>, repository: string): string =>
  repository.startsWith(BUNDLED) ? join(templateDir, repository.slice(BUNDLED.length)) : repository;

export interface SourceReleaseOptions {
  templates: Pick<TemplateRegistry, 'get'>;
  git: Git;
  log: Pick<StructuredLogger, 'warn'>;
}

export function createSourceReleases({ templates, git, log }: SourceReleaseOptions) {
  const lookups = new Map<string, { releases: Promise<HarnessRelease[]>; until: number }>();
  /** What was discovered last, for those who don't wait. */
  const discovered = new Map<string, { releases: HarnessRelease[]; until: number }>();

  /** Callers share one request, and its answer for a while. */
  function discoverStableReleases(template: TemplateMeta, repository: string): Promise<HarnessRelease[]> {
    const place = repositoryPlace(template, repository);
    const recent = lookups.get(place);
    if (recent !== undefined && performance.now() < recent.until) return recent.releases;
    const lookup = git.exec(['ls-remote', '--tags', '--', place], template.templateDir, GIT_LIMITS).then(({ exitCode, stdout, stderr }) => {
      if (exitCode !== 0) throw new Error(`Unable to discover Harness releases: ${stderr.slice(0, 800)}`);
      return stableTags(stdout);
    });
    lookups.set(place, { releases: lookup, until: performance.now() + KEPT_MS });
    lookup.catch(() => lookups.delete(place));
    return lookup;
  }

  /** What is known by now. A server that doesn't answer is asked again after a while. */
  function knownReleases(template: TemplateMeta, repository: string): HarnessRelease[] {
    const known = discovered.get(repository) ?? { releases: [], until: 0 };
    if (performance.now() >= known.until) {
      known.until = performance.now() + KEPT_MS;
      discovered.set(repository, known);
      discoverStableReleases(template, repository).then(
        (latest) => (known.releases = latest),
        (err: unknown) => log.warn('harness_source_upgrade.discovery_failed', { template: template.name, err }),
      );
    }
    return known.releases;
  }

  /** The newest first. */
  async function releases(templateName: string, includeUnverified: boolean): Promise<HarnessRelease[]> {
    const template = templates.get(templateName);
    return template?.source === undefined
      ? []
      : withVerified(template.source, includeUnverified ? await discoverStableReleases(template, template.source.repository) : []);
  }

  return {
    releases,
    /** The newest one, if it is newer than that version. */
    latest: async (templateName: string, version: string, includeUnverified: boolean): Promise<HarnessRelease | undefined> =>
      newerThan(version, await releases(templateName, includeUnverified)),
    /** The same by what is known without waiting for a server. */
    latestKnown: (templateName: string, version: string, includeUnverified: boolean): HarnessRelease | undefined => {
      const template = templates.get(templateName);
      if (template?.source === undefined) return undefined;
      return newerThan(
        version,
        withVerified(template.source, includeUnverified ? knownReleases(template, template.source.repository) : []),
      );
    },
  };
}

const newerThan = (version: string, releases: readonly HarnessRelease[]): HarnessRelease | undefined =>
  releases.find((release) => compareVersions(release.version, version) > 0);

function withVerified({ versions }: NonNullable<TemplateMeta['source']>, others: readonly HarnessRelease[]): HarnessRelease[] {
  const verified = versions.map((release) => ({ ...release, verified: true }));
  // "v1.2.0" and "1.2.0" are one release when they stand for the same commit.
  const unverified = others.filter(
    (other) => !verified.some(({ version, commit }) => version === other.version || commit === other.commit),
  );
  return [...unverified, ...verified].toSorted((a, b) => compareVersions(b.version, a.version));
}

/** What "git ls-remote" lists: a tag that carries a text of its own is followed by the commit that it stands for, marked "^{}". */
function stableTags(listed: string): HarnessRelease[] {
  const commits = new Map<string, string>();
  for (const [, commit = '', version = ''] of listed.matchAll(/^([0-9a-f]{40})\s+refs\/tags\/(v?\d+\.\d+\.\d+)(?:\^\{\})?$/gm)) {
    commits.set(version, commit);
  }
  return [...commits].map(([version, commit]) => ({ version, commit, verified: false }));
}
