/*
 * Checks that a Session's identity and its row in the roster stay together through launches at
 * once, full disks, damaged files and restored copies. The tests use the real registries on files
 * in a temporary directory. Many of them share a helper that seeds identities and fixes the clock;
 * those about restarts load the registries again on the same directory. The usual path is to bring
 * the two stores into some state, call ensure or reconcile, and then compare rows and identities.
 */
import { rm, symlink } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { fillWithZeros } from '@corvask/testing/zeros.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { SessionRegistry } from '../session-registry.ts';
import { ResumeRegistry, type ResumeIdentityRecord } from './resume-registry.ts';
import { ProductSessionCoordinator } from './session-coordinator.ts';
import { WorkspaceSessionRuntimeStore } from './session-dossiers.ts';

const born = Date.UTC(2030, 0, 1);
/**
 * Rows hold their times as ISO strings, while identities hold milliseconds; this turns an offset
 * from the fixed birth date into the form of a row.
 */
const at = (ms: number) => new Date(born + ms).toISOString();

/**
 * A test adds id, resumeId and name, which tell one row from another.
 */
const row = { wsId: 'w1', agent: 'claude', createdAt: at(0), lastActiveAt: at(0), state: 'paused' } as const;

/**
 * Seeds the file of identities with the given records, each filled up with workspace w1, agent
 * claude and the birth date unless it says otherwise. The roster begins empty, so a seeded
 * identity is one whose row is missing.
 */
