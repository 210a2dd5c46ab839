import { expect, test } from 'vitest';
import { HeadlessCapacityError, HeadlessPlaces } from './headless-places.ts';
import { ResumeClaims } from '../sessions/resume-claims.ts';

test('there are as many headless runs as places, and a place is freed once', () => {
  const places = new HeadlessPlaces(2);
  const [free, freeOther] = [places.reserve(), places.reserve()];
  expect(() => places.reserve()).toThrow(new HeadlessCapacityError(2));
  free();
  free();
  places.assertFree();
  places.reserve();
  expect(() => places.assertFree()).toThrow('headless capacity reached (2 tasks running)');
  freeOther();
  places.assertFree();
});

test('a Session has one holder, and whoever waits goes on when it has none', async () => {
  const claims = new ResumeClaims({ current: () => null });
  await claims.waitForRelease('a');
  expect([claims.claim('a'), claims.claim('a'), claims.claim('b')]).toEqual([true, false, true]);
  const order: string[] = [];
  const waiting = ['first', 'second'].map(async (name) => {
    while (!claims.claim('a')) await claims.waitForRelease('a');
    order.push(name);
    return name;
  });
  expect(claims.release('a')).toBe(true);
  await waiting[0];
  expect([order, claims.has('a')]).toEqual([['first'], true]);
  claims.release('a');
  await waiting[1];
  claims.release('a');
  expect([order, claims.has('a'), claims.release('a')]).toEqual([['first', 'second'], false, false]);
});
