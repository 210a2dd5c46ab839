import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { loginSessionsPath, openLoginSessions } from './login-sessions.ts';

const day = 24 * 60 * 60 * 1000;

test('a login lives on while it is used, and outlives the process', async () => {
  await using home = await tempHome();
  const clock = manualClock();
  const file = home.path('sessions.json');
  const sessions = await openLoginSessions(file, clock);
  const [first, second] = await Promise.all([sessions.createSession({ ip: '10.0.0.1' }), sessions.createSession()]);
  expect(await readFile(file, 'utf8')).not.toContain(first.sid);

  const version = async () => (await stat(file)).ino;
  const before = await version();
  await clock.advance(29_000);
  expect(await sessions.validateAndTouch(first.sid)).toMatchObject(first);
  expect(await version()).toBe(before);
  await clock.advance(2000);
  const touched = await sessions.validateAndTouch(first.sid);
  expect(Date.parse(touched?.expiresAt ?? '')).toBe(clock.now() + 7 * day);

  await clock.advance(7 * day);
  const reopened = await openLoginSessions(file, clock);
  expect(await reopened.validateAndTouch(first.sid)).toMatchObject({ sid: first.sid, ip: '10.0.0.1' });
  expect(await reopened.validateAndTouch(second.sid)).toBeNull();
  expect(reopened.listSessions()).toHaveLength(1);

  await reopened.revokeSessionsBefore(first.createdAt);
  expect(reopened.listSessions()).toHaveLength(1);
  await reopened.revokeSessionsBefore(new Date(clock.now()).toISOString());
  expect((await openLoginSessions(file, clock)).listSessions()).toEqual([]);
});

test('a login that cannot be prolonged on the disk still lets its owner in', async () => {
  using warnings = vi.spyOn(console, 'warn').mockReturnValue();
  await using home = await tempHome();
  const clock = manualClock();
  const sessions = await openLoginSessions(home.path('config/sessions.json'), clock);
  const { sid } = await sessions.createSession();
  await rm(home.path('config'), { recursive: true });
  await writeFile(home.path('config'), '');
  await clock.advance(60_000);
  expect(await sessions.validateAndTouch(sid)).toMatchObject({ sid });
  expect(warnings).toHaveBeenCalledOnce();
});

test('ids of an older release are hashed when the file is opened, and still log in', async () => {
  const clock = manualClock();
  const at = (ms: number) => new Date(clock.now() + ms).toISOString();
  const session = { createdAt: at(0), lastSeenAt: at(0), expiresAt: at(day) };
  await using home = await tempHome({
    'sessions.json': {
      version: 1,
      sessions: [{ ...session, sid: 'old-id' }, { ...session, sid: 'no-time', expiresAt: 'never' }, { sid: 1 }],
    },
  });
  const sessions = await openLoginSessions(home.path('sessions.json'), clock);
  const text = await readFile(home.path('sessions.json'), 'utf8');
  expect(text).not.toContain('old-id');
  const [hash = ''] = /sha256:[\w-]+/.exec(text) ?? [];
  expect(await sessions.validateAndTouch(hash)).toBeNull();
  expect(await sessions.validateAndTouch('old-id')).toMatchObject({ ...session, sid: 'old-id' });
  expect(await sessions.validateAndTouch('no-time')).toBeNull();
});

test('a file of another form counts as empty until the next login', async () => {
  await using home = await tempHome({ 'sessions.json': { version: 2, sessions: [] } });
  const sessions = await openLoginSessions(home.path('sessions.json'));
  await sessions.revokeSessionsBefore('9');
  expect(JSON.parse(await readFile(home.path('sessions.json'), 'utf8'))).toMatchObject({ version: 2 });
  await sessions.createSession();
  expect(JSON.parse(await readFile(home.path('sessions.json'), 'utf8'))).toMatchObject({ version: 1 });
});

test.for([
  [{ BRIVORA_SESSIONS_FILE: '/else.json' }, '/else.json'],
  [{ BRIVORA_SESSIONS_FILE: '' }, '/home/data/config/sessions.json'],
  [{}, '/home/data/config/sessions.json'],
] as const)('%j keeps the logins in %s', ([env, path]) => {
  expect(loginSessionsPath(env, '/home')).toBe(path);
});
