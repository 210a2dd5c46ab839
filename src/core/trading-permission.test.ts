import { cp, rm } from 'node:fs/promises';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { loadConfig, writeConfigSection } from './config.ts';
import { rootsFromEnv } from './paths.ts';
import { unconfirmedPermissionSince } from './trading-permission.ts';

test('agents may send orders only after the owner’s own word, which outlasts a restart and ends with a no', async () => {
  await using disk = await tempHome();
  const homeAt = (home: string) => {
    const roots = rootsFromEnv({ BRIVORA_HOME: home, BRIVORA_GLOBAL_DIR: disk.path('shared') });
    const file = `${home}/data/config/agent.json`;
    return {
      /** What holds after a start, and whether the owner is asked. */
      start: async () => [(await loadConfig(roots, {})).agent.allowAiTrading, (await unconfirmedPermissionSince(home)) !== undefined],
      decide: (allowAiTrading: boolean) => writeConfigSection('agent', { allowAiTrading }, roots),
      stored: () => readJson(file, z.looseObject({}), {}),
      edit: async (change: object) => writeJson(file, { ...(await readJson(file, z.looseObject({}), {})), ...change }),
    };
  };
  const { start, decide, stored, edit } = homeAt(disk.path('home'));
  await edit({ allowAiTrading: true });
  expect(await start()).toEqual([false, true]);
  expect(await start()).toEqual([false, true]);
  await decide(true);
  expect(await start()).toEqual([true, false]);
  await edit({ maxSteps: 7 });
  expect(await start()).toEqual([true, false]);

  await cp(disk.path('home'), disk.path('copy'), { recursive: true });
  await rm(disk.path('copy/sealing.key')); // a backup holds `data` alone
  expect(await homeAt(disk.path('copy')).start()).toEqual([false, true]);

  const allowed = await stored();
  await edit({ allowAiTrading: false });
  expect(await start()).toEqual([false, false]);
  await edit(allowed);
  expect(await start()).toEqual([false, true]);
  await decide(false);
  expect(await start()).toEqual([false, false]);
});
