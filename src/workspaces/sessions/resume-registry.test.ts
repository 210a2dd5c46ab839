import { readdir, readFile, writeFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';
import { ResumeRegistry, sessionPresence, type SessionPresence } from './resume-registry.ts';
import { WorkspaceSessionRuntimeStore } from './session-dossiers.ts';

const native: SessionRuntimeBinding = { version: 1, credential: { source: 'native' } };
const vault: SessionRuntimeBinding = { version: 1, credential: { source: 'vault', credentialSlug: 'work' } };
const storedIdentity = (resumeId: string, more = {}) => ({
  resumeId,
  wsId: 'w1',
  agent: 'claude',
  createdAt: 1,
  updatedAt: 1,
  lifecycle: 'active',
  ...more,
});
const dossier = (resumeId: string, more: object) => ({ version: 1, resumeId, agent: 'claude', ...more });
const session = { wsId: 'w1', agent: 'claude' };

async function openHome({ records, ...files }: Record<string, unknown> = {}) {
  const registryFile = records === undefined ? {} : { 'state/resume-identities.json': { version: 1, records } };
  const home = await tempHome({ 'w1/x': '', 'w2/x': '', ...registryFile, ...files });
  const path = home.path('state/resume-identities.json');
  const clock = manualClock(0);
  const { logger: log, taken } = recordedLogger();
  const dossiers = new WorkspaceSessionRuntimeStore((wsId) => [{ root: home.path(wsId), directory: 'sessions' }]);
  const load = () => ResumeRegistry.load({ path, dossiers, log, clock });
  const file = () => readFile(`${path}l`, 'utf8');
  return { home, path, clock, taken, dossiers, load, file, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('an identity is made once, grows with its Session and outlives the runtime', async () => {
  await using at = await openHome();
  const { load, clock, file } = at;
  const registry = await load();
  const metadata = { createdBy: { kind: 'interactive', surface: 'spawn' } } as const;
  const { resumeId } = await registry.ensure({ ...session, runtimeBinding: vault, metadata });
  expect(resumeId).toMatch(/^resume-/);
  await clock.advance(5);
  await registry.ensure({ ...session, resumeId, latestTaskId: 'run-1', metadata: { createdBy: { kind: 'headless', surface: 'api' } } });
  await registry.bindAgentSessionId(resumeId, 'native-1');
  await registry.bindAgentSessionId('resume-unknown', 'native-1');
  await registry.setDisplayName({ resumeId, wsId: 'w1' }, 'Bob');
  const record = {
    ...storedIdentity(resumeId, { createdAt: 0, updatedAt: 5 }),
    agentSessionId: 'native-1',
    latestTaskId: 'run-1',
    metadata,
  };
  expect(JSON.parse((await file()).trim().split('\n').at(-1)!)).toEqual(record);
  const known = { ...record, runtimeBinding: vault, displayName: 'Bob' };
  expect(registry.get(resumeId)).toEqual(known);
  expect((await load()).list(undefined, 100)).toEqual([known]);
});

test('a Session belongs to one agent in one workspace, with one access', async () => {
  await using at = await openHome({
    records: ['a', 'b'].map((id) => storedIdentity(id)),
    'w1/sessions/a.json': dossier('a', { ai: vault }),
  });
  const registry = await at.load();
  const before = await at.file();
  const expectRefusal = (changes: object, code: string) =>
    expect(registry.ensure({ ...session, resumeId: 'a', ...changes })).rejects.toMatchObject({ code });
  await expectRefusal({ wsId: 'w2' }, 'wrong_owner');
  await expectRefusal({ agent: 'pi' }, 'wrong_owner');
  await expectRefusal({ runtimeBinding: native }, 'binding_conflict');
  expect(await at.file()).toBe(before);
  expect(await registry.ensure({ ...session, resumeId: 'b', runtimeBinding: native })).toMatchObject({ runtimeBinding: native });
  expect(at.dossiers.readDossier({ ...session, resumeId: 'b' })).toMatchObject({ ai: native });

  const owner = { ...session, resumeId: 'a' };
  expect(await registry.replaceRuntimeBinding(owner, native)).toMatchObject({ runtimeBinding: native });
  expect(at.dossiers.readDossier(owner)).toMatchObject({ ai: native });
  await expect(registry.replaceRuntimeBinding({ ...owner, agent: 'pi' }, native)).rejects.toMatchObject({ code: 'wrong_owner' });
  await expect(registry.replaceRuntimeBinding({ ...owner, resumeId: 'c' }, native)).rejects.toMatchObject({ code: 'not_found' });
});

test('a broken dossier stops its own Session alone, which never goes on with another login', async () => {
  await using at = await openHome({
    records: ['a', 'b'].map((id) => storedIdentity(id)),
    'w1/sessions/a.json': '{ "version": 1,',
    'w1/sessions/b.json': dossier('b', { ai: vault }),
  });
  const registry = await at.load();
  at.taken();
  expect([registry.get('a'), registry.get('a')]).toMatchObject([{ runtimeBinding: undefined }, {}]);
  expect(at.taken()).toMatchObject([{ msg: 'resume_registry.dossier_unusable', resumeId: 'a' }]);
  expect(registry.get('b')).toMatchObject({ runtimeBinding: vault });
  const launch = (runtimeBinding = native) => registry.ensure({ ...session, resumeId: 'a', runtimeBinding });
  await expect(launch()).rejects.toMatchObject({ code: 'unusable' });
  await writeFile(at.home.path('w1/sessions/a.json'), JSON.stringify(dossier('a', { ai: vault })));
  await expect(launch()).rejects.toMatchObject({ code: 'binding_conflict' });
  await at.clock.advance(60_000);
  expect(await launch(registry.get('a')?.runtimeBinding)).toMatchObject({ runtimeBinding: vault });
});

test('what agents change in dossiers is taken over, except that they cannot take an access away', async () => {
  await using at = await openHome({
    records: ['a', 'b', 'c'].map((id) => storedIdentity(id)),
    ...Object.fromEntries(['a', 'b', 'c'].map((id) => [`w1/sessions/${id}.json`, dossier(id, { ai: vault })])),
  });
  const registry = await at.load();
  expect(registry.list(undefined, 100).every(({ runtimeBinding }) => runtimeBinding?.credential.source === 'vault')).toBe(true);
  for (const [id, content] of Object.entries({ a: dossier('a', { ai: native }), b: dossier('b', { displayName: 'B' }), c: {} })) {
    await writeFile(at.home.path(`w1/sessions/${id}.json`), JSON.stringify(content));
  }
  at.taken();
  await at.clock.advance(60_000);
  expect(['a', 'b', 'c'].map((id) => registry.get(id))).toMatchObject([
    { runtimeBinding: native },
    { runtimeBinding: vault, displayName: 'B' },
    { runtimeBinding: vault },
  ]);
  expect(at.taken()).toMatchObject([{ msg: 'resume_registry.dossier_unusable', resumeId: 'c' }]);
});

test.for<[SessionPresence, SessionPresence, boolean]>([
  ['active', 'archived', true],
  ['active', 'deleted', false],
  ['archived', 'active', true],
  ['archived', 'archived', true],
  ['archived', 'deleted', true],
  ['deleted', 'archived', true],
  ['deleted', 'active', false],
])('from %s to %s: %s', async ([presence, next, allowed]) => {
  await using at = await openHome({ records: [storedIdentity('a', { presence })] });
  const registry = await at.load();
  const change = registry.setPresence({ resumeId: 'a', wsId: 'w1', presence: next });
  if (allowed) expect(sessionPresence(await change)).toBe(next);
  else await expect(change).rejects.toMatchObject({ code: 'invalid_transition' });
  const launch = registry.ensure({ ...session, resumeId: 'a' });
  if (sessionPresence(registry.get('a')!) === 'deleted') await expect(launch).rejects.toMatchObject({ code: 'deleted' });
  else await launch;
  await expect(registry.setPresence({ resumeId: 'a', wsId: 'w2', presence: next })).rejects.toMatchObject({ code: 'wrong_workspace' });
});

test('the Sessions of a workspace rest while it is away, and come back as they were', async () => {
  await using at = await openHome({
    records: [storedIdentity('a', { presence: 'archived' }), storedIdentity('b'), storedIdentity('c', { wsId: 'w2', updatedAt: 2 })],
  });
  const registry = await at.load();
  const before = registry.list(undefined, 100);
  expect(before.map(({ resumeId }) => resumeId)).toEqual(['c', 'b', 'a']);
  expect(registry.list(undefined, 1)).toEqual(before.slice(0, 1));
  await registry.retireWorkspace('w1', { reason: 'Done', successors: { b: 'c' } });
  expect(registry.get('a')).toMatchObject({ lifecycle: 'retired', retirementReason: 'Done', retiredAt: 0 });
  await registry.retireWorkspace('w1', { reason: 'Again' });
  expect((await at.load()).get('b')).toMatchObject({ retirementReason: 'Again', successorResumeId: 'c' });
  for (const refused of [
    registry.ensure({ ...session, resumeId: 'b' }),
    registry.setPresence({ resumeId: 'b', wsId: 'w1', presence: 'archived' }),
    registry.setDisplayName({ resumeId: 'b', wsId: 'w1' }, 'B'),
    registry.replaceRuntimeBinding({ ...session, resumeId: 'b' }, native),
  ]) {
    await expect(refused).rejects.toMatchObject({ code: 'retired' });
  }
  await registry.recallWorkspace('w1');
  const next = await at.load();
  expect([next.get('a'), next.get('b')]).toEqual([
    storedIdentity('a', { updatedAt: 0, presence: 'archived' }),
    storedIdentity('b', { updatedAt: 0 }),
  ]);
});

test.for<[string, unknown, string[]]>([
  ['another shape', { version: 1, records: {} }, []],
  ['a record that is of no use', { version: 1, records: [{ resumeId: 'a' }, storedIdentity('b')] }, ['b']],
  ['nothing', '', []],
])('an older registry with %s does not stop the start, and is kept', async ([, content, known]) => {
  await using at = await openHome({ 'state/resume-identities.json': content });
  const before = await readFile(at.path, 'utf8');
  expect((await at.load()).list(undefined, 100).map(({ resumeId }) => resumeId)).toEqual(known);
  const kept = (await readdir(at.home.path('state'))).find((name) => /\.json\.(unreadable|taken-over)-/.test(name)) ?? '';
  expect(await readFile(at.home.path('state', kept), 'utf8')).toBe(before);
});