async function coordinated(known: object[] = []) {
  const identity = { wsId: 'w1', agent: 'claude', createdAt: born, updatedAt: born };
  const records = known.map((record) => ({ ...identity, ...record }));
  const home = await tempHome({ 'state/resume-identities.json': { version: 1, records } });
  const { logger: log, taken } = recordedLogger();
  const clock = manualClock(born);
  const dossiers = new WorkspaceSessionRuntimeStore(() => [{ root: home.root, directory: 'dossiers' }]);
  const resumeRegistry = await ResumeRegistry.load({ path: home.path('state/resume-identities.json'), dossiers, log, clock });
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const coordinator = new ProductSessionCoordinator({ resumeRegistry, sessionRegistry, log, clock });
  // It has no resumeId, so a launch with just this gets a new identity; tests add the id of a
  // Session to launch that one again.
  const launch = { wsId: 'w1', agent: 'claude', namePrefix: 'c' };
  return {
    coordinator,
    sessionRegistry,
    resumeRegistry,
    clock,
    launch,
    logged: taken,
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

test('launches at once make one row for each Session, each with a name of its own', async () => {
  await using world = await coordinated([{ resumeId: 'resume-old' }]);
  const { coordinator, sessionRegistry, launch } = world;
  // All four run before any has finished. The first two name the same Session, so one makes the
  // row and the other must find it; the others each get a Session of their own.
  const ensured = await Promise.all([
    coordinator.ensure({ ...launch, resumeId: 'resume-old', surface: 'terminal' }),
    coordinator.ensure({ ...launch, resumeId: 'resume-old', surface: 'terminal' }),
    coordinator.ensure({ ...launch, surface: 'webpi', fallbackTitle: ` ${'t'.repeat(300)}` }),
    coordinator.ensure(launch),
  ]);
  expect(ensured.map(({ created, session }) => [created, session.name])).toEqual([
    [true, 'c1'],
    [false, 'c1'],
    [true, 'c2'],
    [true, 'c3'],
  ]);
  expect(sessionRegistry.listFor('w1', 100)).toHaveLength(3);
  // The title loses its leading space and is cut from 300 characters to 200.
  expect(ensured[2]?.session).toMatchObject({ state: 'paused', surface: 'webpi', createdAt: at(0), fallbackTitle: 't'.repeat(200) });
  expect(ensured[2]?.session.id).toMatch(/^claude-\w+-\w+-\w+$/);
});

test('Sessions whose rows wait for room on the disk get no second ones', async () => {
  await using home = await tempHome({
    'state/resume-identities.json': {
      version: 1,
      records: [{ resumeId: 'r', wsId: 'w1', agent: 'claude', createdAt: born, updatedAt: born }],
    },
    'state/sessions/w1.json': {
      version: 4,
      records: [
        { id: 'old', resumeId: 'r', wsId: 'w1', agent: 'claude', name: 'c1', createdAt: at(0), lastActiveAt: at(0), state: 'paused' },
      ],
    },
  });
  const { logger: log } = recordedLogger();
  const dossiers = new WorkspaceSessionRuntimeStore(() => [{ root: home.root, directory: 'dossiers' }]);
  // Stands for one start of the program: both registries are loaded anew and reconciled, and the
  // ids of the rows in w1 are given. A failing reconcile is ignored, because what counts is which
  // rows are there afterwards.
  const start = async () => {
    const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
    const resumeRegistry = await ResumeRegistry.load({ path: home.path('state/resume-identities.json'), dossiers, log });
    const coordinator = new ProductSessionCoordinator({ resumeRegistry, sessionRegistry, log });
    await coordinator.reconcile({ namePrefixForAgent: () => 'c' }).catch(() => undefined);
    return sessionRegistry.listFor('w1', 100).map(({ id }) => id);
  };
  const full = home.path('state/session-records.jsonl');
  // Each write to /dev/full fails as if the disk had no room left, so the row from the older file
  // can't be stored in the new one.
  await symlink('/dev/full', full);
  await start();
  // This removes the link and not the device, so the next start can write a regular file there.
  await rm(full);
  expect(await start()).toEqual(['old']);
});

test('a later launch adds what is not known yet', async () => {
  await using world = await coordinated();
  const { coordinator, clock, launch } = world;
  const { identity } = await coordinator.ensure({ ...launch, surface: 'headless', fallbackTitle: 'first' });
  const again = { ...launch, resumeId: identity.resumeId };
  await clock.advance(1000);
  // The surface is the same and a title is there already, so there is nothing to patch and even
  // lastActiveAt stays as it was, although a second has passed.
  expect((await coordinator.ensure({ ...again, surface: 'headless', fallbackTitle: 'second' })).session).toMatchObject({
    lastActiveAt: at(0),
  });
  // The surface changes, and the run and the conversation fill gaps, so this call writes and moves
  // lastActiveAt to 1000.
  await coordinator.ensure({ ...again, surface: 'terminal', agentSessionId: 'n1', sourceRunId: 'run-1' });
  await clock.advance(1000);
  // At 2000 the launch names no surface, and n2 and run-2 meet members that are already filled.
  // Nothing is written, so the row keeps n1, run-1 and the time 1000.
  expect((await coordinator.ensure({ ...again, agentSessionId: 'n2', sourceRunId: 'run-2' })).session).toMatchObject({
    lastActiveAt: at(1000),
    surface: 'terminal',
    fallbackTitle: 'first',
    sourceRunId: 'run-1',
    resumeHint: { value: 'n1' },
  });
});

test('a start completes what a crash has left, and rebuilds a lost identity', async () => {
  await using world = await coordinated([
    { resumeId: 'resume-run', latestTaskId: 'run-1', agentSessionId: 'n1', createdAt: born - 5000 },
    { resumeId: 'resume-terminal', lifecycle: 'retired' },
    { resumeId: 'resume-purged', wsId: 'gone' },
  ]);
  const { coordinator, sessionRegistry, resumeRegistry, logged } = world;
  // This is the opposite case to the seeded identities: a row whose identity is missing. Its
  // resumeHint is where the rebuilt identity gets its conversation n7 from.
  await sessionRegistry.create({
    ...row,
    id: 'r1',
    resumeId: 'resume-lost',
    name: 'c7',
    resumeHint: { kind: 'agent-session-id', value: 'n7' },
  });
  const options = {
    namePrefixForAgent: () => 'c',
    fallbackForResume: (resumeId: string) => (resumeId === 'resume-run' ? { fallbackTitle: 'Scan', sourceRunId: 'run-1' } : {}),
    shouldRetain: ({ wsId }: ResumeIdentityRecord) => wsId !== 'gone',
  };
  // The two are the rows for resume-run and resume-terminal. The rebuilt identity isn't counted,
  // and resume-purged is passed over because shouldRetain turns it down.
  expect(await coordinator.reconcile(options)).toBe(2);
  expect(await coordinator.reconcile(options)).toBe(0);
  // The name is c9 because c7 was taken and resume-terminal got its row first. The surface is
  // headless because the identity has a latest task, and the row takes over the identity's
  // creation time instead of the present one.
  expect(sessionRegistry.findByResumeId('w1', 'resume-run')).toMatchObject({
    name: 'c9',
    surface: 'headless',
    createdAt: at(-5000),
    fallbackTitle: 'Scan',
    sourceRunId: 'run-1',
    resumeHint: { value: 'n1' },
  });
  expect(sessionRegistry.findByResumeId('w1', 'resume-terminal')).toMatchObject({ surface: 'terminal' });
  expect(resumeRegistry.get('resume-lost')).toMatchObject({ wsId: 'w1', agentSessionId: 'n7' });
  // Two reconciles ran but there is one warning, since the second found the identity that the
  // first had made.
  expect(logged().filter(({ level }) => level === 'warn')).toMatchObject([{ msg: 'product_session.identity_rebuilt', recordId: 'r1' }]);
});

test('a row that belongs to somebody else is never taken over', async () => {
  await using world = await coordinated([{ resumeId: 'resume-a', agent: 'codex' }]);
  const { coordinator, sessionRegistry, launch } = world;
  await sessionRegistry.create({ ...row, id: 'r1', resumeId: 'resume-a', name: 'c1' });
  // The launch agrees with the identity, which has codex, so it gets as far as the row, and the
  // agent claude there is what stops it.
  await expect(coordinator.ensure({ ...launch, agent: 'codex', resumeId: 'resume-a' })).rejects.toThrow(
    'session record r1 belongs to w1/claude, but resume identity resume-a belongs to w1/codex',
  );
  // The contradiction is told to the owner instead of thrown, so that one such Session doesn't
  // keep the others from being reconciled. It counts as no repair.
  expect(await coordinator.reconcile({ namePrefixForAgent: () => 'c' })).toBe(0);
  const notice = /The Session c1 \(r1\) was left out: session-records\.jsonl has it in w1 with claude, .* in w1 with codex/;
  expect(world.logged().at(-1)).toMatchObject({ msg: 'product_session.conflict', message: expect.stringMatching(notice) });
  expect([sessionRegistry.count(), world.resumeRegistry.count()]).toEqual([1, 1]);
});

// Each index is damaged one stretch of 4096 at a time, starting at 4096, 8192, 12288 and 16384,
// which leaves its first 4096 bytes alone.
test.for<[file: string, start: number, length?: number]>([
  ['resume-identities.jsonl', -100],
  ['resume-identities.jsonl', -1500],
  ['resume-identities.jsonl', 0],
  ...[1, 2, 3, 4].flatMap((page): [string, number, number][] => [
    ['resume-identities.index', page * 4096, 4096],
    ['session-records.index', page * 4096, 4096],
  ]),
  ['session-records.jsonl', -100],
])('no Session loses its conversation, or gets a second row, by zeros in %s from %i', async ([file, ...place]) => {
  await using home = await tempHome();
  const { logger: log } = recordedLogger();
  const dossiers = new WorkspaceSessionRuntimeStore(() => [{ root: home.root, directory: 'dossiers' }]);
  const start = async () => {
    const resumeRegistry = await ResumeRegistry.load({ path: home.path('state/resume-identities.json'), dossiers, log });
    const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
    const coordinator = new ProductSessionCoordinator({ resumeRegistry, sessionRegistry, log });
    const close = () => Promise.all([resumeRegistry.close(), sessionRegistry.close()]);
    return { resumeRegistry, sessionRegistry, coordinator, close };
  };
  const first = await start();
  const resumeIds = ['a', 'b', 'c', 'd'];
  // The conversation is bound once, and the three runs after it don't mention it, so the identity
  // has to carry it through those later changes.
  for (const resumeId of resumeIds) {
    await first.coordinator.ensure({ resumeId, wsId: 'w1', agent: 'claude', namePrefix: 'c' });
    await first.resumeRegistry.bindAgentSessionId(resumeId, `conversation ${resumeId}`);
    for (let run = 1; run <= 3; run += 1)
      await first.resumeRegistry.ensure({ resumeId, wsId: 'w1', agent: 'claude', latestTaskId: `run-${run}` });
  }
  // Both registries are closed before the damage, so that the zeros don't compete with writes of a
  // registry that is still open.
  await first.close();
  fillWithZeros(home.path('state', file), ...place);
  const next = await start();
  // The rows were made before their conversations were known and have no resumeHint. Where an
  // identity has lost its conversation, the fallback is therefore what reconcile can still take it
  // from.
  await next.coordinator.reconcile({
    namePrefixForAgent: () => 'c',
    fallbackForResume: (resumeId) => ({ agentSessionId: `conversation ${resumeId}` }),
  });
  expect(resumeIds.map((resumeId) => next.resumeRegistry.get(resumeId)?.agentSessionId)).toEqual(
    resumeIds.map((id) => `conversation ${id}`),
  );
  // Gives one entry for each row, so a second row for a Session would show as a repeated id in the
  // comparison.
  const rows = () => next.sessionRegistry.listFor('w1', 100).map(({ resumeId }) => resumeId);
  // The first read may be the one that finds the damage.
  await expect.poll(() => rows().toSorted()).toEqual(resumeIds);
  await next.close();
});

test('after an older file of identities was put back, every Session since then gets its identity again', async () => {
  await using world = await coordinated();
  const { coordinator, sessionRegistry, resumeRegistry } = world;
  // Session 699 was active last and Session 0 first, which matters because reconcile gives up
  // after 200 whole Sessions in a row.
  await Promise.all(
    Array.from({ length: 700 }, (_, number) =>
      sessionRegistry.create({ ...row, id: `s${number}`, resumeId: `resume-${number}`, name: `c${number}`, lastActiveAt: at(number) }),
    ),
  );
  // Identities exist for the 250 least recently active Sessions, as in an older copy of the file.
  // The other 450 must be met first: a walk from the oldest end would see 200 whole ones and stop
  // before the first gap.
  for (let number = 0; number < 250; number += 1) {
    await resumeRegistry.ensure({ resumeId: `resume-${number}`, wsId: 'w1', agent: 'claude' });
  }
  await coordinator.reconcile({ namePrefixForAgent: () => 'c' });
  expect(resumeRegistry.count()).toBe(700);
});
