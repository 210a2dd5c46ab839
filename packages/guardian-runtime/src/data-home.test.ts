import { chmod, mkdir, stat } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { makeDataHome } from './data-home.ts';

test.skipIf(process.platform === 'win32')('other users may not enter a new data home, nor the default one', async () => {
  await using disk = await tempHome();
  const modeOf = async (path: string) => {
    makeDataHome(disk.path(path), disk.path('default'));
    return (await stat(disk.path(path))).mode & 0o777;
  };
  for (const path of ['default', 'elsewhere']) {
    await mkdir(disk.path(path));
    await chmod(disk.path(path), 0o755);
  }
  expect([await modeOf('default'), await modeOf('elsewhere'), await modeOf('disk/new')]).toEqual([0o700, 0o755, 0o700]);
  expect((await stat(disk.path('disk'))).mode & 0o777).toBe(0o755);
});
