// Brings a home up to the running release: every migration is applied once and then recorded in _meta.json.
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { InvalidFileError, jsonText, loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import { membersOf } from '@corvask/base/is-record.ts';
import { OwnFile } from '@corvask/base/own-file.ts';
import { setAsideAndTell, foreignChangeListener, readStored, ownerNoticeLog } from '#src/core/stored-file.ts';
import { getCurrentVersion } from '#src/core/version.ts';
import type { MigrationContext, MigrationRecord } from './migration.ts';
import { REGISTRY } from './registry.ts';
import { snapshotConfig } from './snapshot.ts';

export interface AppliedMigration {
  id: string;
  appliedAt: string;
  appVersion: string;
}
export interface MigrationMeta {
  appVersion: string;
  appliedMigrations: AppliedMigration[];
}

export interface RunOptions {
  ctx: MigrationContext;
  registry?: readonly MigrationRecord[];
  /** Keeps a copy of the configuration before a migration; gives its path, undefined when there was nothing to copy. */
  snapshot?: (label: string) => Promise<string | undefined>;
}

export function migrationContext(home: string, launcherRoot: string): MigrationContext {
  const configDir = resolve(home, 'data/config');
  return {
    readJson: (name) => loadJsonFile(resolve(configDir, name)),
    writeJson: (name, value) => writeJson(resolve(configDir, name), value),
    removeJson: (name) => rm(resolve(configDir, name), { force: true }),
    configDir: () => configDir,
    userDataHome: () => home,
    launcherRoot: () => launcherRoot,
  };
}

/** Applies what is pending, in order; stops at the first failure and passes it on. Callers hold the bootstrap lock. */
export async function runMigrations({
  ctx,
  registry = REGISTRY,
  snapshot = (label) => snapshotConfig(ctx.userDataHome(), label),
}: RunOptions): Promise<void> {
  const log = ownerNoticeLog(ctx.userDataHome());
  const path = resolve(ctx.configDir(), '_meta.json');
  const meta = await readMeta(path, log);
  const file = new OwnFile(path, foreignChangeListener(log));
  const applied = new Set(meta.appliedMigrations.map((entry: unknown) => membersOf(entry)['id']));
  /** A new home has nothing to keep a copy of, and nothing to tell. */
  let isNew = false;
  for (const migration of registry) {
    if (applied.has(migration.id)) continue;
    let snapshotPath: string | undefined;
    try {
      snapshotPath = isNew ? undefined : await snapshot(`pre-${migration.id}`);
      isNew = snapshotPath === undefined;
      await apply(migration, ctx);
      meta.appVersion = getCurrentVersion();
      meta.appliedMigrations.push({ id: migration.id, appliedAt: new Date().toISOString(), appVersion: meta.appVersion });
      await file.replace(jsonText(meta));
    } catch (error) {
      console.error(
        `[migration] FAILED ${migration.id} — data may be in partial state. Snapshot: ${snapshotPath ?? '<none>'}. Error: ${errorMessage(error)}`,
      );
      throw error;
    }
    if (snapshotPath !== undefined) console.log(`[migration] applied ${migration.id} (snapshot: ${snapshotPath})`);
  }
}

/** A migration may be cut off and run again, so one that meets a damaged file goes on without it. */
async function apply(migration: MigrationRecord, ctx: MigrationContext): Promise<void> {
  for (;;) {
    try {
      return await migration.up(ctx);
    } catch (error) {
      if (!(error instanceof InvalidFileError)) throw error;
      await setAsideAndTell(error.path, error.cause, ownerNoticeLog(ctx.userDataHome()));
    }
  }
}

async function readMeta(path: string, log: Parameters<typeof readStored>[2]): Promise<MigrationMeta> {
  // Without it all are applied again, and find their work done.
  const stored = await readStored(path, (content) => content, log);
  const { appVersion, appliedMigrations } = membersOf(stored);
  if (!Array.isArray(appliedMigrations)) return { appVersion: getCurrentVersion(), appliedMigrations: [] };
  return {
    appVersion: typeof appVersion === 'string' ? appVersion : getCurrentVersion(),
    appliedMigrations: appliedMigrations as AppliedMigration[],
  };
}
