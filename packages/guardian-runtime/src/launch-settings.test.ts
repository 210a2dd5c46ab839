import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { lastStartSettings, rememberStartSettings } from './start-settings.ts';
import { resolveGuardianTradingMode } from './trading-mode.ts';

const sealedList = (text: string) => ({ $sealed: 1, data: Buffer.from(text).toString('base64') });

test.for<[env: Record<string, string>, files: Record<string, unknown>, expected: string]>([
  [{ BRIVORA_TRADING_MODE: 'pro' }, { trading: { mode: 'lite' } }, 'pro env'],
  [{}, { trading: { mode: 'readonly' }, accounts: [{}] }, 'readonly config'],
  [{}, { trading: {}, accounts: sealedList('[{"id":"a"}]') }, 'pro auto'],
  [{}, { accounts: sealedList('[]') }, 'lite auto'],
  [{}, { accounts: '{' }, 'lite auto'],
  [{}, { accounts: sealedList('[]'), 'accounts.json.sealed-unreadable-1': '' }, 'pro auto'],
  [{}, {}, 'lite auto'],
])('trading mode of %o with %o', async ([env, files, expected]) => {
  await using home = await tempHome(
    Object.fromEntries(Object.entries(files).map(([name, value]) => [`data/config/${name}${name.includes('.') ? '' : '.json'}`, value])),
  );
  const { mode, source, envLocked } = await resolveGuardianTradingMode(env, home.root);
  expect(`${mode} ${source}`).toBe(expected);
  expect(envLocked).toBe(source === 'env');
});

test('a restart from another computer keeps trading off, whichever variable has switched it off', async () => {
  await using home = await tempHome({ 'data/config/accounts.json': [{}] });
  for (const variable of ['BRIVORA_LITE_MODE', 'BRIVORA_UTA_DISABLED', 'BRIVORA_TRADING_MODE']) {
    await rememberStartSettings(home.root, { [variable]: variable === 'BRIVORA_TRADING_MODE' ? 'lite' : '1', HOME: '/home/me' });
    expect(await resolveGuardianTradingMode(await lastStartSettings(home.root), home.root)).toMatchObject({ mode: 'lite' });
  }
});

test('it keeps the proxy, too, unless a login stands in it', async () => {
  await using home = await tempHome();
  const settings = { https_proxy: 'http://proxy:8080', BRIVORA_EXTRA_AGENT_PATH: '/opt/agents' };
  await rememberStartSettings(home.root, { ...settings, ALL_PROXY: 'http://me:secret@proxy:8080', HOME: '/home/me' });
  expect(await lastStartSettings(home.root)).toEqual(settings);
});

test('it keeps trading off also where a newer release has kept more settings', async () => {
  await using home = await tempHome({ 'state/start-settings.json': { BRIVORA_TRADING_MODE: 'readonly', BRIVORA_LATER_SETTING: '1' } });
  expect(await lastStartSettings(home.root)).toEqual({ BRIVORA_TRADING_MODE: 'readonly' });
});
