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

/** What was asked of a repository. */
interface Lookup {
  answer: Promise<HarnessRelease[]>;
  /** By the last answer that there was. */
  known: HarnessRelease[];
  hasFailed: boolean;
  until: number;
}

export function createSourceReleases({ templates, git, log }: SourceReleaseOptions) {
  /** By where the repository is: two templates may have one of the same name beside them. */
  const lookups = new Map<string, Lookup>();

  /** Callers share one request, and its answer for a while. After a failure, only those who wait for an answer ask again before that. */
  function lookUp(template: TemplateMeta, repository: string, isAwaited: boolean): Lookup {
    const place = repositoryPlace(template, repository);
    const recent = lookups.get(place);
    if (recent !== undefined && performance.now() < recent.until && !(isAwaited && recent.hasFailed)) return recent;
    const answer = git.exec(['ls-remote', '--tags', '--', place], template.templateDir, GIT_LIMITS).then(({ exitCode, stdout, stderr }) => {
      if (exitCode !== 0) throw new Error(`Unable to discover Harness releases: ${stderr.slice(0, 800)}`);
      return stableTags(stdout);
    });
    const lookup: Lookup = { answer, known: recent?.known ?? [], hasFailed: false, until: performance.now() + KEPT_MS };
    lookups.set(place, lookup);
    answer.then(
      (latest) => (lookup.known = latest),
      (err: unknown) => {
        lookup.hasFailed = true;
        log.warn('harness_source_upgrade.discovery_failed', { template: template.name, err });
      },
    );
    return lookup;
  }

  /** The newest first. */
  async function releases(templateName: string, includeUnverified: boolean): Promise<HarnessRelease[]> {
    const template = templates.get(templateName);
    if (template?.source === undefined) return [];
    return withVerified(template.source, includeUnverified ? await lookUp(template, template.source.repository, true).answer : []);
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
      const others = includeUnverified ? lookUp(template, template.source.repository, false).known : [];
      return newerThan(version, withVerified(template.source, others));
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
