/*
 * Moves the defaultAgent of each listed workspace from .nerith/workspace.json to the interactive
 * mode in .nerith/settings.json. The catalogue gives the directories, and migrateWorkspace handles
 * one at a time: it checks the metadata, reads the settings, writes them if they have no default
 * yet, and then writes the metadata without the key. That key is the only sign of work left to do,
 * so a finished workspace is passed over on the next run.
 */
import { join } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile, readJson, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import type { MigrationRecord } from '../migration.ts';
import { workspaceDirectories } from '../workspace-directories.ts';

export const migration: MigrationRecord = {
  id: '0042_workspace_default_agent',
  appVersion: '0.92.1',
  introducedAt: '2026-09-10',
  affects: ['<workspace>/.nerith/workspace.json', '<workspace>/.nerith/settings.json'],
  summary: "Moves a workspace's default agent from its metadata into its runtime settings.",
  up: (context) => migrateWorkspaceDefaultAgent(context.launcherRoot()),
};

const modeSchema = z.looseObject({ defaultAgent: z.string().trim().min(1).max(64).optional() });
/**
 * A prefault is parsed like input, so { version: 3 } comes out with runtime { interactive: {},
 * headless: {} }. The loose objects let unknown keys through, which then survive the rewrite.
 */
const settingsSchema = z.looseObject({
  version: z.literal(3),
  runtime: z.looseObject({ interactive: modeSchema.prefault({}), headless: modeSchema.prefault({}) }).prefault({}),
});
const emptyMode = { agents: {}, recent: { agents: {} } };
const emptySettings = { version: 3 as const, runtime: { interactive: emptyMode, headless: emptyMode } };

export async function migrateWorkspaceDefaultAgent(launcherRoot: string): Promise<void> {
  const catalogue = await readObject(join(launcherRoot, 'state', 'workspace-catalog.json'));
  for (const { activeDir, departedDir } of workspaceDirectories(launcherRoot, catalogue)) {
    // A failure here ends the whole run, and later workspaces are not reached; those already done
    // are skipped next time.
    if (activeDir !== undefined) await migrateWorkspace(activeDir);
    if (departedDir === undefined) continue;
    // A restored workspace has to have the new form too, but a departed one, which isn't in use, must not keep the system from starting.
    await migrateWorkspace(departedDir).catch((error: unknown) => {
      console.warn(`[migration] the departed workspace in ${departedDir} was left as it is: ${errorMessage(error)}`);
    });
  }
}

async function migrateWorkspace(directory: string): Promise<void> {
  const metadataPath = join(directory, '.nerith', 'workspace.json');
  const metadata = await readObject(metadataPath);
  // A key with the value null counts as present and is refused below.
  if (metadata === undefined || !Object.hasOwn(metadata, 'defaultAgent')) return;
  const { defaultAgent, ...kept } = metadata;
  if (typeof defaultAgent !== 'string' || defaultAgent.trim() === '') throw new Error(`invalid defaultAgent: ${metadataPath}`);
  const settingsPath = join(directory, '.nerith', 'settings.json');
  // Read before either write, so settings that don't fit the schema leave both files as they were.
  const settings = await readJson(settingsPath, settingsSchema, emptySettings);
  const { interactive } = settings.runtime;
  // A default that the settings already have wins, and the one from the metadata is dropped.
  if (interactive.defaultAgent === undefined) {
    const runtime = { ...settings.runtime, interactive: { ...interactive, defaultAgent: defaultAgent.trim() } };
    await writeJson(settingsPath, { ...settings, runtime });
  }
  // Last, so that a run that was cut short between the two is taken up again.
  await writeJson(metadataPath, kept);
}

/**
 * Gives undefined for a missing file, but throws on JSON that is not an object, such as [].
 */
async function readObject(path: string): Promise<Record<string, unknown> | undefined> {
  const value = await loadJsonFile(path);
  if (value !== undefined && !isRecord(value)) throw new Error(`invalid object: ${path}`);
  return value;
}
