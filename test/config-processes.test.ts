// What several processes, a full disk and missing rights do to the configuration of a home.
import { execFile } from 'node:child_process';
import { chmod, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { readUTAsConfig, utaConfigSchema, writeUTAsConfig } from '#src/core/accounts.ts';
import { loadConfig } from '#src/core/config.ts';
import { createEventLog } from '#src/core/event-log.ts';
import { REGISTRY } from '#src/migrations/registry.ts';
import { migrationContext, type MigrationMeta } from '#src/migrations/runner.ts';
import { inTwoProcesses } from './two-processes.ts';
import { rootsIn } from './roots.ts';

const core = join(import.meta.dirname, '../src/core');
const run = promisify(execFile);
/** Runs a module with the configuration's operations at hand; gives what it logs. */
async function child(body: string, args: string[], limit = 'unlimited'): Promise<string> {
  const script = `import { loadConfig, writeConfigSection } from '${core}/config.ts';
    import { rootsIn } from '${import.meta.dirname}/roots.ts';
    import { readUTAsConfig, writeUTAsConfig } from '${core}/accounts.ts';
    import { createEventLog } from '${core}/event-log.ts';
    import { acquireGuardianRuntime } from '@corvask/guardian-runtime/home-ownership.ts';
    const args = process.argv.slice(1);
    ${body}`;
  const command = [process.execPath, '--input-type=module', '-e', script, ...args];
  const { stdout } = await run('bash', ['-c', `ulimit -f ${limit}; exec "$@"`, 'bash', ...command]);
  return stdout;
}

const snapshot = async (home: string) => {
  const files = (await readdir(home, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
  return Promise.all(files.map(async ({ parentPath, name }) => [name, await readFile(join(parentPath, name), 'utf8')]));
};

test('two processes that start on an empty home at the same moment end with one key and one set of files', async () => {
  await using root = await tempHome();
  const homes = Array.from({ length: 10 }, (_, index) => root.path(`home-${index}`));
  await inTwoProcesses(
    `import { loadConfig } from '${core}/config.ts';
     import { rootsIn } from '${import.meta.dirname}/roots.ts';
     import { readUTAsConfig, writeUTAsConfig } from '${core}/accounts.ts';
     async function work(home, id) {
       await Promise.all([loadConfig(rootsIn(home), {}), readUTAsConfig(home)]);
       await writeUTAsConfig((accounts) => [...accounts, { id, presetId: 'mock-simulator' }], home);
     }`,
    homes,
  );
  for (const home of homes) {
    expect((await readUTAsConfig(home)).map(({ id }) => id).toSorted()).toEqual(['a', 'b']);
    expect(await readdir(home)).toEqual(['data', 'sealing.key', 'state']);
    for (const copies of ['data/state', 'state']) expect(await readdir(join(home, copies))).toEqual(['permissions.json']);
    expect((await readdir(join(home, 'data/config'))).filter((name) => name !== '_meta.json')).toHaveLength(12);
    const meta = (await migrationContext(home, join(home, 'workspaces')).readJson('_meta.json')) as MigrationMeta | undefined;
    expect((meta?.appliedMigrations ?? []).map(({ id }) => id)).toEqual(REGISTRY.map(({ id }) => id));
  }
});

test('a disk without room is told in a sentence, and what was there stays', async () => {
  await using home = await tempHome();
  const attempt = (...writes: string[]) =>
    child(
      `const large = 'x'.repeat(9000);
       for (const write of [${writes.map((write) => `() => ${write}`).join()}]) console.log(await write().then(() => 'written', String));`,
      [home.root],
      '4',
    );
  expect(await attempt('loadConfig(rootsIn(args[0]), {})')).toContain(
    `Could not write ${home.path('data/config/news.json')}: the file would be larger than allowed. The file is as it was.`,
  );

  await loadConfig(rootsIn(home.root), {});
  await writeUTAsConfig(() => [utaConfigSchema.parse({ id: 'a', presetId: 'okx' })], home.root);
  await (await createEventLog({ logPath: home.path('log.jsonl') })).append('kept', 1);
  const before = await snapshot(home.root);
  const told = await attempt(
    `writeConfigSection('tools', { disabled: [large] }, rootsIn(args[0]))`,
    `writeUTAsConfig(([account]) => [{ ...account, label: large }], args[0])`,
    `createEventLog({ logPath: args[0] + '/log.jsonl' }).then((log) => log.append('refused', large))`,
  );
  expect(told.match(/Could not write .*\/(tools\.json|accounts\.json|log\.jsonl): .* The file is as it was\./g)).toHaveLength(3);
  expect(await snapshot(home.root)).toEqual(before);
});

test('a home without write access is told in a sentence, and stays as it is', async () => {
  await using home = await tempHome();
  await loadConfig(rootsIn(home.root), {});
  await rm(home.path('state'), { recursive: true });
  await chmod(home.path('data/config/tools.json'), 0o644); // the child may read it all the same
  const before = await snapshot(home.root);
  const directories = [home.root, home.path('data'), home.path('data/state'), home.path('data/config')];
  for (const directory of directories) await chmod(directory, 0o555);
  // The superuser may write anywhere, so the child changes to another user first.
  const told = await child(
    `if (process.getuid() === 0) process.setuid(65534);
     const failed = (error) => error.message;
     console.log(await loadConfig(rootsIn(args[0]), {}).catch(failed), await writeConfigSection('tools', {}, rootsIn(args[0])).catch(failed));
     console.log(await acquireGuardianRuntime({ userDataHome: args[0], launcherRoot: args[0] }).catch(failed));`,
    [home.root],
  );
  for (const directory of directories) await chmod(directory, 0o755);
  if (process.getuid?.() === 0) expect(told).toContain(`${home.path('data/state')} belongs to root`);
  expect(told).toContain(`Could not write ${home.path('data/config/tools.json')}: this user may not write there.`);
  expect(told).toContain(`Could not write ${home.path('state')}: this user may not write there.`);
  expect(await snapshot(home.root)).toEqual(before);
});
