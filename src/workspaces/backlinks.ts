// Where the Markdown files of workspaces mention a name in double square brackets.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { WorkspaceRegistry } from './lifecycle/workspace-registry.ts';
import { readWorkspaceFile } from './workspace-files.ts';

const FRESH_MS = 30_000;
const LINK = /\[\[([^[\]\n]+)\]\]/g;
/** Written for agents by the system. */
const SKIPPED_FILES = new Set(['CLAUDE.md', 'AGENTS.md', 'README.md']);
const ISSUES = '.nerith/issues';

/** A file that mentions the name. */
export interface Backlink {
  workspaceId: string;
  workspaceTag: string;
  /** In the workspace, with slashes on every system. */
  path: string;
}

export type Backlinks = ReadonlyMap<string, readonly Backlink[]>;

/** Names that differ only in case or in the blanks around them are the same. */
export const linkKey = (name: string): string => name.trim().toLowerCase();

async function markdownIn(root: string, directory = ''): Promise<string[]> {
  const entries = await readdir(join(root, directory), { withFileTypes: true }).catch(() => []);
  const found: string[] = [];
  for (const entry of entries) {
    const path = directory === '' ? entry.name : `${directory}/${entry.name}`;
    if (entry.isFile() && entry.name.endsWith('.md') && !SKIPPED_FILES.has(entry.name)) found.push(path);
    if (!entry.isDirectory() || directory === ISSUES) continue;
    if (path === '.nerith') found.push(...(await markdownIn(root, ISSUES)));
    else if (!entry.name.startsWith('.') && entry.name !== 'node_modules') found.push(...(await markdownIn(root, path)));
  }
  return found;
}

async function scan(registry: Pick<WorkspaceRegistry, 'list'>): Promise<Backlinks> {
  const links = new Map<string, Backlink[]>();
  for (const { id: workspaceId, tag: workspaceTag, dir } of registry.list()) {
    for (const path of await markdownIn(dir)) {
      const text = (await readWorkspaceFile(dir, path).catch(() => undefined)) ?? '';
      for (const key of new Set(Array.from(text.matchAll(LINK), ([, name = '']) => linkKey(name)))) {
        const files = links.get(key) ?? [];
        links.set(key, files);
        files.push({ workspaceId, workspaceTag, path });
      }
    }
  }
  return links;
}

/** Gives what the last look has found, and looks again in the background when that is a while ago. */
export function createBacklinks(registry: Pick<WorkspaceRegistry, 'list'>, clock: Pick<Clock, 'elapsed'> = systemClock) {
  let latest: { links: Backlinks; at: number } | undefined;
  let scanning: Promise<Backlinks> | undefined;

  const look = (): Promise<Backlinks> =>
    (scanning ??= scan(registry)
      .then((links) => {
        latest = { links, at: clock.elapsed() };
        return links;
      })
      .finally(() => (scanning = undefined)));

  return async (): Promise<Backlinks> => {
    if (latest === undefined) return look();
    if (clock.elapsed() - latest.at >= FRESH_MS) look().catch(() => undefined);
    return latest.links;
  };
}
