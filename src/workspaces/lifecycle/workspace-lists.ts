// Which workspaces there are. The catalogue tells it, and workspaces.json repeats the active ones for other programs. Each of the two can be an
// older copy, damaged or gone: the directory of a workspace decides.
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { jsonValue } from '@corvask/base/json-value.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { OwnFile } from '@corvask/base/own-file.ts';
import * as z from 'zod';
import type { StructuredLogger } from '#src/core/logger.ts';
import { foreignChangeListener, readStored } from '#src/core/stored-file.ts';
import { currentDirectories, departedRoot, existingDirectory, isDirectory, workspacesRoot } from '#src/core/workspace-places.ts';
import { readUpgradeState, TEMPLATE_PATHS } from '../upgrades/upgrade-files.ts';
import { readWorkspaceFile } from '../workspace-files.ts';
import {
  notAbsorbed,
  catalogRecordToMeta,
  parseRecords,
  recordFromMeta,
  recordSchema,
  WorkspaceCatalog,
  type WorkspaceCatalogRecord,
} from './workspace-catalog.ts';
import { freeTag, hasTag, parseWorkspaces, WorkspaceRegistry, type WorkspaceMeta } from './workspace-registry.ts';

export interface WorkspaceListsOptions {
  launcherRoot: string;
  /** A directory without any Session may be a copy that the owner has made by hand. */
  hasSessions: (workspaceId: string) => boolean;
  log: StructuredLogger;
}

/** Opens the registry and the catalogue. What one of them lacks comes from the other, and the owner is told. */
export async function openWorkspaceLists({ launcherRoot, hasSessions, log }: WorkspaceListsOptions) {
  const onForeignChange = foreignChangeListener(log);
  const registryFile = await openList(join(launcherRoot, 'workspaces.json'), parseWorkspaces, log, (message) =>
    onForeignChange(`${message} Workspaces that it knows alone appear with the next start.`),
  );
  const catalogFile = await openList(join(launcherRoot, 'state', 'workspace-catalog.json'), parseRecords, log, onForeignChange);
  const lists: Lists = { active: byId(registryFile.stored ?? []), records: byId(catalogFile.stored ?? []), notices: [] };
  await addFromElsewhere(launcherRoot, lists);
  alignWithDirectories(launcherRoot, lists, { hasCatalog: catalogFile.wasThere });
  const isReadable = !registryFile.isUnreadable && !catalogFile.isUnreadable;
  if (isReadable) {
    await addDeparted(launcherRoot, lists);
    const isLost = registryFile.stored === undefined && catalogFile.stored === undefined;
    await addActive(launcherRoot, lists, { hasSessions, isLost });
  }
  if (isReadable && lists.notices.length > 0) {
    const reason =
      'The lists of workspaces, workspaces.json and state/workspace-catalog.json, did not fit the directories that are there: one is an older copy, damaged or missing. It was put right.';
    log.tellOwner('workspaces.lists_corrected', [reason, ...lists.notices].join(' '));
  }
  const records = [...lists.records.values()];
  const catalog = new WorkspaceCatalog(catalogFile.file, records, registryFile.write);
  await registryFile.correct([...catalog.active.values()]);
  await catalogFile.correct(records);
  log.info('registry.loaded', { path: registryFile.file.path, count: catalog.active.size });
  log.info('workspace_catalog.loaded', { path: catalogFile.file.path, count: records.length });
  return { registry: new WorkspaceRegistry(() => catalog.active), catalog };
}

interface Lists {
  /** As workspaces.json has them. */
  active: Map<string, WorkspaceMeta>;
  records: Map<string, WorkspaceCatalogRecord>;
  /** What the owner is to know of the corrections. */
  notices: string[];
}

const byId = <T extends { id: string }>(list: readonly T[]): Map<string, T> => new Map(list.map((entry) => [entry.id, entry]));

async function openList<T>(
  path: string,
  parse: (content: unknown) => T[],
  log: StructuredLogger,
  onForeignChange: (message: string) => void,
) {
  const wasThere = existsSync(path);
  const stored = await readStored(path, parse, log);
  const file = new OwnFile(path, onForeignChange);
  /** What is in it is as it was, and comes back with the right to read it. */
  const isUnreadable = stored === undefined && existsSync(path);
  /** A list that can't be written is corrected by the next start. */
  const write = (list: readonly T[]): Promise<void> =>
    file
      .replace(JSON.stringify({ version: 1, workspaces: list }, null, 2))
      .catch((err: unknown) => log.warn('workspaces.list_not_written', { path, err }));
  return {
    wasThere,
    stored,
    isUnreadable,
    file,
    write,
    async correct(list: readonly T[]): Promise<void> {
      if (!isUnreadable && JSON.stringify(list) !== JSON.stringify(stored)) await write(list);
    },
  };
}

/** The workspaces of lists from another computer that had replaced this one's file, as far as their directories are here. */
async function addFromElsewhere(launcherRoot: string, { active, records }: Lists): Promise<void> {
  const names = (await readdir(launcherRoot).catch(() => [])).filter((name) => name.startsWith('workspaces.json.from-elsewhere-'));
  for (const name of names.toSorted().toReversed()) {
    const workspaces = await loadJsonFile(join(launcherRoot, name))
      .then(parseWorkspaces)
      .catch(() => []);
    for (const workspace of workspaces) {
      const isListed = active.has(workspace.id) || records.has(workspace.id) || hasTag(active.values(), workspace.tag);
      if (!isListed && existingDirectory(workspacesRoot(launcherRoot), workspace.id) !== undefined) active.set(workspace.id, workspace);
    }
  }
}

