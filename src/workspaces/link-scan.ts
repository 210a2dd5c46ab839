// Looks through the Markdown files of workspaces for names in double square brackets.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readWorkspaceFile } from './workspace-files.ts';

const WIKILINK_RE = /\[\[([^[\]\n]+)\]\]/g;
/** Written for agents by the system. */
const SKIP_FILES = new Set(['CLAUDE.md', 'AGENTS.md', 'README.md']);
const ISSUES = '.nerith/issues';
/** Larger files are data, not notes. */
const MAX_NOTE_BYTES = 1 << 20;

/** A file that mentions a name. */
export interface EntityBacklink {
  workspaceId: string;
  workspaceTag: string;
  /** In the workspace, with slashes on every system. */
  path: string;
  /** Of an Issue. */
  issueId?: string;
}

/** Each name has the indexes of its notes: there are millions of mentions where every note mentions every name. */
export interface LinkIndex {
  notes: readonly EntityBacklink[];
  places: ReadonlyMap<string, Uint32Array>;
}

export interface LinkScan {
  workspaces: readonly { id: string; tag: string; dir: string }[];
  /** In the form of `linkKey`. */
  names: ReadonlySet<string>;
}

/** Names that differ only in case or in the blanks around them are the same. */
export const linkKey = (name: string): string => name.trim().toLowerCase();

async function listMarkdown(root: string, directory = ''): Promise<string[]> {
  const entries = await readdir(join(root, directory), { withFileTypes: true }).catch(() => []);
  const files: string[] = [];
  for (const entry of entries) {
    const path = directory === '' ? entry.name : `${directory}/${entry.name}`;
    if (entry.isFile() && entry.name.endsWith('.md') && !SKIP_FILES.has(entry.name)) files.push(path);
    if (!entry.isDirectory() || directory === ISSUES) continue;
    const inner = path === '.nerith' ? ISSUES : entry.name.startsWith('.') || entry.name === 'node_modules' ? undefined : path;
    // One by one: there may be more than a call takes arguments.
    if (inner !== undefined) for (const deeper of await listMarkdown(root, inner)) files.push(deeper);
  }
  return files;
}

/** The files that mention each of the names. */
export async function scanLinks({ workspaces, names }: LinkScan): Promise<LinkIndex> {
  const notes: EntityBacklink[] = [];
  const places = new Map(Array.from(names, (name): [string, number[]] => [name, []]));
  for (const { id: workspaceId, tag: workspaceTag, dir } of workspaces) {
    for (const path of await listMarkdown(dir)) {
      const text = (await readWorkspaceFile(dir, path, { maxBytes: MAX_NOTE_BYTES }).catch(() => undefined)) ?? '';
      const mentioned = new Set<number[]>();
      for (const [, name = ''] of text.matchAll(WIKILINK_RE)) {
        const noteIndexes = places.get(linkKey(name));
        if (noteIndexes !== undefined) mentioned.add(noteIndexes);
      }
      for (const noteIndexes of mentioned) noteIndexes.push(notes.length);
      const issueId = path.startsWith(`${ISSUES}/`) ? path.slice(ISSUES.length + 1, -'.md'.length) : undefined;
      if (mentioned.size > 0) notes.push({ workspaceId, workspaceTag, path, ...(issueId && { issueId }) });
    }
  }
  return { notes, places: new Map(Array.from(places, ([name, noteIndexes]) => [name, Uint32Array.from(noteIndexes)])) };
}
