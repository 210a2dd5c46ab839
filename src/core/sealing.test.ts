/*
 * Exercises sealing against real key files in temporary homes, where each home stands for one
 * machine. Envelopes are sealed in one home, then opened there, in another home or after a change
 * to one field. Failures are told apart by message, since a bad algorithm, a missing key, a
 * malformed key and a failed authentication all throw `UnsealError`.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { isSealedEnvelope, loadOrCreateKey, seal, unseal, UnsealError } from './sealing.ts';

/**
 * The umlaut and the null must survive the way through JSON, UTF-8 and base64.
 */
const value = { key: 'schlüssel', list: [1, null] };

test('the first seal makes the machine key, and only that key opens what it sealed', async () => {
  await using home = await tempHome();
  await using other = await tempHome();
  // Both seals find no key and race to create one; the loser must read the winner's key, or its
  // envelope would not open below.
  const [first, second] = await Promise.all([seal(value, home.root), seal(value, home.root), loadOrCreateKey(other.root)]);
  expect(await unseal(first, home.root)).toEqual(value);
  expect(await unseal(second, home.root)).toEqual(value);
  expect(await readdir(home.root)).toEqual(['sealing.key']);
  // 32 bytes give 43 base64 characters and one "=".
  expect(await readFile(home.path('sealing.key'), 'utf8')).toMatch(/^[\w+/]{43}=\n$/);
  expect((await stat(home.path('sealing.key'))).mode & 0o777).toBe(0o600);
  // A fresh random vector for each seal makes even equal values differ in all three fields.
  for (const field of ['iv', 'tag', 'data'] as const) expect(second[field]).not.toBe(first[field]);
  await expect(unseal(first, other.root)).rejects.toThrow('does not authenticate');
});

test.for([
  ['another algorithm', { alg: 'rot13' }, 'unsupported sealing algorithm "rot13"'],
  ['changed content', { data: Buffer.from('other').toString('base64') }, 'does not authenticate'],
  ['another vector', { iv: Buffer.alloc(12).toString('base64') }, 'does not authenticate'],
  ['a tag cut to what can be guessed', { tag: 4 }, 'does not authenticate'],
] as const)('an envelope with %s does not open', async ([, change, message]) => {
  await using home = await tempHome();
  const envelope = await seal(value, home.root);
  // The 4 is a length in bytes: the real tag exists only after sealing, so it is cut here. Its
  // bytes still match, so only the fixed tag length of 16 refuses it.
  const cut = 'tag' in change ? { tag: Buffer.from(envelope.tag, 'base64').subarray(0, change.tag).toString('base64') } : change;
  const error: unknown = await unseal({ ...envelope, ...cut }, home.root).catch((thrown: unknown) => thrown);
  expect(error).toBeInstanceOf(UnsealError);
  expect(String(error)).toContain(message);
});

test('a missing key is told and not made; a malformed one is told, and kept when a new one is needed', async () => {
  await using home = await tempHome();
  await using keyless = await tempHome();
  const key = Buffer.alloc(31).toString('base64');
  await using broken = await tempHome({ 'sealing.key': key });
  const envelope = await seal(value, home.root);
  await expect(unseal(envelope, keyless.root)).rejects.toThrow(`requires the machine key at ${keyless.path('sealing.key')}`);
  expect(await readdir(keyless.root)).toEqual([]);
  await expect(unseal(envelope, broken.root)).rejects.toThrow('31 bytes after base64-decode, expected 32');
  expect(await readdir(broken.root)).toEqual(['sealing.key']);
  // Sealing sets the malformed key aside and writes a new one, which `unseal` then reads.
  expect(await unseal(await seal(value, broken.root), broken.root)).toEqual(value);
  const kept = (await readdir(broken.root)).find((name) => name !== 'sealing.key');
  expect(await readFile(broken.path(kept ?? ''), 'utf8')).toBe(key);
});

// `alg` plays no part in the check, so an envelope with an unknown one gets as far as `unseal`,
// which names it in the error.
test.for([
  [{ $sealed: 1, alg: 'later', iv: '', tag: '', data: '' }, true],
  [{ $sealed: '1', iv: '', tag: '', data: '' }, false],
  [{ $sealed: 1, iv: '', data: '' }, false],
  [[], false],
  [null, false],
] as const)('%j is an envelope: %s', ([candidate, expected]) => {
  expect(isSealedEnvelope(candidate)).toBe(expected);
});