/**
 * Below one of its two places alone, a workspace is what that place says. In neither, since its drive may be away, and in both, the
 * lists count as they are; where they differ, it has departed. A move that was cut off is finished by the recovery, and what was purged is
 * gone for good.
 */
function alignWithDirectories(launcherRoot: string, lists: Lists, { hasCatalog }: { hasCatalog: boolean }): void {
  const { active, records, notices } = lists;
  for (const id of new Set([...active.keys(), ...records.keys()])) {
    const [activeDir, departedDir] = [workspacesRoot(launcherRoot), departedRoot(launcherRoot)].map((root) => existingDirectory(root, id));
    const listed = active.get(id);
    const known = records.get(id);
    // Outside of this home, an active one lies where workspaces.json has it: its owner may have moved it.
    const record = { ...(known ?? recordFromMeta(listed!)), ...(listed !== undefined && { activeDir: listed.dir }) };
    records.set(id, { ...record, ...currentDirectories(launcherRoot, id, record) });
    if (['offboarding', 'restoring', 'purged'].includes(record.lifecycle)) continue;
    const isOnlyActive = activeDir !== undefined && departedDir === undefined;
    const isOnlyDeparted = activeDir === undefined && departedDir !== undefined;
    if (isOnlyActive || (record.lifecycle === 'active' && !isOnlyDeparted)) {
      const tag = listed?.tag ?? freeTag(record.tag, [...active.values()]);
      active.set(id, { ...catalogRecordToMeta(record), tag });
      records.set(id, { ...records.get(id)!, ...notAbsorbed, tag, lifecycle: 'active' });
      const isAgreed = listed !== undefined && (known?.lifecycle === 'active' || (known === undefined && !hasCatalog));
      if (!isAgreed) notices.push(`“${tag}” is active.`);
    } else if (isOnlyDeparted) {
      if (listed === undefined && record.lifecycle !== 'active') continue;
      active.delete(id);
      if (record.lifecycle === 'active')
        records.set(id, { ...records.get(id)!, lifecycle: 'departed', departedDir, departedAt: undefined });
      notices.push(`“${record.tag}” has departed.`);
    } else if (activeDir !== undefined && listed !== undefined) {
      records.set(id, { ...records.get(id)!, lifecycle: 'offboarding', departedDir }); // the recovery keeps the other directory aside
      notices.push(`“${record.tag}” has departed, though a backup has brought it back.`);
    }
  }
}

const noteSchema = z.looseObject({ workspaceId: z.string(), workspaceTag: z.string(), preparedAt: z.string(), reason: z.string() });

/** Takes in departed workspaces that no list knows, and what the catalogue lacks of others: all left a note when they departed. */
async function addDeparted(launcherRoot: string, { records, notices }: Lists): Promise<void> {
  const root = departedRoot(launcherRoot);
  for (const id of await readdir(root).catch(() => [])) {
    const known = records.get(id);
    const directory = existingDirectory(root, id);
    if (directory === undefined || (known !== undefined && (known.lifecycle !== 'departed' || known.departedAt))) continue;
    const note = await readWorkspaceFile(directory, '.nerith/offboarding.json').catch(() => undefined);
    const { data } = noteSchema.safeParse(jsonValue(note ?? ''));
    if (data?.workspaceId !== id) continue;
    const { schemaVersion: _, workspaceId: __, workspaceTag: tag, ...handoff } = data;
    const { preparedAt: at, reason } = handoff;
    const workspace = { id, tag, activeDir: join(workspacesRoot(launcherRoot), id), createdAt: at, ...(await templateOf(directory)) };
    const departure = { lifecycle: 'departed', departedDir: directory, departedAt: at, updatedAt: at, reason, handoff };
    records.set(id, recordSchema.parse({ ...workspace, ...known, ...departure }));
    if (known === undefined) notices.push(`“${tag}” has departed.`);
  }
}

/**
 * Takes in active workspaces that no list knows, since both may be older copies. One without Sessions is left out: a copy that was made by
 * hand would run its schedules, and buy a second time. The owner reads of it only when no list can be used.
 */
async function addActive(
  launcherRoot: string,
  { records, notices }: Lists,
  { hasSessions, isLost }: Pick<WorkspaceListsOptions, 'hasSessions'> & { isLost: boolean },
): Promise<void> {
  const root = workspacesRoot(launcherRoot);
  const unfinished = new Set(await readdir(join(launcherRoot, 'state', 'unfinished-workspaces')).catch(() => []));
  for (const id of await readdir(root).catch(() => [])) {
    const dir = existingDirectory(root, id);
    if (dir === undefined || records.has(id) || unfinished.has(id) || !isDirectory(join(dir, '.nerith'))) continue;
    if (!hasSessions(id)) {
      if (isLost) notices.push(`${dir} was left out: no Session has worked there, so it may be a copy.`);
      continue;
    }
    const createdAt = (await stat(dir)).birthtime.toISOString();
    records.set(id, recordFromMeta({ id, tag: id, dir, createdAt, ...(await templateOf(dir)) }));
    notices.push(`“${id}” is active.`);
  }
}

async function templateOf(directory: string): Promise<Pick<WorkspaceMeta, 'template' | 'spawnedFromVersion'>> {
  const state = await readUpgradeState(directory, TEMPLATE_PATHS).catch(() => undefined);
  return state === undefined ? {} : { template: state.template, spawnedFromVersion: state.appliedVersion };
}
