/*
 * Takes the `runtimeBinding` out of each identity in a version 2 registry, writes it to a file per
 * Session, and then rewrites the registry as version 1 without bindings. Bindings are parsed
 * before the first write, so an invalid one stops the run with nothing changed. The registry is
 * rewritten last: a run that fails halfway still finds version 2, starts over, and accepts the
 * dossiers it has already written as long as they are equal.
 */
import { join } from 'node:path';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { currentDirectories, isDirectory } from '../../core/workspace-places.ts';
import { backupDirectory, backUp } from '../backup-directory.ts';
import type { MigrationRecord } from '../migration.ts';
import { checkedIdentities, identitiesPath, type Identity } from '../session-identities.ts';

export const migration: MigrationRecord = {
  id: '0039_workspace_session_runtime_bindings',
  appVersion: '0.89.3-beta',
  introducedAt: '2026-08-11',
  affects: [
    '<launcher>/state/resume-identities.json',
    '<launcher>/state/workspace-manager-sessions/*.json',
    '<workspace>/.nerith/sessions/*.json',
  ],
  summary: 'Moves the AI binding of each Session out of the identity registry into a dossier that its workspace owns.',
  up: async (context) => {
    await migrateWorkspaceSessionRuntimeBindings(context.launcherRoot(), {
      backupRoot: backupDirectory(context.userDataHome(), `pre-${migration.id}`),
    });
  },
};

/**
 * Members that the schema does not name are dropped, and an empty `model` is left out like a
 * missing one. The result is compared as JSON text with a dossier on disk, so the fixed member
 * order here matters: another order would make an equal dossier look different.
 */
const bindingSchema = z
  .object({
    version: z.literal(1),
    credential: z.discriminatedUnion('source', [
      z.object({ source: z.literal('native') }),
      z.object({
        source: z.literal('vault'),
        credentialSlug: z.string(),
        wireShape: z.enum(['anthropic', 'google-generative-ai', 'openai-chat', 'openai-responses']),
      }),
      z.object({ source: z.literal('workspace'), fingerprint: z.string() }),
    ]),
    model: z.string().optional(),
    reasoningEffort: z.enum(['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra']).optional(),
  })
  .transform(({ version, credential, model, reasoningEffort }) => ({
    version,
    credential,
    ...(model && { model }),
    ...(reasoningEffort && { reasoningEffort }),
  }));

export async function migrateWorkspaceSessionRuntimeBindings(
  launcherRoot: string,
  { backupRoot }: { backupRoot?: string } = {},
): Promise<{ migrated: boolean; sessions: number }> {
  const path = identitiesPath(launcherRoot);
  const registry = await loadJsonFile(path);
  if (registry === undefined) return { migrated: false, sessions: 0 };
  if (!isRecord(registry) || !Array.isArray(registry['records']) || (registry['version'] !== 1 && registry['version'] !== 2)) {
    throw new Error('resume-identities.json has an unsupported shape');
  }
  // Version 1 carries no bindings to move. It is also what this migration leaves behind, so a
  // second run ends here.
  if (registry['version'] === 1) return { migrated: false, sessions: 0 };

  const identities = checkedIdentities(registry['records']);
  const dossiers = identities.flatMap((identity) => {
    // An identity without the member gets no dossier but stays in the registry. A member that is
    // present with the value null fails the schema and throws.
    if (!Object.hasOwn(identity, 'runtimeBinding')) return [];
    const { data: ai } = bindingSchema.safeParse(identity['runtimeBinding']);
    if (ai === undefined) throw new Error('resume-identities.json contains an invalid Session runtime binding');
    return [{ identity, dossier: { version: 1, resumeId: identity.resumeId, agent: identity.agent, ai } }];
  });
  if (backupRoot !== undefined) await backUp(path, join(backupRoot, 'state', 'resume-identities.json'));
  const locations = await workspaceLocations(launcherRoot);
  for (const { identity, dossier } of dossiers) {
    const target = dossierPath(launcherRoot, locations, identity);
    // The binding leaves the registry all the same, because the records below are stripped without
    // regard to this branch. After that, the backup of the registry is what still holds it.
    if (target === undefined) {
      console.warn(`[migration] the AI choice of Session ${identity.resumeId} was left out: its workspace ${identity.wsId} is not there`);
      continue;
    }
    const existing = await loadJsonFile(target);
    if (existing === undefined) await writeJson(target, dossier, { mode: 0o600 });
    else if (JSON.stringify(existing) !== JSON.stringify(dossier)) {
      throw new Error(`Session ${identity.resumeId} already owns a different Workspace AI config`);
    }
  }
  const records = identities.map(({ runtimeBinding: _moved, ...identity }) => identity);
  await writeJson(path, { version: 1, records }, { mode: 0o600 });
  // Counts the bindings found, including those passed over with a warning.
  return { migrated: true, sessions: dossiers.length };
}

/**
 * Builds the dossier's path, or gives undefined when no directory is known for the workspace. The
 * resumeId becomes a file name, so one that could lead to another directory throws, for the
 * workspace manager too: `a/b` and `..` are refused, while `a.b` gives `a.b.json`.
 */
function dossierPath(launcherRoot: string, locations: ReadonlyMap<string, string>, { resumeId, wsId }: Identity): string | undefined {
  if (resumeId === '' || resumeId === '.' || resumeId === '..' || /[/\\\0]/.test(resumeId)) {
    throw new Error(`invalid Session resumeId for Workspace storage: ${resumeId}`);
  }
  if (wsId === 'workspace-manager') return join(launcherRoot, 'state', 'workspace-manager-sessions', `${resumeId}.json`);
  const location = locations.get(wsId);
  return location && join(location, '.nerith', 'sessions', `${resumeId}.json`);
}

/** Where each workspace lies, departed ones included; the registry of active workspaces knows best. One that is gone is left out. */
async function workspaceLocations(launcherRoot: string): Promise<Map<string, string>> {
  const locations = new Map<string, string>();
  const add = (rows: unknown, activeName: string) => {
    for (const row of Array.isArray(rows) ? rows.filter(isRecord) : []) {
      const { id, [activeName]: activeDir, departedDir } = row;
      if (typeof id !== 'string' || typeof activeDir !== 'string') continue;
      const here = currentDirectories(launcherRoot, id, { activeDir, ...(typeof departedDir === 'string' && { departedDir }) });
      const directory = here.departedDir ?? here.activeDir;
      // A row whose directory does not exist sets nothing, so it cannot displace an entry that an
      // earlier file supplied.
      if (isDirectory(directory)) locations.set(id, directory);
    }
  };
  const catalogue = await loadJsonFile(join(launcherRoot, 'state', 'workspace-catalog.json'));
  if (isRecord(catalogue)) add(catalogue['workspaces'], 'activeDir');
  // Must be added after the catalogue, since a later `set` for the same id replaces the earlier
  // one.
  const active = await loadJsonFile(join(launcherRoot, 'workspaces.json'));
  if (isRecord(active)) add(active['workspaces'], 'dir');
  return locations;
}
