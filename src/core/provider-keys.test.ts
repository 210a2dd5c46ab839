/*
 * Runs the reading and mirroring of the shared provider keys on real files in a temporary home.
 * Each test seeds the key file and then mixes reads and writes, so later expectations rest on
 * earlier steps.
 */
import { readdir, readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { readMarketDataConfig, writeConfigSection } from './config.ts';
import { mirrorProviderKeysToGlobal, readGlobalProviderKeys } from './provider-keys.ts';
import { rootsIn } from '#test/roots.ts';

test('the user has the keys of every home; a home keeps its own', async () => {
  await using home = await tempHome({ 'provider-keys.json': { fred: 'shared', fmp: '', eia: 'shared', bls: 3 } });
  expect(await readGlobalProviderKeys(rootsIn(home.root))).toEqual({ fred: 'shared', eia: 'shared' });

  await writeConfigSection('marketData', { providerKeys: { fred: '', eia: 'own', bls: '  ' } }, rootsIn(home.root));
  // The empty `fred` deletes the shared key, while the blank `bls` changes nothing. The stored
  // `bls: 3` is gone because reading drops what is not text before the file is rewritten.
  expect(JSON.parse(await readFile(home.path('provider-keys.json'), 'utf8'))).toEqual({ eia: 'own' });
  await mirrorProviderKeysToGlobal({ fred: ' later ', eia: 'newer' }, rootsIn(home.root));
  // Only an empty or absent key is filled in, so two spaces count as the home's own value.
  expect((await readMarketDataConfig(rootsIn(home.root))).providerKeys).toEqual({ fred: ' later ', eia: 'own', bls: '  ' });
});

test('a file that cannot be used reads as no keys and is kept when new ones are written', async () => {
  await using home = await tempHome({ 'provider-keys.json': '["key"]' });
  using warned = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await readGlobalProviderKeys(rootsIn(home.root))).toEqual({});
  await mirrorProviderKeysToGlobal({ fred: 'new' }, rootsIn(home.root));
  // Two reads have run by now, the direct one and the one inside the mirroring.
  expect(warned).toHaveBeenCalledOnce();
  expect(await readGlobalProviderKeys(rootsIn(home.root))).toEqual({ fred: 'new' });
  const kept = (await readdir(home.root)).find((name) => name.startsWith('provider-keys.json.'));
  expect(await readFile(home.path(kept ?? ''), 'utf8')).toBe('["key"]');
});
