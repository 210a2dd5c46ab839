/*
 * Gives a roster record to each identity that has none, unless its workspace is purged or being
 * purged or its id cannot serve as a roster file name. Registry, catalogue, tasks and rosters are
 * read and checked first, and the new records are built in memory, so bad input throws before a
 * file is touched. Then just the rosters that gained a record are written, in version 4. A second
 * run finds these identities recorded and writes nothing.
 */
import { hash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { ifMissing } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { backupDirectory, backUp } from '../backup-directory.ts';
import type { MigrationRecord } from '../migration.ts';
import { checkedIdentities, identitiesPath, type Identity } from '../session-identities.ts';
import { normalizedRoster, type RosterRow } from './roster.ts';

export const migration: MigrationRecord = {
  id: '0040_unified_session_records',
  appVersion: '0.89.4-beta',
  introducedAt: '2026-08-15',
  affects: ['<launcher>/state/sessions/*.json'],
  summary: 'Gives every Session identity of a workspace that is not purged a record in the roster.',
  rationale: 'Terminal, Web and headless become surfaces of one durable Session, also for what began as a headless run.',
  up: async (context) => {
    await migrateUnifiedSessionRecords(context.launcherRoot(), {
      backupRoot: backupDirectory(context.userDataHome(), `pre-${migration.id}`),
    });
  },
};

/**
 * Used both ways: it takes the workspace id from a file name, and it keeps out identities whose id
 * would not make such a name. `w1` passes, `a/b` does not. Sharing the pattern ensures that a
 * roster written here is found again by the next run.
 */
const rosterName = /^([A-Za-z0-9_-]+)\.json$/;
type Rosters = Map<string, RosterRow[]>;

export async function migrateUnifiedSessionRecords(
  launcherRoot: string,
  { backupRoot }: { backupRoot?: string } = {},
): Promise<{ migrated: boolean; created: number; files: number }> {
  const identities = await readIdentities(launcherRoot);
  // A missing registry ends the run quietly. An empty one does not: the first roster row would
  // then throw for want of an identity.
  if (identities === undefined) return { migrated: false, created: 0, files: 0 };
  const purged = await purgedWorkspaces(launcherRoot);
  const tasks = await latestTasks(launcherRoot);
  const directory = join(launcherRoot, 'state', 'sessions');
  const rosters = await readRosters(directory);
  const rows = [...rosters.values()].flat();
  checkOwnership(rows, identities);

  const recorded = new Set(rows.map(({ resumeId }) => resumeId));
  const ids = new Set(rows.map(({ id }) => id));
  // The order decides the numbers in the names, so ties on `createdAt` are broken by resumeId. The
  // result then does not depend on the order of the registry.
  const missing = [...identities.values()]
    .filter(({ resumeId, wsId }) => !recorded.has(resumeId) && !purged.has(wsId) && rosterName.test(`${wsId}.json`))
    .toSorted((a, b) => a.createdAt - b.createdAt || Number(a.resumeId > b.resumeId) - Number(a.resumeId < b.resumeId));
  const changed = new Set<string>();
  // Each record joins its roster before the next is built, because the next name is counted from
  // the roster: after c7, two claude identities become c8 and c9, not c8 twice.
  for (const identity of missing) {
    const roster = rosters.get(identity.wsId) ?? [];
    const row = recordOf(identity, tasks.get(identity.resumeId), roster);
    if (ids.has(row.id)) throw new Error(`generated Session record id conflicts: ${row.id}`);
    ids.add(row.id);
    rosters.set(identity.wsId, [...roster, row]);
    changed.add(identity.wsId);
  }
  // Rosters that gained nothing keep their old version on disk; their normalized rows were needed
  // for the checks alone.
  for (const wsId of changed) {
    const path = join(directory, `${wsId}.json`);
    // A workspace may get its first roster here, and then there is no file to back up.
    if (backupRoot !== undefined && (await fileExists(path))) await backUp(path, join(backupRoot, 'state', 'sessions', `${wsId}.json`));
    await writeJson(path, { version: 4, records: rosters.get(wsId) });
  }
  return { migrated: missing.length > 0, created: missing.length, files: changed.size };
}

async function readIdentities(launcherRoot: string): Promise<Map<string, Identity> | undefined> {
  const registry = await loadJsonFile(identitiesPath(launcherRoot));
  if (registry === undefined) return undefined;
  if (!isRecord(registry) || registry['version'] !== 1 || !Array.isArray(registry['records'])) {
    throw new Error('resume-identities.json has an unsupported shape');
  }
  const identities = new Map<string, Identity>();
  for (const identity of checkedIdentities(registry['records'])) {
    // Without this check the Map would silently keep the last of two identities with the same
    // resumeId.
    if (identities.has(identity.resumeId)) throw new Error(`resume-identities.json contains duplicate identity ${identity.resumeId}`);
    identities.set(identity.resumeId, identity);
  }
  return identities;
}

async function purgedWorkspaces(launcherRoot: string): Promise<Set<unknown>> {
  // Without a catalogue no workspace counts as purged. The same holds for a workspace that the
  // catalogue does not list: its identities still get records.
  const catalogue = (await loadJsonFile(join(launcherRoot, 'state', 'workspace-catalog.json'))) ?? { version: 1, workspaces: [] };
  if (!isRecord(catalogue) || catalogue['version'] !== 1 || !Array.isArray(catalogue['workspaces'])) {
    throw new Error('workspace-catalog.json has an unsupported shape');
  }
  const rows = catalogue['workspaces'].filter(isRecord);
  return new Set(rows.filter(({ lifecycle }) => lifecycle === 'purged' || lifecycle === 'purging').map(({ id }) => id));
}

/**
 * A row without one of the required members is ignored as a whole. A malformed `finishedAt` or
 * `agentSessionId` is merely treated as absent, so the task still counts.
 */
const taskSchema = z.object({
  taskId: z.string(),
  resumeId: z.string(),
  prompt: z.string(),
  startedAt: z.number(),
  finishedAt: z.number().optional().catch(undefined),
  agentSessionId: z.string().optional().catch(undefined),
});
type Task = z.infer<typeof taskSchema>;

/** The task of each Session that started last. */
async function latestTasks(launcherRoot: string): Promise<Map<string, Task>> {
  const registry = (await loadJsonFile(join(launcherRoot, 'state', 'headless-tasks.json'))) ?? { tasks: [] };
  if (!isRecord(registry) || !Array.isArray(registry['tasks'])) throw new Error('headless-tasks.json has an unsupported shape');
  const latest = new Map<string, Task>();
  for (const row of registry['tasks']) {
    const { data: task } = taskSchema.safeParse(row);
    // With equal starts the later row wins, and -Infinity lets the first task in whatever its
    // start.
    if (task !== undefined && task.startedAt >= (latest.get(task.resumeId)?.startedAt ?? -Infinity)) latest.set(task.resumeId, task);
  }
  return latest;
}

async function readRosters(directory: string): Promise<Rosters> {
  const names = await readdir(directory).catch(ifMissing([]));
  const rosters: Rosters = new Map();
  for (const name of names) {
    const wsId = rosterName.exec(name)?.[1];
    if (wsId === undefined) continue;
    const content = await loadJsonFile(join(directory, name));
    if (content !== undefined) rosters.set(wsId, normalizedRoster(wsId, content));
  }
  return rosters;
}

/**
 * Ids and resume identities must be unique across the rosters of every workspace, not just within
 * one. Each row needs an identity with the same workspace and agent; an identity without a row is
 * no error, since that is what the migration fills in.
 */
function checkOwnership(rows: readonly RosterRow[], identities: ReadonlyMap<string, Identity>): void {
  const ids = new Set<string>();
  const resumeIds = new Set<string>();
  for (const { id, resumeId, wsId, agent } of rows) {
    if (ids.has(id)) throw new Error(`duplicate Session record id ${id}`);
    if (resumeIds.has(resumeId)) throw new Error(`duplicate Session resume identity ${resumeId}`);
    ids.add(id);
    resumeIds.add(resumeId);
    const identity = identities.get(resumeId);
    if (identity === undefined) throw new Error(`SessionRecord ${id} has no ResumeIdentityRecord: ${resumeId}`);
    if (identity.wsId !== wsId || identity.agent !== agent) {
      throw new Error(`SessionRecord ${id} ownership conflicts with resume identity ${resumeId}`);
    }
  }
}

function recordOf(identity: Identity, task: Task | undefined, roster: readonly RosterRow[]): RosterRow {
  const { resumeId, wsId, agent, createdAt, updatedAt, agentSessionId } = identity;
  const prefix = namePrefix(agent);
  // Only names of the same agent made of prefix and digits count: c3, c7 and a renamed `cat` give
  // 3 and 7, so the next is c8. Gaps are not filled, and a roster without such names starts at 1.
  const numbers = roster
    .filter((row) => row.agent === agent && row.name.startsWith(prefix) && /^\d+$/.test(row.name.slice(prefix.length)))
    .map(({ name }) => Number(name.slice(prefix.length)));
  const fallbackTitle = task?.prompt.trim().slice(0, 200);
  const nativeId = typeof agentSessionId === 'string' ? agentSessionId : task?.agentSessionId;
  // The id depends on agent and resumeId alone, so a repeated run would generate the same one. An
  // empty title adds no member, because spreading an empty string adds nothing.
  return {
    id: `${prefix}-migrated-${hash('sha256', resumeId).slice(0, 16)}`,
    resumeId,
    wsId,
    agent,
    name: `${prefix}${Math.max(0, ...numbers) + 1}`,
    createdAt: new Date(createdAt).toISOString(),
    lastActiveAt: new Date(Math.max(updatedAt, task?.finishedAt ?? 0, task?.startedAt ?? 0)).toISOString(),
    state: 'paused',
    surface: task === undefined ? 'terminal' : 'headless',
    ...(fallbackTitle && { fallbackTitle }),
    ...(task && { sourceRunId: task.taskId }),
    ...(nativeId !== undefined && { resumeHint: { kind: 'agent-session-id', value: nativeId } }),
  };
}

const prefixes = new Map([
  ['claude', 'c'],
  ['codex', 'x'],
  ['opencode', 'o'],
  ['pi', 'p'],
  ['shell', 'sh'],
]);
/**
 * An agent outside the table takes its first ASCII letter or digit in lower case, or `s` if it has
 * none. `cursor` thus gets c like claude, which is why names are counted per agent.
 */
const namePrefix = (agent: string): string => prefixes.get(agent) ?? /[a-z0-9]/i.exec(agent)?.[0].toLowerCase() ?? 's';
