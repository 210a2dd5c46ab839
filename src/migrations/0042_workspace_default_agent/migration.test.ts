/*
 * Runs the migration on temporary homes whose catalogue lists a purged, an active and a departed
 * workspace, then reads the JSON files back. The cases cover the move and a second run, the merge
 * into settings that exist already, and bad input, which stops the run for an active workspace but
 * only gives a warning for a departed one. homeWith builds the home for each case, so a test names
 * just the files that matter to it.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { migrateWorkspaceDefaultAgent } from './migration.ts';

async function homeWith(files: Record<string, unknown>) {
  // The catalogue holds absolute paths, which are known only once the home exists, so its real
  // content is written below.
  const home = await tempHome({ 'state/workspace-catalog.json': '', ...files });
  const workspaces = [
    { activeDir: home.path('purged'), lifecycle: 'purged' },
    { activeDir: home.path('active') },
    { activeDir: home.path('gone'), departedDir: home.path('departed'), lifecycle: 'departed' },
  ];
  await writeFile(home.path('state/workspace-catalog.json'), JSON.stringify({ version: 1, workspaces }));
  const read = async (name: string) => JSON.parse(await readFile(home.path(name), 'utf8')) as unknown;
  return { ...home, read };
}
const mode = { agents: {}, recent: { agents: {} } };

test('the default agent moves into new settings, also of departed workspaces', async () => {
  const metadata = { displayName: 'A', defaultAgent: ' codex ' };
  await using home = await homeWith({
    'active/.nerith/workspace.json': metadata,
    'departed/.nerith/workspace.json': metadata,
    'purged/.nerith/workspace.json': metadata,
  });
  // The second run finds no defaultAgent in the metadata and returns before it reads the settings,
  // so both runs must end alike.
  for (const run of [1, 2]) {
    await migrateWorkspaceDefaultAgent(home.root);
    for (const name of ['active', 'departed']) {
      expect(await home.read(`${name}/.nerith/workspace.json`), `run ${run}`).toEqual({ displayName: 'A' });
      expect(await home.read(`${name}/.nerith/settings.json`)).toEqual({
        version: 3,
        runtime: { interactive: { ...mode, defaultAgent: 'codex' }, headless: mode },
      });
    }
  }
  // The purged workspace has the same metadata, yet gets no settings.json.
  expect(await readdir(home.path('purged/.nerith'))).toEqual(['workspace.json']);
});

// Each row holds the settings before and after, where undefined means unchanged. In the first, a
// missing runtime is filled in by the schema, so headless is {} and not the fuller empty mode of a
// new file. In the second, 'claude ' keeps its space: the schema trims what it reads, but a file
// that has a default agent is not written again.
test.for([
  [
    { version: 3, more: 1 },
    { version: 3, more: 1, runtime: { interactive: { defaultAgent: 'codex' }, headless: {} } },
  ],
  [{ version: 3, runtime: { interactive: { defaultAgent: 'claude ' }, x: 1 } }, undefined],
  [
    { version: 3, runtime: { interactive: { agents: { codex: 1 } }, headless: { defaultAgent: 'pi' } } },
    { version: 3, runtime: { interactive: { agents: { codex: 1 }, defaultAgent: 'codex' }, headless: { defaultAgent: 'pi' } } },
  ],
])('settings %j', async ([before, after]) => {
  await using home = await homeWith({ 'active/.nerith/workspace.json': { defaultAgent: 'codex' }, 'active/.nerith/settings.json': before });
  await migrateWorkspaceDefaultAgent(home.root);
  expect(await home.read('active/.nerith/settings.json')).toEqual(after ?? before);
  // The metadata loses its value even where the settings kept their own, as with 'claude '.
  expect(await home.read('active/.nerith/workspace.json')).toEqual({});
});

test.for<[string, Record<string, unknown>]>([
  ['invalid defaultAgent: ', { 'active/.nerith/workspace.json': { defaultAgent: ' ' } }],
  ['invalid object: ', { 'active/.nerith/workspace.json': [] }],
  [
    'settings.json cannot be used',
    { 'active/.nerith/workspace.json': { defaultAgent: 'a' }, 'active/.nerith/settings.json': { version: 2 } },
  ],
])('%s in an active workspace is an error, in a departed one a warning', async ([reason, files]) => {
  await using home = await homeWith(files);
  await expect(migrateWorkspaceDefaultAgent(home.root)).rejects.toThrow(reason);
  await using other = await homeWith(
    Object.fromEntries(Object.entries(files).map(([name, content]) => [name.replace('active', 'departed'), content])),
  );
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  await migrateWorkspaceDefaultAgent(other.root);
  // Exactly one warning, with the reason that made the active workspace fail.
  expect(warn.mock.calls).toEqual([[expect.stringContaining(reason)]]);
});
