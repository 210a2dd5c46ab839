import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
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
