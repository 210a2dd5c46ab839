import { cp, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { loadConfig } from '#src/core/config.ts';
import { REGISTRY } from '#src/migrations/registry.ts';
import { HeadlessTaskRegistry } from '#src/workspaces/headless/task-registry.ts';
import { SessionRegistry } from '#src/workspaces/session-registry.ts';
import { writeOlderHome } from './older-home.ts';
import { recordedLogger } from './recorded-logger.ts';
import { rootsIn } from './roots.ts';
import { inTwoProcesses } from './two-processes.ts';

const config = join(import.meta.dirname, '../src/core/config.ts');

test('two services that start on an older home at the same moment migrate it once', async () => {
  await using root = await tempHome();
  const homes = Array.from({ length: 10 }, (_, index) => root.path(`home-${index}`));
  for (const home of homes) await writeOlderHome(home);
  const output = await inTwoProcesses(
    `import { loadConfig } from '${config}';
     import { rootsIn } from '${import.meta.dirname}/roots.ts';
     const work = (home) => loadConfig(rootsIn(home), {});`,
    homes,
  );

  const ids = REGISTRY.map(({ id }) => id);
  const applied = output.match(/^\[migration\] applied /gm);
  expect(applied).toHaveLength(homes.length * ids.length);
  for (const home of homes) {
    const text = async (...path: string[]) => readFile(join(home, ...path), 'utf8');
    const meta = JSON.parse(await text('data/config/_meta.json')) as { appliedMigrations: { id: string }[] };
    expect(meta.appliedMigrations.map(({ id }) => id)).toEqual(ids);
    const backups = await readdir(join(home, 'data/_backup'));
    for (const id of ids) expect(backups.some((name) => name.endsWith(`-pre-${id}`))).toBe(true);

    const desk = 'workspaces/workspaces/w1/.nerith';
    expect(await text(desk, 'issues/a.md')).toBe('---\nconnectorDesk: telegram\n---\n\nGo\n');
    expect(JSON.parse(await text(desk, 'settings.json'))).toMatchObject({ runtime: { interactive: { defaultAgent: 'codex' } } });
    expect(JSON.parse(await text(desk, 'sessions/r1.json'))).toMatchObject({ ai: { credential: { source: 'native' } } });
    expect(await text('data/inbox/entries.jsonl')).toBe('{"body":"hello"}\n{"comm');
    const { logger, taken } = recordedLogger();
    const sessions = await SessionRegistry.load(join(home, 'workspaces/state'), logger);
    const tasks = await HeadlessTaskRegistry.load(join(home, 'workspaces/state/headless-tasks.json'), logger);
    expect(sessions.findBySourceRunId('w1', 'run-1')).toMatchObject({ resumeId: 'r1', fallbackTitle: 'go', surface: 'headless' });
    expect(tasks.get('run-1')?.communication?.reply).toEqual({ kind: 'none' });
    expect(taken().filter(({ level }) => level !== 'info')).toEqual([]);
  }
});

test.for(['copied beside itself', 'brought to another place'])('an older home that was %s is migrated where it lies now', async (how) => {
  await using root = await tempHome();
  const [original, home] = [root.path('original'), root.path('home')];
  await writeOlderHome(original);
  await cp(original, home, { recursive: true });
  const files = async () => {
    const entries = await readdir(original, { recursive: true, withFileTypes: true });
    const paths = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
    return Promise.all(paths.map(async (path) => [path, await readFile(path, 'utf8')]));
  };
  const before = await files();
  const isThere = how === 'copied beside itself';
  if (!isThere) await rm(original, { recursive: true });

  await loadConfig(rootsIn(home), {});

  const desk = join(home, 'workspaces/workspaces/w1/.nerith');
  expect(await readFile(join(desk, 'issues/a.md'), 'utf8')).toContain('connectorDesk: telegram');
  expect(JSON.parse(await readFile(join(desk, 'settings.json'), 'utf8'))).toMatchObject({
    runtime: { interactive: { defaultAgent: 'codex' } },
  });
  expect(JSON.parse(await readFile(join(desk, 'sessions/r1.json'), 'utf8'))).toMatchObject({ resumeId: 'r1' });
  if (isThere) expect(await files()).toEqual(before);
  else expect(await readdir(root.root)).toEqual(['home']);
});
