import { readFile } from 'node:fs/promises';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { bootstrapToken, getTokenInfo, verifyToken } from './admin-token.ts';

const file = 'data/config/auth.json';

test('the first start hands the token out once, and the file does not hold it', async () => {
  await using home = await tempHome();
  const handed: string[] = [];
  const onFirstGeneration = (token: string) => void handed.push(token);
  const info = await bootstrapToken({ onFirstGeneration }, home.root);
  expect(await bootstrapToken({ onFirstGeneration }, home.root)).toEqual(info);
  const [token = '', ...more] = handed;
  expect(more).toEqual([]);
  expect(token).toMatch(/^[\w-]{43}$/);
  expect(await readFile(home.path(file), 'utf8')).not.toContain(token);
  expect(await Promise.all([token, `${token}x`, ''].map((candidate) => verifyToken(candidate, home.root)))).toEqual([true, false, false]);
});

test('a token that could not be handed out is none', async () => {
  await using home = await tempHome();
  await expect(bootstrapToken({ onFirstGeneration: () => Promise.reject(new Error('no console')) }, home.root)).rejects.toThrow(
    'no console',
  );
  expect(await getTokenInfo(home.root)).toEqual({ exists: false, isDamaged: false });
});

test.for([{ version: 2, scheme: 'scrypt' }, { version: 1, scheme: 'plain' }, '{"version":'])('%j counts as no token', async (content) => {
  await using home = await tempHome({ [file]: content });
  expect(await verifyToken('x', home.root)).toBe(false);
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  const before = await readFile(home.path(file), 'utf8');
  expect(await bootstrapToken({}, home.root)).toMatchObject({ exists: true });
  const [notice] = await ownerNotices(home.root).list();
  expect(await readFile(/kept as (.*?)\. /.exec(notice?.text ?? '')?.[1] ?? '', 'utf8')).toBe(before);
});

test.for([
  {},
  { salt: 'AAAA', hash: '', params: { N: 16_384, r: 8, p: 1, keyLen: 0 } },
  { salt: 'AAAA', hash: 'AA==', params: { N: 16_384, r: 8, p: 1, keyLen: 1 } },
])('a stored hash of %j lets nobody in', async (fields) => {
  await using home = await tempHome({ [file]: { version: 1, scheme: 'scrypt', ...fields } });
  await expect(verifyToken('', home.root)).rejects.toThrow();
});
