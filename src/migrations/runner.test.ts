/*
 * Runs the migration runner with small made-up registries on temporary homes. The tests follow its
 * bookkeeping in _meta.json across failures and repeated starts, look into the copy of the
 * configuration that is made before a migration, and damage or lock files to see that the run
 * still goes through. Most use the default snapshot, so the copies they inspect are real ones
 * under data/_backup.
 */
import { chmod, chown, readdir, readFile, stat } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { unseal, type SealedEnvelope } from '#src/core/sealing.ts';
import type { MigrationContext, MigrationRecord } from './migration.ts';
import { migrationContext, runMigrations, type MigrationMeta } from './runner.ts';

const migration = (id: string, up: (context: MigrationContext) => Promise<void>): MigrationRecord => ({
  id,
  appVersion: '1.0.0',
  introducedAt: '2026-01-01',
  affects: [],
  summary: '',
  up,
});
/**
 * Mutes the console and hands out the log and error spies. With using, all three spies are
 * restored when the test ends, also when it fails.
 */
const quiet = () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const error = vi.spyOn(console, 'error').mockReturnValue();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  return { log, error, [Symbol.dispose]: () => [log, error, warn].forEach((spy) => spy.mockRestore()) };
};

test('each migration runs once, in order; one that failed runs again at the next start', async () => {
  // The list holds an id that the registry doesn't have and an entry that is null; both must get
  // through the run without stopping it.
  await using home = await tempHome({ 'data/config/_meta.json': { appliedMigrations: [{ id: '0000_gone' }, null], more: 1 } });
  const ctx = migrationContext(home.root, home.path('workspaces'));
  const ran: string[] = [];
  let broken = true;
  const registry = ['0001_a', '0002_b', '0003_c'].map((id) =>
    migration(id, async () => {
      // Throws before the push, so ran lists only migrations that finished.
      if (broken && id === '0002_b') throw new Error('not yet');
      ran.push(id);
    }),
  );
  using told = quiet();
  // Passes over the null entry, which the runner keeps in the list.
  const recorded = async () =>
    ((await ctx.readJson('_meta.json')) as MigrationMeta).appliedMigrations.flatMap((entry: { id: string } | null) => entry?.id ?? []);

  await expect(runMigrations({ ctx, registry })).rejects.toThrow('not yet');
  // The list is written after each migration, so 0001_a is recorded although the next one failed,
  // and 0003_c has not begun.
  expect(await recorded()).toEqual(['0000_gone', '0001_a']);
  expect(told.error.mock.lastCall?.[0]).toMatch(
    /^\[migration\] FAILED 0002_b — data may be in partial state\. Snapshot: .*pre-0002_b\/config\. Error: not yet$/,
  );

  broken = false;
  await runMigrations({ ctx, registry });
  // 0001_a appears once: the second start took up the work at 0002_b.
  expect(ran).toEqual(['0001_a', '0002_b', '0003_c']);
  expect(await recorded()).toEqual(['0000_gone', '0001_a', '0002_b', '0003_c']);

  // A third start has nothing pending, so it must neither log a line nor make another copy.
  const lines = told.log.mock.calls.length;
  const copies = await readdir(home.path('data/_backup'));
  await runMigrations({ ctx, registry });
  expect(told.log.mock.calls).toHaveLength(lines);
  expect(await readdir(home.path('data/_backup'))).toEqual(copies);
});

/**
 * Checks from inside a migration that a missing file reads as undefined and can be removed without
 * an error, and that a write works before the configuration directory exists.
 */
const first = migration('0001_a', async (context) => {
  expect(await context.readJson('x.json')).toBeUndefined();
  await context.removeJson('x.json');
  await context.writeJson('x.json', { launcherRoot: context.launcherRoot() });
});

test('a migration sees the configuration, and a home without any gets no copy', async () => {
  await using home = await tempHome();
  const ctx = migrationContext(home.root, home.path('workspaces'));
  using told = quiet();
  await runMigrations({ ctx, registry: [first] });
  // The line about an applied migration is printed only when there is a snapshot, and this home
  // had nothing to copy.
  expect(told.log.mock.calls).toEqual([]);
  expect(await readFile(home.path('data/config/x.json'), 'utf8')).toBe(`{\n  "launcherRoot": "${home.path('workspaces')}"\n}\n`);
});

