// Codex files its conversations by day, those of all directories together, and keeps their titles in an index beside them.
import { asRecord } from '@corvask/base/is-record.ts';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { readForeignJsonLines, readLines } from '@corvask/base/json-lines.ts';
import { SharedTasks } from '@corvask/base/shared-reading.ts';
import type { NativeSessionFile } from '../cli-adapter.ts';
import { isRegularFile } from '../launch/agent-detection.ts';
import { asText, parseObject } from './agent-json.ts';
import { nativeSessionFile, workspaceSpellings } from './native-sessions.ts';

const CODEX_ROLLOUT_RE = /^rollout-.*\.jsonl$/;

/**
 * The conversations of a workspace on the two newest days, and around today: one that has just begun is there, also when others have
 * begun while the machine's clock was ahead.
 */
export async function listRollouts(codexHome: string, cwd: string): Promise<NativeSessionFile[]> {
  const targets = workspaceSpellings(cwd);
  const root = join(codexHome, 'sessions');
  const days = [...new Set([...(await recentDatedLeaves(root, 2)), ...daysAround(Date.now()).map((day) => join(root, day))])];
  const files = await Promise.all(
    days.map(async (day) => (await namesIn(day)).filter((name) => CODEX_ROLLOUT_RE.test(name)).map((name) => join(day, name))),
  );
  const sessions = await Promise.all(files.flat().map((file) => readRollout(file, targets).catch(() => undefined)));
  return sessions.filter((rollout) => rollout !== undefined);
}

async function readRollout(file: string, targets: readonly string[]): Promise<NativeSessionFile | undefined> {
  const { type, payload } = parseObject(await firstLine(file)) ?? {};
  const { id, cwd, source, parent_thread_id: parent } = asRecord(payload) ?? {};
  if (parent || asRecord(source)?.['subagent']) return undefined; // begun by another conversation, not by its user
  if (type !== 'session_meta' || typeof id !== 'string' || typeof cwd !== 'string' || !targets.includes(resolve(cwd))) return undefined;
  return nativeSessionFile(id, file);
}

async function firstLine(file: string): Promise<string> {
  for await (const line of readLines(file)) return line;
  return '';
}

/** Codex goes by the user's zone, which may be a day before or after. */
const daysAround = (now: number): string[] =>
  [-1, 0, 1].map((days) => new Date(now + days * 86_400_000).toISOString().slice(0, 10).replaceAll('-', '/'));

/** The newest days of the newest month, latest first. */
async function recentDatedLeaves(root: string, count: number): Promise<string[]> {
  const [year] = await newestDirectories(root, 1);
  const [month] = year === undefined ? [] : await newestDirectories(year, 1);
  return month === undefined ? [] : newestDirectories(month, count);
}

const newestDirectories = async (directory: string, count: number): Promise<string[]> =>
  (await namesIn(directory))
    .filter((name) => /^\d+$/.test(name))
    .toSorted()
    .slice(-count)
    .toReversed()
    .map((name) => join(directory, name));

const namesIn = (directory: string): Promise<string[]> => readdir(directory).catch(() => []);

const indexBuilds = new SharedTasks<Map<string, string>>();

/** Titles by conversation. */
export const readCodexSessionTitleIndex = (codexHome: string): Promise<Map<string, string>> =>
  indexBuilds.run(codexHome, () => buildTitleIndex(codexHome));

async function buildTitleIndex(codexHome: string): Promise<Map<string, string>> {
  const titles = new Map<string, string>();
  const add = (id: unknown, title: unknown) => {
    const text = asText(title)?.trim();
    if (typeof id === 'string' && text) titles.set(id, text);
  };
  try {
    for await (const entry of readForeignJsonLines(join(codexHome, 'session_index.jsonl'))) {
      const { id, thread_name: name } = asRecord(entry) ?? {};
      add(id, name);
    }
  } catch {
    // An index that cannot be read to its end still names what came before.
  }
  for (const { thread_id: id, display_title: title } of await readDesktopCatalog(join(codexHome, 'sqlite/codex-dev.db'))) add(id, title);
  return titles;
}

/** The desktop application's own list, whose titles are the ones that the user sees. */
async function readDesktopCatalog(path: string): Promise<Record<string, unknown>[]> {
  try {
    if (!isRegularFile(path)) return [];
    const { DatabaseSync } = await import('node:sqlite');
    const database = new DatabaseSync(path, { readOnly: true });
    try {
      return database.prepare('SELECT thread_id, display_title FROM local_thread_catalog').all();
    } finally {
      database.close();
    }
  } catch {
    return [];
  }
}
