/*
 * Replaces `telegramConnector: true` with `connectorDesk: telegram` in the frontmatter of each
 * workspace's Issue files. The new text is computed in full first, and a file is written only if
 * it differs, so repeated runs leave migrated files alone.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { errorMessage, ifMissing } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import type { MigrationRecord } from '../migration.ts';
import { workspaceDirectories } from '../workspace-directories.ts';

export const migration: MigrationRecord = {
  id: '0041_connector_desk_flag',
  appVersion: '0.89.5-beta',
  introducedAt: '2026-08-19',
  affects: ['<workspace>/.nerith/issues/*.md'],
  summary: 'Names the chat connector of a desk Issue instead of flagging Telegram.',
  up: (context) => migrateConnectorDeskFlag(context.launcherRoot()),
};

export async function migrateConnectorDeskFlag(launcherRoot: string): Promise<void> {
  const catalogue = await loadJsonFile(join(launcherRoot, 'state', 'workspace-catalog.json'));
  for (const { activeDir } of workspaceDirectories(launcherRoot, catalogue)) {
    if (activeDir === undefined) continue;
    const directory = join(activeDir, '.nerith', 'issues');
    for (const name of await issueNames(directory)) await migrateIssue(join(directory, name));
  }
}

async function issueNames(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch(ifMissing([]));
  return entries.filter((entry) => entry.isFile() && entry.name.endsWith('.md')).map(({ name }) => name);
}

async function migrateIssue(path: string): Promise<void> {
  const yaml = await import('yaml'); // every start loads this module, and hardly any has an Issue to migrate
  const text = await readFile(path, 'utf8');
  let migrated: string;
  try {
    migrated = migratedIssue(text, yaml);
  } catch (error) {
    // Agents and owners write these files: one that is broken must not keep the system from starting.
    console.warn(`[migration] ${path} was left as it is, because its frontmatter cannot be read: ${errorMessage(error)}`);
    return;
  }
  if (migrated !== text) await writeFileAtomic(path, migrated);
}

function migratedIssue(text: string, { parse, stringify }: typeof import('yaml')): string {
  // The search starts at 3, the line break of the opening line, so that empty frontmatter closes
  // at once and does not swallow a later `---`.
  const end = text.startsWith('---\n') ? text.indexOf('\n---', 3) : -1;
  if (end < 0) return text;
  // Plain numbers would round an id such as 12345678901234567890, and the rewrite would store the
  // wrong digits.
  const frontmatter: unknown = parse(text.slice(4, end), { intAsBigInt: true });
  if (!isRecord(frontmatter)) return text;
  const { telegramConnector, ...kept } = frontmatter;
  const desk = kept['connectorDesk'];
  // Only a real `true` counts, and a connector already named as something else wins over the flag.
  if (telegramConnector !== true || (typeof desk === 'string' && desk !== 'telegram')) return text;
  kept['connectorDesk'] = 'telegram';
  // Drops the line break after the closing marker; below, a blank line is added unless the body
  // begins with one. `Go` and a body with a leading blank line thus end up alike.
  const body = text.slice(end + '\n---'.length).replace(/^\n/, '');
  return `---\n${stringify(kept, { lineWidth: 0 }).trimEnd()}\n---\n${body.startsWith('\n') ? '' : '\n'}${body}`;
}
