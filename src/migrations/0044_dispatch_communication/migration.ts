/*
 * Adds a communication record to each headless task that has none, with an unknown origin and no
 * reply expected. All tasks are converted in memory first; if that changes something, the old file
 * is copied to a backup and then replaced. A task that has the key is returned as it is, so a
 * repeated run writes nothing.
 */
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import type { MigrationRecord } from '../migration.ts';

export const migration: MigrationRecord = {
  id: '0044_dispatch_communication',
  appVersion: '0.93.1-beta',
  introducedAt: '2026-09-18',
  affects: ['<launcher>/state/headless-tasks.json'],
  summary: 'Says of each earlier headless run that nobody is known to have asked for it or waits for its answer.',
  up: (context) => migrateDispatchCommunication(context.launcherRoot()),
};

export async function migrateDispatchCommunication(launcherRoot: string): Promise<void> {
  const path = join(launcherRoot, 'state', 'headless-tasks.json');
  const registry = await loadJsonFile(path);
  if (registry === undefined) return;
  if (!isRecord(registry) || !Array.isArray(registry['tasks'])) throw new Error('Invalid headless task registry');
  const stored: unknown[] = registry['tasks'];
  const tasks = stored.map(migratedTask);
  // Compares by identity: migratedTask returns the same object when there is nothing to add. An
  // empty list ends here too, without a backup.
  if (tasks.every((task, index) => task === stored[index])) return;
  // The first backup is the one from before the migration; a later run must not replace it.
  await writeFileAtomic(`${path}.pre-0044.bak`, await readFile(path), { mode: (await stat(path)).mode & 0o777, onlyIfFree: true });
  // Comes after the backup, which reads the old content from this same path. Other keys of the
  // registry, such as version, are kept.
  await writeFileAtomic(path, JSON.stringify({ ...registry, tasks }, null, 2));
}

function migratedTask(task: unknown): Record<string, unknown> {
  if (!isRecord(task)) throw new Error('Invalid headless task');
  // The key alone decides, whatever its value, so null counts as migrated.
  if (Object.hasOwn(task, 'communication')) return task;
  const { wsId, resumeId, agent } = task;
  // The target is built from these three, so a task that lacks one stops the migration before a
  // write.
  if (![wsId, resumeId, agent].every((text) => typeof text === 'string' && text !== '')) {
    throw new Error('Headless task lacks its execution identity');
  }
  const target = { workspaceId: wsId, resumeId, agent };
  return { ...task, communication: { version: 1, origin: { kind: 'unknown' }, target, reply: { kind: 'none' } } };
}