test('a copy of the configuration shows no key that an older release stored in the clear', async () => {
  // The same key is put into each kind of file that may hold one, in the shape that file uses.
  // crypto.json is cut off on purpose, so it can't be parsed.
  const accounts = [{ id: 'a', presetConfig: { apiKey: 'clear-key' } }];
  await using home = await tempHome({
    'data/config/accounts.json': accounts,
    'data/config/connectors.json': { telegram: { token: 'clear-key' } },
    'data/config/market-data.json': { providerKeys: { fred: 'clear-key' } },
    'data/config/crypto.json': '{"provider":{"apiKey":"clear-key"',
    'data/config/sessions.json': { version: 1, sessions: [{ sid: 'clear-key' }] },
    'data/config/more/notes.json': { kept: true },
  });
  using told = quiet();
  // The migration itself does nothing; what counts is the copy made before it.
  await runMigrations({ ctx: migrationContext(home.root, home.root), registry: [migration('0001_a', async () => undefined)] });
  expect(told.log).toHaveBeenCalledOnce();
  // One migration makes one copy, whose name starts with the time and so has to be looked up.
  const [name = ''] = await readdir(home.path('data/_backup'));
  const copy = (file = '') => home.path('data/_backup', name, 'config', file);
  expect((await stat(copy())).mode & 0o777).toBe(0o700);
  // The broken crypto.json and sessions.json are left out altogether. There is no _meta.json
  // either, as the copy is made before the first record is written.
  expect((await readdir(copy())).toSorted()).toEqual(['accounts.json', 'connectors.json', 'market-data.json', 'more']);
  for (const file of ['connectors.json', 'market-data.json']) expect(await readFile(copy(file), 'utf8')).not.toContain('clear-key');
  // The accounts are sealed rather than stripped: opened with this home, the copy gives back
  // everything, the key included.
  expect(await unseal(JSON.parse(await readFile(copy('accounts.json'), 'utf8')) as SealedEnvelope, home.root)).toEqual(accounts);
  expect(JSON.parse(await readFile(copy('more/notes.json'), 'utf8'))).toEqual({ kept: true });
});

test('a machine key that a power cut left empty keeps nobody from migrating', async () => {
  await using home = await tempHome({ 'sealing.key': '', 'data/config/accounts.json': [], 'data/config/trading.json': {} });
  using told = quiet();
  await runMigrations({ ctx: migrationContext(home.root, home.root), registry: [migration('0001_a', async () => undefined)] });
  // The line appears only after the migration was applied and recorded, so one call shows that the
  // run got through.
  expect(told.log).toHaveBeenCalledOnce();
  const [name = ''] = await readdir(home.path('data/_backup'));
  expect(await readdir(home.path('data/_backup', name, 'config'))).toEqual(['accounts.json', 'trading.json']);
});

test('damaged files keep nobody from migrating: they are set aside, and the owner is told', async () => {
  await using home = await tempHome({ 'data/config/_meta.json': '{', 'data/config/old.json': '{' });
  using _ = quiet();
  const seen: unknown[] = [];
  // The first read throws on the damaged file. The runner sets the file aside and calls the
  // migration again, which now finds nothing, so a single undefined is seen.
  const registry = [migration('0001_a', async (ctx) => void seen.push(await ctx.readJson('old.json')))];
  await runMigrations({ ctx: migrationContext(home.root, home.root), registry });
  expect(seen).toEqual([undefined]);
  const names = await readdir(home.path('data/config'));
  // The number at the end differs from run to run and is cut off before comparing. The plain
  // _meta.json is the new list, written after the migration.
  expect(names.map((name) => name.replace(/-\d+$/, '-…')).toSorted()).toEqual([
    '_meta.json',
    '_meta.json.unreadable-…',
    'old.json.unreadable-…',
  ]);
  const told = (await ownerNotices(home.root).list()).map(({ text }) => text);
  // The list of migrations is read before the first migration starts, so its notice comes first.
  expect(told).toEqual([
    expect.stringMatching(/damaged file could not be read.*_meta.json/),
    expect.stringMatching(/damaged file could not be read.*old.json/),
  ]);
});

// Windows has neither these permission bits nor geteuid.
test.skipIf(process.platform === 'win32')('a list of migrations that this user may not read is made anew beside the old one', async () => {
  await using home = await tempHome({ 'data/config/_meta.json': '{"appliedMigrations":[]}', 'data/config/x.json': {} });
  using _ = quiet();
  const isRoot = process.geteuid?.() === 0; // whom nothing is forbidden
  const nobody = 65_534;
  // Root could read the file whatever its mode, so the home and all in it go to another user,
  // whose id the process then takes on. This has to come first, while the process may still change
  // owners.
  if (isRoot) for (const path of ['', ...(await readdir(home.root, { recursive: true }))]) await chown(home.path(path), nobody, nobody);
  await chmod(home.path('data/config/_meta.json'), 0);
  if (isRoot) process.seteuid!(nobody);
  const run = runMigrations({ ctx: migrationContext(home.root, home.root), registry: [migration('0001_a', async () => undefined)] });
  // Takes the root id back even if the run failed, so that the checks and the removal of the home
  // don't run as the other user.
  await run.finally(() => isRoot && process.seteuid!(0));
  const meta = JSON.parse(await readFile(home.path('data/config/_meta.json'), 'utf8')) as MigrationMeta;
  // The old list could not be read, so the migration counts as pending and is recorded in a fresh
  // one.
  expect(meta.appliedMigrations).toMatchObject([{ id: '0001_a' }]);
  // The unreadable list is kept under another name, since a rename needs rights on the directory
  // and not on the file.
  expect((await readdir(home.path('data/config'))).some((name) => name.startsWith('_meta.json.from-elsewhere-'))).toBe(true);
});
