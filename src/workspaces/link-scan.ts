// Looks through the Markdown files of workspaces for names in double square brackets.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readWorkspaceFile } from './workspace-files.ts';

const LINK = /\[\[([^[\]\n]+)\]\]/g;
/** Written for agents by the system. */
const SKIPPED_FILES = new Set(['CLAUDE.md', 'AGENTS.md', 'README.md']);
const ISSUES = '.nerith/issues';
/** What is larger was not written to be read. */
const MAX_NOTE_BYTES = 1 << 20;

/** A file that mentions a name. */
export interface Backlink {
  workspaceId: string;
  workspaceTag: string;
  /** In the workspace, with slashes on every system. */
  path: string;
}

/** Millions, if every note mentions every name: so each name has the places of its notes in one list of them. */
export interface FoundLinks {
  notes: readonly Backlink[];
  places: ReadonlyMap<string, Uint32Array>;
}

export interface LinkScan {
  workspaces: readonly { id: string; tag: string; dir: string }[];
  /** As `linkKey` gives them. */
  names: ReadonlySet<string>;
}

/** Names that differ only in case or in the blanks around them are the same. */
export const linkKey = (name: string): string => name.trim().toLowerCase();

async function markdownIn(root: string, directory = ''): Promise<string[]> {
  const entries = await readdir(join(root, directory), { withFileTypes: true }).catch(() => []);
  const found: string[] = [];
  for (const entry of entries) {
    const path = directory === '' ? entry.name : `${directory}/${entry.name}`;
    if (entry.isFile() && entry.name.endsWith('.md') && !SKIPPED_FILES.has(entry.name)) found.push(path);
    if (!entry.isDirectory() || directory === ISSUES) continue;
    const inner = path === '.nerith' ? ISSUES : entry.name.startsWith('.') || entry.name === 'node_modules' ? undefined : path;
    // One by one: there may be more than a call takes arguments.
    if (inner !== undefined) for (const deeper of await markdownIn(root, inner)) found.push(deeper);
  }
  return found;
}

/** The files that mention each of the names. */
export async function scanLinks({ workspaces, names }: LinkScan): Promise<FoundLinks> {
  const notes: Backlink[] = [];
  const places = new Map(Array.from(names, (name): [string, number[]] => [name, []]));
  for (const { id: workspaceId, tag: workspaceTag, dir } of workspaces) {
    for (const path of await markdownIn(dir)) {
      const text = (await readWorkspaceFile(dir, path, { maxBytes: MAX_NOTE_BYTES }).catch(() => undefined)) ?? '';
      const mentioned = new Set<number[]>();
      for (const [, name = ''] of text.matchAll(LINK)) {
        const found = places.get(linkKey(name));
        if (found !== undefined) mentioned.add(found);
      }
      for (const found of mentioned) found.push(notes.length);
      if (mentioned.size > 0) notes.push({ workspaceId, workspaceTag, path });
    }
  }
  return { notes, places: new Map(Array.from(places, ([name, found]) => [name, Uint32Array.from(found)])) };
}
