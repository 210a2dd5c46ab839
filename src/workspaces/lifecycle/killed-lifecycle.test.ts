// Kills the system between any two steps of an offboarding, a restore, a purge or an absorb. For every single step:
//   EVERY_STEP=1 npx vitest run src/workspaces/lifecycle/killed-lifecycle.test.ts
import { existsSync, statSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink } from 'node:fs/promises';
import { once } from 'node:events';
import { join } from 'node:path';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { testProgram } from '#test/test-programs.ts';
import { openLifecycle } from './lifecycle-fixture.ts';

const OTHER_DRIVE = '/dev/shm';
const twoDrives = existsSync(OTHER_DRIVE) && statSync(OTHER_DRIVE).dev !== statSync('/tmp').dev;
const lanes = 3;

/** Two workspaces, the first of them in the state that the operation begins with. */
async function prepared(root: string, operation: string): Promise<void> {
  const { lifecycle, resumeRegistry, add } = await openLifecycle(root);
  await add('a', { 'notes.md': 'a', 'deep/er/file': 'x' });
  await add('b');
  await resumeRegistry.ensure({ resumeId: 'a-1', wsId: 'a', agent: 'pi' });
  await resumeRegistry.ensure({ resumeId: 'b-1', wsId: 'b', agent: 'pi', agentSessionId: 'x' });
  if (operation === 'restore' || operation === 'purge') await lifecycle.offboard({ id: 'a' });
}

/** Gives how many steps the operation took when it was not killed. */
async function run(root: string, operation: string, killedBefore: number): Promise<number | undefined> {
  const child = spawnChild(process.execPath, [await testProgram('killed-lifecycle'), root, operation, String(killedBefore)], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { PATH: process.env['PATH'] },
  });
  let output = '';
  child.stdout.on('data', (chunk: Buffer) => (output += chunk.toString()));
  const [code, signal] = (await once(child, 'close')) as [number | null, string | null];
  expect(signal ?? code).toBe(output === '' ? 'SIGKILL' : 0);
  return output === '' ? undefined : Number(output);
}

const own = (names: string[]) => names.filter((name) => name !== 'b' && !/^a\.leftover-\d+$/.test(name));

async function expectWhole(root: string, told: string): Promise<void> {
  const it = await openLifecycle(root);
  await it.lifecycle.recover();
  await it.absorb.recover();
  expect(
    it.taken().filter(({ level }) => level === 'error'),
    told,
  ).toEqual([]);
  const { lifecycle } = it.catalog.get('a') ?? {};
  const places = [
    own(await readdir(join(it.launcherRoot, 'workspaces'))),
    own(await readdir(join(it.launcherRoot, 'departed-workspaces'))),
  ];
  const found = { lifecycle, places, registered: it.registry.hasId('a'), identity: it.resumeRegistry.get('a-1')?.lifecycle };
  expect(
    [
      { lifecycle: 'active', places: [['a'], []], registered: true, identity: 'active' },
      { lifecycle: 'departed', places: [[], ['a']], registered: false, identity: 'retired' },
      { lifecycle: 'purged', places: [[], []], registered: false, identity: 'retired' },
    ],
    told,
  ).toContainEqual(found);
  const [, other] = await Promise.all([
    it.git.run(['fsck', '--strict'], it.active('b')),
    readFile(join(it.active('b'), 'notes.md'), 'utf8'),
  ]);
  const isAbsorbed = it.catalog.get('a')?.absorbedIntoWorkspaceId !== undefined;
  expect({ other, deep: existsSync(join(it.active('b'), 'deep/er/file')) }, told).toEqual({
    other: isAbsorbed ? 'a' : 'b',
    deep: isAbsorbed,
  });
  expect(await it.git.run(['status', '--porcelain'], it.active('b')), told).toBe('');
  expect(existsSync(join(it.active('b'), '.nerith/workspace-absorb/transaction')), told).toBe(false);
  if (lifecycle === 'purged') return;
  const dir = lifecycle === 'active' ? it.active('a') : it.departed('a');
  expect([await readFile(join(dir, 'notes.md'), 'utf8'), await readFile(join(dir, 'deep/er/file'), 'utf8')]).toEqual(['a', 'x']);
  expect(await it.git.run(['fsck', '--strict'], dir)).toBe('');
}

test.for([
  ['offboard', false],
  ['restore', false],
  ['purge', false],
  ['absorb', false],
  ['offboard', true],
  ['restore', true],
] as const)('a workspace is whole after a kill at any step of %s, on two drives: %s', async ([operation, isElsewhere], { skip }) => {
  if (isElsewhere && !twoDrives) skip();
  /** Kills before that step, when there is one, and gives how many there are otherwise. */
  const round = async (step: number) => {
    await using home = await tempHome();
    const elsewhere = isElsewhere ? await mkdtemp(join(OTHER_DRIVE, 'brivora-test-')) : undefined;
    try {
      if (elsewhere !== undefined) {
        await mkdir(home.path('launcher'));
        await symlink(elsewhere, home.path('launcher/departed-workspaces'));
      } else {
        await mkdir(home.path('launcher/departed-workspaces'), { recursive: true });
      }
      await prepared(home.root, operation);
      const steps = await run(home.root, operation, step);
      // The next start may be killed as well.
      if (step % 2 === 1) await run(home.root, 'recover', 1 + ((step * 7) % 23));
      await expectWhole(home.root, `killed before step ${step}`);
      return steps;
    } finally {
      if (elsewhere !== undefined) await rm(elsewhere, { recursive: true });
    }
  };
  const steps = (await round(0)) ?? 0;
  expect(steps).toBeGreaterThan(5);
  const stride = process.env['EVERY_STEP'] ? 1 : Math.ceil(steps / lanes);
  const offsets = await fc.sample(fc.constantFrom(...Array(stride).keys()), { numRuns: Math.floor(steps / stride) });
  const points = offsets.map((offset, index) => 1 + index * stride + offset);
  await Promise.all(
    Array.from({ length: lanes }, async () => {
      for (let point = points.pop(); point !== undefined; point = points.pop()) await round(point);
    }),
  );
});
