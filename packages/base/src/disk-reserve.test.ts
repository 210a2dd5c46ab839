/*
 * Plays a full disk on a real one: the task fails with ENOSPC until the reserve file has shrunk by
 * the bytes it asks for. The calls build on each other, as the file stays as small as the last
 * task left it.
 */
import { existsSync, statSync } from 'node:fs';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { diskReserve } from './disk-reserve.ts';

test('each task on a full disk gets as much of the room as it needs, and leaves the rest to the next one', async () => {
  await using home = await tempHome({ 'state/other': '' });
  const file = home.path('state/spare-room');
  const reserve = diskReserve(home.root);
  await reserve.reserve();
  const whole = statSync(file).size;
  const needs = (bytes: number) => async () => {
    const left = existsSync(file) ? statSync(file).size : 0;
    if (whole - left < bytes) throw Object.assign(new Error('full'), { code: 'ENOSPC' });
    return left;
  };
  expect(await reserve.use(needs(0))).toBe(whole);
  // One part, an eighth, is given up: 3.5 of 4 MiB stay.
  expect(await reserve.use(needs(1))).toBeGreaterThan(whole / 2);
  expect(await reserve.use(needs(whole))).toBe(0);
  await expect(reserve.use(needs(whole + 1))).rejects.toThrow('full');
  await reserve.reserve();
  expect(statSync(file).size).toBe(whole);
});
